/** The agent's way to the interface of an official account: a fixed table of operations. */
import {
  isReadOperation,
  type WeChatAppOperation,
  wechatAppOperations,
} from '../../../shared/channelOperations.ts';
import { cutText } from '../../../shared/cutText.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { confirmWithin } from '../confirmWithin.ts';
import {
  locateLocalFile,
  type LocalFileRules,
  pictureTypeOf,
  readLocalFile,
} from '../localFiles.ts';
import type { ChannelCall, ChannelWork } from './channelCall.ts';
import type { WeChatAccount } from './publishing/publishingOperations.ts';
import { accountText, nameWeChatIds } from './weChatNames.ts';
import { isCalendarDate, LARGEST_IMAGE } from './weChatTexts.ts';

const LONGEST_PARAMETERS = 58_000;
/** A longer answer is read piece by piece. */
const LONGEST_ANSWER = 8_000;
const PART_LENGTH = 7_000;
const PAGE_OF_IDS = 100;

const isText = (value: unknown) => typeof value === 'string' && value.trim() !== '';
const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0;
const fieldKinds: Record<string, (value: unknown) => boolean> = {
  '': isText,
  '#': isCount,
  '[]': (value) => Array.isArray(value) && value.length > 0,
  '{}': isObject,
};

/** WeChat answers some ids as numbers that it wants back as text, and the other way round. */
function inFormOf(kind: string, name: string, value: unknown): unknown {
  if (!/id\d?$/i.test(name)) return value;
  if (kind === '' && Number.isSafeInteger(value)) return String(value);
  const isNumber = kind === '#' && typeof value === 'string' && /^\d{1,15}$/.test(value);
  return isNumber ? Number(value) : value;
}

/** Answers the parameters in the form that the operation wants. */
function checkFields({ fields }: WeChatAppOperation, parameters: JsonObject): JsonObject {
  const named = new Set<string>();
  const checked = { ...parameters };
  for (const field of fields) {
    const [, optional, name = '', kind = ''] = /^(\??)(\w+)(.*)$/.exec(field) ?? [];
    named.add(name);
    const value = inFormOf(kind, name, parameters[name]);
    const isFine = (optional && value === undefined) || fieldKinds[kind]?.(value);
    if (!isFine) throw new Error(`请核对参数 ${name}`);
    if (value !== undefined) checked[name] = value;
  }
  if (!Object.keys(parameters).every((name) => named.has(name))) {
    throw new Error('包含未声明的公众号参数。');
  }
  return checked;
}

function hasSoundDates({ begin_date: begin, end_date: end }: JsonObject): boolean {
  return begin === undefined || (isCalendarDate(begin) && isCalendarDate(end) && begin <= end);
}

/** What is sent must stand under the name of its kind. */
function hasMessageBody(parameters: JsonObject): boolean {
  const kind = parameters['msgtype'];
  if (kind === undefined) return true;
  const isKind = typeof kind === 'string' && !['filter', 'customservice'].includes(kind);
  return isKind && Object.hasOwn(parameters, kind) && isObject(parameters[kind]);
}

/** A message never goes to everybody at once. */
function namesOneTag({ filter }: JsonObject): boolean {
  return (
    isObject(filter) && filter['is_to_all'] === false && Number.isSafeInteger(filter['tag_id'])
  );
}

function isWithinLimits(name: string, parameters: JsonObject): boolean {
  const hasAtMost = (field: string, most: number) => {
    const list = parameters[field];
    return !Array.isArray(list) || list.length <= most;
  };
  const count = Number(parameters['count']);
  return (
    hasAtMost('button', 3) &&
    hasAtMost('user_list', 100) &&
    hasAtMost('openid_list', name.startsWith('blacklist') ? 20 : 50) &&
    (name !== 'material_list' || (count >= 1 && count <= 20))
  );
}

function findOperation(name: unknown): [name: string, operation: WeChatAppOperation] {
  const isKnown = typeof name === 'string' && Object.hasOwn(wechatAppOperations, name);
  const operation = isKnown && wechatAppOperations[name];
  if (!operation) throw new Error('未知公众号操作。');
  return [name, operation];
}

export function validateWeChatAppParameters(
  name: string,
  parameters: unknown,
  isWrite: boolean,
): JsonObject {
  const [, operation] = findOperation(name);
  if (isReadOperation(operation) === isWrite) throw new Error('公众号操作读写类型不符。');
  if (!isObject(parameters) || JSON.stringify(parameters).length > LONGEST_PARAMETERS) {
    throw new Error('公众号参数无效或过长。');
  }
  const checked = checkFields(operation, parameters);
  if (!hasSoundDates(parameters)) throw new Error('请提供正确的日期范围 YYYY-MM-DD。');
  if (!hasMessageBody(parameters)) throw new Error('请提供与 msgtype 同名的消息对象。');
  if (name === 'mass_by_tag' && !namesOneTag(parameters)) {
    throw new Error('按标签群发须指定 tag_id 且 is_to_all 为 false。');
  }
  if (!isWithinLimits(name, parameters)) throw new Error('超过微信单次操作数量限制。');
  return checked;
}

