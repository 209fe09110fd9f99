/** Requests to publish: filed by anybody in the space, decided by its owner. */
import { secondsOf } from '../commerce/orders.ts';
import { type Data, Refusal, type Service, textOf } from '../contract.ts';
import { standingOf } from './plans.ts';
import { type MatrixRequest, type MatrixTask, newNumber } from './records.ts';
import { checkManager, type OpenSpace } from './spaces.ts';

const MOST_VIDEOS = 100;
const MOST_IMAGES = 35;
const MOST_TITLE = 60;

const isRecord = (value: unknown): value is Data =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/**
 * Drops whatever is not a plain record, so a caller that must notice the loss has to compare
 * lengths, as entriesOf does.
 */
const recordsIn = (value: unknown): Data[] => (Array.isArray(value) ? value.filter(isRecord) : []);

/** The same request id files once, also when its first answer was lost. */
export function fileRequest(service: Service, { space, account }: OpenSpace, data: Data) {
  const { operation, payload } = data;
  const requestId = textOf(data['requestId']);
  const title = textOf(data['title']).trim();
  if (!/^[\w-]{16,64}$/.test(requestId)) throw new Refusal(400, '请求编号无效。');
  const known = space.requests.find((request) => request.requestId === requestId);
  // Answers with the state the request has by now, which may be past pending. Title and payload of
  // the repeat are ignored.
  if (known) return { id: known.id, state: known.state };
  if (operation !== 'video_create' && operation !== 'image_create') {
    throw new Refusal(400, '只能提交视频或图文发布。');
  }
  if (!title || !isRecord(payload)) throw new Refusal(400, '请填写标题和发布内容。');
  // Array.from counts code points, so a simple emoji is one character here where length would give
  // 2.
  if (Array.from(title).length > MOST_TITLE) throw new Refusal(400, '标题最多 60 个字。');
  const request: MatrixRequest = {
    id: newNumber(space),
    requestId,
    operation,
    title,
    state: 'pending',
    actor: account.username,
    createdAt: secondsOf(service),
    payload,
  };
  // The payload is stored as filed; its entries are checked only on approval.
  space.requests.unshift(request);
  service.state.save();
  return { id: request.id, state: request.state };
}

function requestIn({ space }: OpenSpace, data: Data, state: MatrixRequest['state']) {
  const request = space.requests.find(({ id }) => id === data['id']);
  if (!request) throw new Refusal(404, '没有这次发布申请。');
  // Each decision starts from one given state, so a second approval can't create the tasks again.
  if (request.state !== state) throw new Refusal(409, '这次申请已有结果，请刷新后核对。');
  return request;
}

/** Why the channel would not take an entry, or nothing. */
function faultOf({ space }: OpenSpace, entry: Data, kind: MatrixTask['kind']) {
  // Image posts need an account of type 1, whatever the entry states. For videos the comparison is
  // strict: the string "1" matches no account.
  const authType = kind === 'video' ? entry['authType'] : 1;
  const account = space.accounts.find(
    (known) => known.authId === entry['authId'] && known.authType === authType,
  );
  if (!account) return `没有授权账号 ${textOf(entry['authId']) || '（未填写）'}。`;
  if (!account.quotaStatus) return `@${account.username} 没有发布配额。`;
  if (!textOf(entry[`${kind === 'video' ? 'video' : 'post'}Title`]).trim()) return '缺少作品标题。';
  const time = entry['scheduledReleaseTime'];
  if (time !== undefined && !/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(textOf(time))) {
    return '排期格式应为 YYYY-MM-DD HH:MM:SS（UTC）。';
  }
  const fileIds = fileIdsOf(entry, kind);
  const assetType = kind === 'video' ? 1 : 2;
  const isKnown = (id: string) =>
    space.assets.some((asset) => asset.id === id && asset.assetType === assetType);
  // An image post without images gives an empty list, which every alone would accept.
  if (fileIds.length === 0 || !fileIds.every(isKnown)) return '素材不存在，可能已被删除。';
  return undefined;
}

const fileIdsOf = (entry: Data, kind: MatrixTask['kind']): string[] =>
  (kind === 'video' ? [entry] : recordsIn(entry['images'])).map(({ fileId }) => textOf(fileId));

function entriesOf({ operation, payload }: MatrixRequest) {
  if (operation === 'image_create') return { kind: 'image' as const, entries: [payload] };
  const tasks = Array.isArray(payload['tasks']) ? payload['tasks'] : [];
  const entries = recordsIn(tasks);
  // One broken entry empties the list, so approval fails as a whole: [null] gives 0 records for 1
  // task.
  return { kind: 'video' as const, entries: entries.length === tasks.length ? entries : [] };
}

/** Hands the request over to the channel: all of it or nothing. */
export function approveRequest(service: Service, open: OpenSpace, data: Data) {
  checkManager(open);
  const request = requestIn(open, data, 'pending');
  const { kind, entries } = entriesOf(request);
  const { period, used } = standingOf(service, open);
  // Accounts that have published in this period take no new place. With 5 allowed and 2 used, a
  // request for one of those and 3 new ones makes 5 and passes; a fourth new one makes 6 and is
  // refused.
  const authIds = new Set([...used, ...entries.map(({ authId }) => textOf(authId))]);
  if (period && authIds.size > period.accounts) {
    // Thrown before the state changes, so the request stays pending and can be approved later.
    throw new Refusal(409, '本期授权名额不足，请先续费或减少账号。');
  }
  const hasTooMany =
    entries.length > MOST_VIDEOS ||
    entries.some((entry) => recordsIn(entry['images']).length > MOST_IMAGES);
  // All entries are checked before the first task is made, so a fault in the last one leaves no
  // tasks behind.
  const faults = entries.map((entry) => faultOf(open, entry, kind));
  const fault = hasTooMany ? '任务过多。' : faults.find((found) => found);
  if (entries.length === 0 || fault) {
    // Saved before the throw, as the result is final: a failed request can no longer be approved
    // or rejected.
    request.state = 'failed';
    service.state.save();
    throw new Refusal(422, `渠道未接收：${fault ?? '发布内容不完整。'}`);
  }
  const tasks = entries.map((entry): MatrixTask => ({
    taskId: newNumber(open.space),
    kind,
    authId: textOf(entry['authId']),
    title: textOf(entry[kind === 'video' ? 'videoTitle' : 'postTitle']),
    fileIds: fileIdsOf(entry, kind),
    scheduledReleaseTime: textOf(entry['scheduledReleaseTime']) || undefined,
    createdAt: service.now(),
  }));
  // The batch goes in front in its own order, so its first entry leads both the task list and
  // taskIds.
  open.space.tasks.unshift(...tasks);
  request.taskIds = tasks.map(({ taskId }) => taskId);
  request.state = 'submitted';
  service.state.save();
  return {};
}

export function rejectRequest(service: Service, open: OpenSpace, data: Data) {
  checkManager(open);
  // requestIn returns the stored object, so setting its state changes the space itself.
  requestIn(open, data, 'pending').state = 'rejected';
  service.state.save();
  return {};
}

/** Only notes what the owner has found; nothing is sent again. */
export function resolveRequest(service: Service, open: OpenSpace, data: Data) {
  checkManager(open);
  const { submitted } = data;
  // Without this check, a missing value would be noted as not submitted.
  if (typeof submitted !== 'boolean') throw new Refusal(400, '请登记为已提交或未提交。');
  requestIn(open, data, 'unknown').state = submitted ? 'submitted' : 'failed';
  service.state.save();
  return {};
}
