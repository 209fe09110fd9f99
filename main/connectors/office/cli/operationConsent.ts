/** The user's word before a file leaves this computer or a document suffers. */
import { basename } from 'node:path';
import type { JsonObject } from '../../../../shared/jsonObject.ts';
import { confirmWithin } from '../../confirmWithin.ts';
import {
  extensionOf,
  type LocalFileRules,
  locateLocalFile,
  pictureTypeOf,
  readLocalFile,
} from '../../localFiles.ts';
import { type OfficeConnectorId, officeConnectorNames } from '../officeConnectors.ts';
import { kdocsCommandTable } from './kdocsCommandTable.ts';
import { larkCommandTable } from './larkCommandTable.ts';

export interface LocalFileUpload {
  bytes: Buffer;
  mime: string;
  name: string;
}

export interface OfficeOperation {
  connector: OfficeConnectorId;
  tool: string;
  parameters: JsonObject;
  /** The parameters that the tool declares, where it says which it takes. */
  declared?: JsonObject;
  assertActive: () => void;
  /** Nobody is asked on behalf of an agent that gave up. */
  gaveUp: AbortSignal;
}

const imageTypes = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.bmp', 'image/bmp'],
]);
const documentTypes =
  '.doc .docx .xls .xlsx .xlsb .ppt .pptx .pdf .csv .md .txt .html .base .json .zip .dps .et .wps ' +
  '.mp3 .mp4 .m4a .wav';

const MIB = 2 ** 20;

const fileRules: LocalFileRules = {
  limits: new Map([
    ...[...imageTypes.keys()].map((extension) => [extension, 20 * MIB] as const),
    ...documentTypes.split(' ').map((extension) => [extension, 60 * MIB] as const),
  ]),
  refusals: {
    path: '请提供本机文件的绝对路径。',
    type: '请选择支持的本地图片或文档。',
    size: '请选择非空文件，图片最多 20 MB，文档最多 60 MB。',
    changed: '文件已更新，请重试。',
  },
};

/** What is lost, and what gives others a document or the say over it. */
const guardedWords =
  /(?:^|[+_. -])(?:delete|clear|trash|purge|remove|destroy|drop|publish|invite|share|sharing|transfer|collaborators?|permissions?|privileges?|policy|policies|public|visibility|access|owner|ownership|authorize|members?|revoke|send|webhook|restore|overwrite|workflow|revert|replace_file|auto_sheet|link_open|link_close|roles?|grant|recipient|unshare|reset)(?=[_. -]|$)/i;
const riskyVerbs = /^(?:delete|remove|clear|replace_all|overwrite|replace)$/i;
const riskyTools = [
  'drive.upload_replace_file',
  'sheets +batch-update',
  // These open a document to more people, or to changes by all who can see it.
  'drive +secure-label-update',
  'wps.protection.disable',
];

function isMarkedRisky(connector: OfficeConnectorId, tool: string): boolean {
  if (connector === 'feishu') return larkCommandTable.get(tool)?.risk === 'high-risk-write';
  return connector === 'kdocs' && kdocsCommandTable.get(tool)?.isRisky === true;
}

/** The table marks what only reads, such as the list of those who share a document. */
const isMarkedRead = (connector: OfficeConnectorId, tool: string): boolean =>
  connector === 'kdocs' && kdocsCommandTable.get(tool)?.isRead === true;

/** Whether a call needs the user's word even without a local file. */
export function isRiskyOfficeOperation(
  connector: OfficeConnectorId,
  tool: string,
  { action, command, verb, mode }: JsonObject,
): boolean {
  const deed = verb ?? mode;
  const name = isMarkedRead(connector, tool) ? undefined : tool;
  return (
    isMarkedRisky(connector, tool) ||
    [name, action, command].some((text) => typeof text === 'string' && guardedWords.test(text)) ||
    (typeof deed === 'string' && riskyVerbs.test(deed)) ||
    riskyTools.includes(tool)
  );
}

/**
 * All parameters, each in lines of its own. What is short comes first, and what the tool does not
 * know last, so that neither a long text nor an invented name pushes the target out of sight.
 */
