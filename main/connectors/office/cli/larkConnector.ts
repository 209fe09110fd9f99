/*
 * Offers the Lark commands as a CliConnector and adds a picture insertion made of several
 * commands. The insertion adds the picture, moves the new block behind its anchor if one was
 * given, and then fetches the document to see where the block stands. Each step goes through
 * prepareLarkCommand with the same document and runner. Once the picture has been added, a later
 * failure comes back as an unverified result instead of an error, so that the caller does not send
 * the picture twice.
 */
import { isObject, type JsonObject } from '../../../../shared/jsonObject.ts';
import type { OfficeTool } from '../officeTool.ts';
import type { CliConnector, CliRunner, PreparedCall } from './cliConnector.ts';
import {
  larkCommandTools,
  learnLarkFlags,
  prepareLarkCommand,
  readLarkUsage,
} from './larkCommands.ts';
import { checkDocument, isAddress } from './parameterChecks.ts';
import { findResultField } from './toolResults.ts';

const insertImageTool: OfficeTool = {
  name: 'insert_image',
  description:
    '将本地图片插入飞书文档正文。先用 docs +fetch 和 detail=with-ids 定位，after_block_id 指定插图锚点。默认追加到末尾。',
  write: true,
  inputSchema: {
    type: 'object',
    properties: {
      document: { type: 'string', description: '文档编号或 /docx/ 链接' },
      local_file: { type: 'string', description: '本地绝对路径，客户端读取获准文件' },
      after_block_id: { type: 'string' },
      caption: { type: 'string' },
      align: { type: 'string', enum: ['left', 'center', 'right'] },
      width: { type: 'integer', minimum: 1 },
    },
    required: ['document', 'local_file'],
    additionalProperties: false,
  },
};

const isBlockId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{1,200}$/.test(value);

function checkDocx(document: unknown): string {
  // A bare identifier passes without a check of its kind. An address must have a path like
  // /docx/abc, so one with /wiki/abc is refused.
  const checked = checkDocument('feishu', document);
  if (isAddress(checked) && !/^\/docx\/[\w-]+\/?$/.test(new URL(checked).pathname)) {
    throw new Error('请先用 drive +inspect 解析为飞书 docx 文档 ID。');
  }
  return checked;
}

/** The document names the new block, behind its anchor where there is one. */
function isInPlace(document: unknown, block: string, anchor: string | undefined): boolean {
  const text = isObject(document) ? document['result'] : document;
  // Cutting at everything but word characters and hyphens makes only whole identifiers count:
  // "blk1" is not found in "blk12". A missing block has place -1, which no anchor can precede.
  const pieces = String(text).split(/[^\w-]+/);
  const place = pieces.indexOf(block);
  if (anchor === undefined) return place >= 0;
  const anchorPlace = pieces.indexOf(anchor);
  return anchorPlace >= 0 && anchorPlace < place;
}

function prepareImage(parameters: JsonObject, runner: CliRunner): PreparedCall {
  const { after_block_id: anchor, local_file: file, align = 'center', caption, width } = parameters;
  if (anchor !== undefined && !isBlockId(anchor)) throw new Error('请提供有效的段落锚点。');
  const doc = checkDocx(parameters['document']);
  const wanted = { doc, file, type: 'image', align, caption, width };
  // An undefined value has no JSON text, so it must not reach the flag checks. The file stays in,
  // because its presence tells prepareLarkCommand to expect an upload.
  const flags = Object.entries(wanted).filter(([, value]) => value !== undefined);
  const insert = prepareLarkCommand('docs +media-insert', Object.fromEntries(flags), runner);
  const runCommand = async (name: string, more: JsonObject) =>
    prepareLarkCommand(name, { doc, ...more }, runner)(undefined);

  return async (upload) => {
    const result = await insert(upload);
    const unconfirmed = (message: string) => ({ result, verified: false, message });
    const block = findResultField(result, 'block_id');
    if (!isBlockId(block)) {
      return unconfirmed('未取得新增图片块编号，请回读核对，勿重复插入。');
    }
    if (anchor !== undefined) {
      const target = { 'block-id': anchor, 'src-block-ids': block };
      try {
        // A refusal while preparing also lands in the catch, since runCommand is async and turns
        // it into a rejection.
        await runCommand('docs +update', { command: 'block_move_after', ...target });
      } catch {
        return unconfirmed(
          '图片已添加，移动到指定位置未确认。请核对原图块并仅调整位置，勿重复上传。',
        );
      }
    }
    // A failed fetch becomes an empty text, in which no block is found, so the result is
    // unconfirmed.
    const document = await runCommand('docs +fetch', { detail: 'with-ids' }).catch(() => '');
    return isInPlace(document, block, anchor)
      ? { result, verified: true }
      : unconfirmed('图片已提交，请回读核对位置，勿重复插入。');
  };
}

export const larkConnector: CliConnector = {
  commandTools: larkCommandTools,
  readUsage: readLarkUsage,
  learn: learnLarkFlags,
  prepare: prepareLarkCommand,
  insertImageTool,
  prepareImage,
};