/** A long answer is read piece by piece, follower lists by a hundred ids. */
export function pageWeChatAppResult(answer: JsonObject, offset: number): JsonObject {
  const text = JSON.stringify(answer);
  if (text.length <= LONGEST_ANSWER && offset === 0) return answer;
  const { data, next_openid: nextId, ...rest } = answer;
  if (isObject(data) && Array.isArray(data['openid'])) {
    const ids: unknown[] = data['openid'];
    const end = offset + PAGE_OF_IDS;
    const hasMore = end < ids.length;
    return {
      ...rest,
      data: { openid: ids.slice(offset, end) },
      nextResultOffset: hasMore ? end : null,
      ...(!hasMore && nextId !== undefined && { next_openid: nextId }),
      提示: '有 nextResultOffset 时保持原查询不变，传 result_offset 继续，最后一页再用 next_openid。',
    };
  }
  // A little more than the part, so that no letter is cut in two at its end.
  const part = cutText(text.slice(offset, offset + PART_LENGTH + 100), PART_LENGTH);
  const end = offset + part.length;
  return {
    part,
    nextResultOffset: end < text.length ? end : null,
    提示: '仅展示部分结果，用 result_offset 继续读取。',
  };
}

const WRONG_PICTURE = '图片格式无效，客服头像仅支持 JPG。';
const pictureRules: LocalFileRules = {
  limits: new Map(['.png', '.jpg', '.jpeg'].map((extension) => [extension, LARGEST_IMAGE])),
  refusals: {
    path: '请提供本机图片绝对路径。',
    type: '请选择本机 JPG 或 PNG 图片。',
    size: '图片上限为 2 MiB。',
    changed: WRONG_PICTURE,
  },
};

async function readPicture(path: string, name: string): Promise<string> {
  const bytes = await readLocalFile(path, pictureRules);
  const type = pictureTypeOf(bytes);
  const isFine = type === 'image/jpeg' || (type === 'image/png' && name !== 'service_avatar');
  if (!isFine) throw new Error(WRONG_PICTURE);
  return bytes.toString('base64');
}

/** What the user decides about: the account, how many people it reaches, and all that is sent. */
async function describeWrite(
  account: WeChatAccount,
  name: string,
  parameters: JsonObject,
): Promise<string> {
  const people = parameters['touser'];
  return [
    `${accountText(account)}`,
    ...(await nameWeChatIds(account, name, parameters)),
    ...(name === 'mass_by_users' && Array.isArray(people) ? [`群发人数 ${people.length}`] : []),
    JSON.stringify(parameters, null, 2),
  ].join('\n');
}

async function read({ data, assertActive, openAccount }: ChannelCall) {
  const account = await openAccount();
  const [name] = findOperation(data['operation']);
  const given = isObject(data['parameters']) ? data['parameters'] : undefined;
  const { result_offset: offset = 0, ...rest } = given ?? {};
  if (!isCount(offset)) throw new Error('无效结果偏移量。');
  const parameters = validateWeChatAppParameters(name, given && rest, false);
  assertActive();
  const answer = await account.call(`app:${name}`, parameters);
  assertActive();
  return pageWeChatAppResult(answer, offset);
}

async function write({ data, assertActive, openAccount, gaveUp }: ChannelCall) {
  const account = await openAccount();
  const [name, { mode, description }] = findOperation(data['operation']);
  const parameters = validateWeChatAppParameters(name, data['parameters'], true);
  const path = mode === 'F' && (await locateLocalFile(parameters['local_file'], pictureRules));
  // The question names the file itself, not a link to it.
  if (path) parameters['local_file'] = path;
  assertActive();
  const consent = {
    type: 'warning',
    title: 'Orvane · 微信公众号',
    message: description,
    detail: await describeWrite(account, name, parameters),
    agree: '确认执行',
  } as const;
  if (!(await confirmWithin(consent, gaveUp))) throw new Error('操作已取消或确认已过期。');
  assertActive();
  if (path) {
    delete parameters['local_file'];
    parameters['image'] = await readPicture(path, name);
    assertActive();
  }
  const answer = await account.call(`app:${name}`, parameters);
  assertActive();
  return answer;
}

export const weChatAppOperations = {
  wechatAppRead: read,
  wechatAppWrite: write,
} satisfies Record<string, ChannelWork>;