function describeParameters(parameters: JsonObject, declared: JsonObject = parameters): string {
  const entries = Object.entries(parameters).map(([name, value]) => ({
    isKnown: Object.hasOwn(declared, name),
    line: `${JSON.stringify(name)}: ${JSON.stringify(value, null, 2)}`,
  }));
  const sorted = entries.toSorted((one, other) => one.line.length - other.line.length);
  const linesOf = (wanted: boolean) =>
    sorted.filter(({ isKnown }) => isKnown === wanted).map(({ line }) => line);
  const unknown = linesOf(false);
  return [
    ...linesOf(true),
    ...(unknown.length > 0 ? ['该操作的说明中没有以下参数：', ...unknown] : []),
  ].join('\n');
}

async function askUser(
  { connector, tool, parameters, declared, assertActive, gaveUp }: OfficeOperation,
  path: string | undefined,
): Promise<void> {
  const { name } = officeConnectorNames[connector];
  assertActive();
  const isAllowed = await confirmWithin(
    {
      type: 'warning',
      title: `Orvane · ${name}`,
      message: path ? `允许将此文件发送到${name}？` : `确认执行${name}操作？`,
      detail: [...(path ? [path] : []), tool, describeParameters(parameters, declared)].join('\n'),
      agree: '允许本次操作',
    },
    gaveUp,
  );
  assertActive();
  if (!isAllowed) throw new Error('操作已取消或确认已过期。');
}

/** The local file that a call names, by the names that its connector knows. */
function localPathOf({ connector, parameters }: OfficeOperation): unknown {
  const { local_file: path, file, image } = parameters;
  return path ?? (connector === 'feishu' ? (file ?? image) : undefined);
}

function wantsPicture({ tool, parameters }: OfficeOperation, path: unknown): boolean {
  const isForPicture = /image|media-insert/.test(tool) && parameters['type'] !== 'file';
  return isForPicture || (path !== undefined && path === parameters['image']);
}

/**
 * Asks the user when a call sends a local file or is risky, and reads that file. Whoever calls this
 * has checked everything else, so that nobody is asked in vain.
 */
export async function confirmOfficeOperation(
  operation: OfficeOperation,
): Promise<LocalFileUpload | undefined> {
  const { connector, tool, parameters, assertActive } = operation;
  const given = localPathOf(operation);
  if (given === undefined) {
    if (isRiskyOfficeOperation(connector, tool, parameters)) await askUser(operation, undefined);
    return undefined;
  }
  const path = await locateLocalFile(given, fileRules);
  const imageType = imageTypes.get(extensionOf(path));
  if (!imageType && wantsPicture(operation, given)) {
    throw new Error('请选择 PNG、JPEG、WEBP、GIF 或 BMP 图片。');
  }
  await askUser(operation, path);
  const bytes = await readLocalFile(path, fileRules);
  if (imageType && pictureTypeOf(bytes) !== imageType) {
    throw new Error('图片内容和扩展名不匹配。');
  }
  assertActive();
  return { bytes, mime: imageType ?? 'application/octet-stream', name: basename(path) };
}

const contentFields = [
  'image_base64',
  'content_base64',
  'base64',
  'base64_data',
  'file_base64',
  'image_data',
  'image_content',
  'content',
  'data',
  'image',
];

/** Puts the file where the tool expects its content, with what else the tool asks about it. */
export function fillOfficeContentField(
  parameters: JsonObject,
  declared: JsonObject,
  { bytes, mime, name }: LocalFileUpload,
): JsonObject {
  const field = contentFields.find((candidate) => Object.hasOwn(declared, candidate));
  if (!field) throw new Error('当前接口未声明本地图片内容字段，请查看 app_help。');
  const about = {
    filename: name,
    file_name: name,
    mime_type: mime,
    content_type: mime,
    image_type: extensionOf(name).slice(1),
  };
  const missing = Object.entries(about).filter(
    ([key]) => Object.hasOwn(declared, key) && parameters[key] === undefined,
  );
  const filled = { ...parameters, ...Object.fromEntries(missing) };
  delete filled['local_file'];
  return { ...filled, [field]: bytes.toString('base64') };
}
