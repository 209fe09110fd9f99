/*
 * Fits KDocs into the common connector interface and adds a tool that puts a local picture into a
 * document. A request is checked when it is prepared, and the returned function does the work
 * later. Smart documents get the picture as Markdown at the start or end, or as a block at a given
 * index; text documents get it through the link of an uploaded attachment. The last two ways
 * upload first and change the body afterwards, so their errors tell that the picture is already
 * uploaded.
 */
import { isObject, type JsonObject } from '../../../../shared/jsonObject.ts';
import type { OfficeTool } from '../officeTool.ts';
import type { CliConnector, CliRunner, PreparedCall } from './cliConnector.ts';
import {
  kdocsCommandTools,
  prepareKdocsCommand,
  readKdocsUsage,
  runKdocsCommand,
} from './kdocsCommands.ts';
import type { LocalFileUpload } from './operationConsent.ts';
import { checkDocument, isAddress, kdocsDocument } from './parameterChecks.ts';
import { findResultField, verifyByReadBack } from './toolResults.ts';

const insertImageTool: OfficeTool = {
  name: 'insert_image',
  description: '插入本地图片。智能文档 otl 默认追加到正文，在线文字 wps 支持文档、段落和区间。',
  write: true,
  inputSchema: {
    type: 'object',
    properties: {
      document: { type: 'string' },
      local_file: { type: 'string', description: '本地绝对路径，客户端读取获准文件' },
      kind: { type: 'string', enum: ['otl', 'wps'] },
      position: {
        type: 'object',
        description:
          'wps.images.insert 的定位参数，例如 scope。otl 可传 mode=prepend 或 append，精确定位传 blockId 和 index（doc 从 1 起，需 file_id）。',
      },
    },
    required: ['document', 'local_file'],
    additionalProperties: false,
  },
};

interface ImageTarget {
  fileId: string;
  position: JsonObject;
  upload: LocalFileUpload;
  runner: CliRunner;
}

interface Attachment {
  id: string;
  width: number;
  height: number;
}

async function attach({ fileId, upload, runner }: ImageTarget): Promise<Attachment> {
  const prepared = prepareKdocsCommand('drive.upload_attachment', { file_id: fileId }, runner);
  const answer = await prepared(upload);
  const id = findResultField(answer, 'object_id');
  if (!id) throw new Error('上传结果未返回图片编号，请先检查附件，勿重复上传。');
  // A size that can't be read as a number becomes NaN and is left to insertBlock to refuse;
  // insertIntoText needs the id alone.
  const [width, height] = ['width', 'height'].map((name) => Number(findResultField(answer, name)));
  return { id, width: width ?? NaN, height: height ?? NaN };
}

async function insertBlock(target: ImageTarget): Promise<JsonObject> {
  const { fileId, runner, position } = target;
  const { id, width, height } = await attach(target);
  // Written as a negation so that NaN is refused too; a test for width <= 0 would let it through.
  if (!(width > 0 && height > 0)) {
    throw new Error('图片已上传，未取得原始宽高，正文尚未插入。');
  }
  const { blockId = 'doc', index } = position;
  const picture = { type: 'picture', attrs: { sourceKey: id, width, height } };
  const result = await runKdocsCommand(
    'otl.block_insert',
    { file_id: fileId, params: { blockId, index, content: [picture] } },
    runner,
  );
  // Asks for the block that was inserted into, by default doc, to look there for the id of the new
  // picture.
  const query = { file_id: fileId, params: { blockIds: [blockId] } };
  return verifyByReadBack({ result }, id, () => runKdocsCommand('otl.block_query', query, runner));
}

async function insertIntoText(target: ImageTarget): Promise<string> {
  const { fileId, runner, position } = target;
  const { id } = await attach(target);
  const attachment = { file_id: fileId, attachment_id: id };
  const answer = await runKdocsCommand('drive.download_attachment', attachment, runner);
  const address = findResultField(answer, 'download_url');
  if (!address || URL.parse(address)?.protocol !== 'https:') {
    throw new Error('图片已上传，未取得可用链接，正文尚未插入。');
  }
  // position may replace the default scope, but not the document or the link, which come last.
  const place = { scope: 'documents', ...position, file_id: fileId, file_path: address };
  return runKdocsCommand('wps.images.insert', place, runner);
}

/** The place in a smart document: its own blocks count from 1, those inside another from 0. */
function assertIndex({ blockId = 'doc', index }: JsonObject): void {
  const first = blockId === 'doc' ? 1 : 0;
  // isSafeInteger also refuses a missing index and text such as "2". In doc, 0 fails and 1 passes;
  // inside another block 0 passes.
  if (!Number.isSafeInteger(index) || Number(index) < first) {
    throw new Error('请先读取块信息并指定有效的插图位置。');
  }
}

/** Puts a picture that carries its own bytes at the start or the end of a smart document. */
function prepareMarkdownImage(
  document: string,
  { mode = 'append' }: JsonObject,
  runner: CliRunner,
): (upload: LocalFileUpload) => Promise<unknown> {
  if (mode !== 'append' && mode !== 'prepend') throw new Error('请选择在文首或文末插入。');
  return ({ mime, bytes }) => {
    const content = `![](data:${mime};base64,${bytes.toString('base64')})`;
    const parameters = { ...kdocsDocument(document), mode, format: 'markdown', content };
    return runKdocsCommand('otl.insert_content', parameters, runner);
  };
}

/**
 * Picks one of three ways and makes its checks before anything is uploaded. An otl request with
 * index 3 goes to insertBlock, one without an index to prepareMarkdownImage, and a wps request to
 * insertIntoText with or without an index.
 */
function prepareInsertion(
  parameters: JsonObject,
  runner: CliRunner,
): (upload: LocalFileUpload) => Promise<unknown> {
  const document = checkDocument('kdocs', parameters['document']);
  const kind = parameters['kind'] ?? 'otl';
  if (kind !== 'otl' && kind !== 'wps') throw new Error('未知的金山文档类型。');
  const position = isObject(parameters['position']) ? parameters['position'] : {};
  if (kind === 'otl' && position['index'] === undefined) {
    return prepareMarkdownImage(document, position, runner);
  }
  // Both remaining ways send the document as file_id, so an address won't do here.
  if (isAddress(document)) throw new Error('定位插图需要 file_id。');
  if (kind === 'otl') assertIndex(position);
  const insert = kind === 'wps' ? insertIntoText : insertBlock;
  return (upload) => insert({ fileId: document, position, upload, runner });
}

function prepareImage(parameters: JsonObject, runner: CliRunner): PreparedCall {
  const insert = prepareInsertion(parameters, runner);
  return async (upload) => {
    if (!upload) throw new Error('请提供本地图片路径 local_file。');
    return insert(upload);
  };
}

export const kdocsConnector: CliConnector = {
  commandTools: kdocsCommandTools,
  readUsage: readKdocsUsage,
  // Nothing has to be fetched beforehand, as prepareKdocsCommand checks against tables that are
  // already loaded.
  learn: async () => undefined,
  prepare: prepareKdocsCommand,
  insertImageTool,
  prepareImage,
};
