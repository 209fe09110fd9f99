/*
 * Carries out what a window asks for in sharing chats with the phone: binding the computer,
 * opening and ending shares, exchanging messages and running the phone's tasks. runMobileLinkOp
 * checks the request and passes a handler to link.inTurn; handlers change link.state and store it
 * with link.save. A phone task takes two calls: claim fetches it and keeps it in memory under a
 * handle, and execute runs it for that handle. Automatic sync needs a grant made by share or
 * auto-toggle, whose since and owner are listed by auto-state and must come back unchanged in
 * auto-sync.
 */
import { randomUUID } from 'node:crypto';
import {
  type AutoSyncGrants,
  longestShareTitle,
  type PhoneShareView,
} from '../../../shared/phoneSharing.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { onAccountSwitch } from '../accountSwitch.ts';
import { canEncrypt } from '../secureStorage.ts';
import { ServiceError } from '../serviceClient.ts';
import type { SessionCall } from '../workbench/calls.ts';
import { Link, sharedSession, type SharedSession } from './link.ts';
import { type AutoSyncGrant, type MobileShare, readMobileLinkState } from './linkState.ts';
import { AUTO_SYNC_NOTICE, createAutoSyncGrant, projectKeyOf, share } from './newShare.ts';
import { type PhoneTask, runClaimedPhoneTask } from './reportCopies.ts';
import {
  checkLinkId,
  checkOptionalMessages,
  checkSharedText,
  LONGEST_NAME,
  nowInSeconds,
  sha256,
  ShareRequestError,
  type SharedMessage,
} from './shareChecks.ts';

/**
 * Lets a message be dated slightly ahead of this clock: at second 1000, a creation time of 1005
 * still passes and 1006 is refused.
 */
const CLOCK_TOLERANCE_S = 5;

/** What the phone has asked for and a window has yet to carry out. */
const claimedPhoneTasks = new Map<string, { scope: string; task: PhoneTask }>();
// The map lives in memory across calls, so tasks claimed under one account must not outlast a
// switch to another.
onAccountSwitch(() => claimedPhoneTasks.clear());

async function register(link: Link): Promise<unknown> {
  if (link.state) throw new ShareRequestError('当前账号已绑定这台电脑，请刷新。');
  const deviceName = checkSharedText(link.payload['deviceName'], LONGEST_NAME);
  await link.confirm('绑定这台电脑？', `${deviceName}\n每条会话均需单独确认共享。`);
  const data = { expectedSpaceId: link.spaceId, deviceName };
  const { deviceId, deviceToken } = await link.remote('device-register', data);
  // Checked before anything is stored, so an answer without a usable token leaves the computer
  // unbound.
  if (typeof deviceToken !== 'string' || deviceToken.length <= 16) throw new ShareRequestError();
  link.state = { scope: link.scope, deviceId: checkLinkId(deviceId), deviceToken, shares: {} };
  await link.save();
  // The token stays in the stored state; the window gets the id alone.
  return { deviceId };
}

/**
 * Can revoke another device of the space as well. The local state is forgotten just when the id is
 * this computer's own, and after the service has agreed, so a failed call leaves the binding
 * intact.
 */
async function disconnect(link: Link): Promise<unknown> {
  const deviceId = checkLinkId(link.payload['deviceId']);
  await link.confirm(
    '撤销设备及关联共享？',
    `设备编号 ${deviceId} 的共享、同步和待执行操作将停止。`,
  );
  await link.remote('device-revoke', { deviceId });
  if (deviceId === link.state?.deviceId) await link.forget();
  return {};
}

/**
 * Anything but a list counts as empty, and entries that are not objects are dropped, so callers
 * can read fields without further checks.
 */
const recordsOf = (value: unknown): JsonObject[] =>
  Array.isArray(value) ? value.filter(isObject) : [];

/**
 * Asks the service rather than the local state. Both ids must match, because another device may
 * share a session under the same id.
 */
async function findShare(link: Link, sessionId: string): Promise<JsonObject | undefined> {
  const { items } = await link.asDevice('share-list');
  const { deviceId } = link.bound();
  return recordsOf(items).find(
    (item) => item['deviceId'] === deviceId && item['sessionId'] === sessionId,
  );
}

/** A share that was made anew elsewhere keeps only the right to the same project. */
async function follow(link: Link, key: string, item: JsonObject): Promise<MobileShare> {
  const { shares } = link.bound();
  const known = shares[key];
  if (known && known.shareId === item['shareId']) return known;
  // The old grant survives if its project id equals the one the service reports. Receipts and the
  // automatic sync grant are not carried over, so automatic sync has to be agreed to again.
  const grant = known?.grant?.projectId === item['projectId'] ? known?.grant : undefined;
  const share: MobileShare = {
    shareId: checkLinkId(item['shareId']),
    expiresAt: Number(item['expiresAt']),
    receipts: {},
    grant,
  };
  shares[key] = share;
  await link.save();
  return share;
}

/**
 * Brings the local state in line with the service while it reads: a binding or share that the
 * service no longer lists is removed here too, and a share with a new id is taken over by follow.
 */
async function readView(link: Link): Promise<PhoneShareView> {
  const { spaceId, devices } = await link.remote('device-list');
  // Must come before the clean-up below, or the device list of another space would make this
  // binding look revoked.
  if (spaceId !== link.spaceId) throw new ShareRequestError('空间已变化，请重新打开共享面板。');
  const view: PhoneShareView = {
    spaceId: link.spaceId,
    devices: recordsOf(devices) as unknown as PhoneShareView['devices'],
  };
  const deviceId = link.state?.deviceId;
  if (!deviceId) return view;
  if (!view.devices.some((device) => device.deviceId === deviceId)) {
    await link.forget();
    return view;
  }
  // The session id is first needed here, so an unbound computer can show its devices without one.
  const sessionId = checkLinkId(link.payload['sessionId']);
  const key = sha256(sessionId);
  const item = await findShare(link, sessionId);
  if (!item) {
    const { shares } = link.bound();
    if (key in shares) {
      delete shares[key];
      await link.save();
    }
    return { ...view, deviceId };
  }
  const { auto } = await follow(link, key, item);
  const share = item as unknown as NonNullable<PhoneShareView['share']>;
  // Shown as on if this computer holds a grant and the service still reports sync mode; either one
  // alone is not enough.
  const autoText = auto !== undefined && share.mode === 'sync';
  return { ...view, deviceId, share: { ...share, autoText } };
}

async function claim(link: Link): Promise<unknown> {
  const shares = Object.values(link.state?.shares ?? {});
  // Without an unexpired share that carries a report grant no task could be carried out, so the
  // service is not asked at all.
  if (!shares.some(({ grant, expiresAt }) => grant && expiresAt > nowInSeconds())) return {};
  // Drops tasks that were claimed but not executed before their lease ended, which keeps the map
  // from growing.
  for (const [handle, { task }] of claimedPhoneTasks) {
    if (task.leaseUntil <= nowInSeconds()) claimedPhoneTasks.delete(handle);
  }
  const { task: given } = await link.asDevice('device-claim');
  if (!isObject(given)) return {};
  const task = given as unknown as PhoneTask;
  // The window gets this handle instead of the task, so the file name and content that execute
  // uses come from the service's answer, not from the window.
  const handle = randomUUID();
  claimedPhoneTasks.set(handle, { scope: link.scope, task });
  const { username } = link.call.profile;
  return { handle, sessionId: task.sessionId, spaceId: link.spaceId, username };
}

async function execute(link: Link): Promise<unknown> {
  const { context, share } = sharedSession(link);
  const handle = checkLinkId(link.payload['handle']);
  const claimed = claimedPhoneTasks.get(handle);
  // An unknown handle fails here as well, since its scope is undefined. A mismatch leaves the task
  // in the map, so the right session can still execute it.
  if (claimed?.scope !== link.scope || claimed.task.sessionId !== context.sessionId) {
    throw new ShareRequestError();
  }
  // Removed before the work starts, so a second call with the same handle is refused even if the
  // first one fails.
  claimedPhoneTasks.delete(handle);
  const status = await runClaimedPhoneTask(claimed.task, {
    share,
    context,
    active: link.call.assertActive,
    persist: () => link.save(),
    remote: (action, data) => link.asDevice(action, data),
  });
  return { status };
}

/** What the window speaks of must still be what is shared. */
function currentShare(link: Link): SharedSession & { share: MobileShare } {
  const session = sharedSession(link);
  const shareId = checkLinkId(link.payload['shareId']);
  if (session.share?.shareId !== shareId) throw new ShareRequestError('授权已变化，请刷新。');
  return { ...session, share: session.share };
}

function lastingShare(link: Link): SharedSession & { share: MobileShare } {
  const session = currentShare(link);
  // The end itself is already too late: with expiresAt 1000, second 999 passes and second 1000
  // does not.
  if (session.share.expiresAt <= nowInSeconds())
    throw new ShareRequestError('授权已过期或操作无效。');
  return session;
}

async function revoke(link: Link): Promise<unknown> {
  const { key, share: revoked } = currentShare(link);
  await link.confirm('撤销这条会话的共享？', '手机将无法继续读取原快照、关联分支和待处理操作。');
  // The service comes first: if this call fails, the local record stays and the user can try
  // again.
  await link.remote('revoke-session', { shareId: revoked.shareId });
  delete link.bound().shares[key];
  await link.save();
  return {};
}

/**
 * Switching on needs the service's view of the share and the user's consent. Switching off changes
 * the local record alone and asks nothing, as it merely takes a right away.
 */
async function toggleAutoSync(link: Link): Promise<unknown> {
  const { context, share: changed } = lastingShare(link);
  const { autoText, title, baseline } = link.payload;
  if (typeof autoText !== 'boolean') throw new ShareRequestError();
  if (autoText) {
    const item = await findShare(link, context.sessionId);
    // The local record does not hold the mode, so the service must confirm that the share is open
    // for sync. A missing item gives false.
    const isOpen = item?.['mode'] === 'sync' && Number(item['expiresAt']) > nowInSeconds();
    if (!isOpen || item['shareId'] !== changed.shareId) throw new ShareRequestError();
    const detail = checkSharedText(title, longestShareTitle) + AUTO_SYNC_NOTICE;
    await link.confirm('自动同步后续文字？', detail);
    // Made after the box is answered, so its start time is not earlier than the consent.
    changed.auto = createAutoSyncGrant(context, baseline);
  } else {
    changed.auto = undefined;
  }
  await link.save();
  return {};
}

/**
 * Sends messages and fetches those of the other side in one call; an empty list just fetches. The
 * callers have checked the share and the consent before.
 */
async function exchangeMessages(
  link: Link,
  shared: MobileShare,
  messages: SharedMessage[],
): Promise<unknown> {
  const { expectedVersion, afterSeq } = link.payload;
  const data = { shareId: shared.shareId, expectedVersion, afterSeq, messages };
  let answer: JsonObject;
  try {
    answer = await link.asDevice('session-sync', data);
  } catch (error) {
    // 403 and 404 are taken as the end of the right to sync, so the automatic grant is dropped.
    // Other failures, such as a 500, keep it for a later attempt. The error reaches the window
    // either way.
    const isRefused = error instanceof ServiceError && [403, 404].includes(error.status);
    if (isRefused && shared.auto) {
      shared.auto = undefined;
      await link.save();
    }
    throw error;
  }
  // The call takes time, so a share that ran out meanwhile must not deliver its answer.
  if (shared.expiresAt <= nowInSeconds()) throw new ShareRequestError('授权已过期。');
  // Copies just these five fields, so whatever else the service sends does not reach the window.
  const rows = recordsOf(answer['messages']).map(({ id, role, origin, seq, content }) => {
    return { id, role, origin, seq, content };
  });
  const { version, hasMore, nextSeq } = answer;
  return { version, hasMore, nextSeq, messages: rows };
}

async function sync(link: Link): Promise<unknown> {
  const { share: shared } = lastingShare(link);
  const messages = checkOptionalMessages(link.payload['messages']);
  // Sending needs consent every time, while fetching alone opens no box.
  if (messages.length > 0) {
    await link.confirm('同步所选消息？', `仅追加这次选中的 ${messages.length} 条可见文字。`);
  }
  return exchangeMessages(link, shared, messages);
}

/** Lets only pass what was written after the user had agreed, in the same project. */
function checkNewMessages(value: unknown, { since, excluded }: AutoSyncGrant): void {
  // The grant holds hashes, so ids are hashed before they are compared. With m7 excluded, both m7
  // and m7:part2 are refused, because the part suffix is cut off for the second lookup.
  const old = new Set(excluded);
  for (const { id, created } of recordsOf(value)) {
    const isNew =
      typeof id === 'string' &&
      Number.isSafeInteger(created) &&
      Number(created) >= since &&
      Number(created) <= nowInSeconds() + CLOCK_TOLERANCE_S &&
      !old.has(sha256(id)) &&
      !old.has(sha256(id.replace(/:part\d+$/, '')));
    if (!isNew) throw new ShareRequestError('只能自动同步授权后的新消息。');
  }
}

async function autoSync(link: Link): Promise<unknown> {
  const { context, share: shared } = lastingShare(link);
  const { owner, since, messages: given } = link.payload;
  // Runs before checkNewMessages, which skips entries that are not objects; here such an entry
  // makes the whole call fail.
  const messages = checkOptionalMessages(given);
  const { auto } = shared;
  const isGranted = auto && owner === link.call.owner && auto.projectKey === projectKeyOf(context);
  // Comparing the start time catches a grant that was switched off and on again since the window
  // last asked: the window must then fetch the new one.
  if (!isGranted || auto.since !== since) throw new ShareRequestError('自动同步授权已变更。');
  // Takes the raw list, because the checked messages no longer carry their creation time.
  checkNewMessages(given, auto);
  return exchangeMessages(link, shared, messages);
}

function listAutoSyncGrants({ state, call, spaceId }: Link): AutoSyncGrants {
  const grants = Object.values(state?.shares ?? {}).flatMap(({ shareId, expiresAt, auto }) =>
    auto && shareId && expiresAt > nowInSeconds()
      ? [{ sessionId: auto.sessionId, shareId, expiresAt, since: auto.since }]
      : [],
  );
  return { grants, owner: call.owner, username: call.profile.username, spaceId };
}

/**
 * A Map finds nothing for names such as constructor, which a plain object would inherit. The op
 * auto-state is missing because it is answered before the lookup.
 */
const operations = new Map<unknown, (link: Link) => Promise<unknown>>([
  ['register', register],
  ['disconnect', disconnect],
  ['state', readView],
  ['claim', claim],
  ['execute', execute],
  ['share', share],
  ['revoke', revoke],
  ['auto-toggle', toggleAutoSync],
  ['sync', sync],
  ['auto-sync', autoSync],
]);

/**
 * Shares chats of this computer with the phone. Nothing goes out that the user has not agreed to in a
 * box, and each text is checked once more on its way.
 */
export async function runMobileLinkOp(call: SessionCall): Promise<unknown> {
  if (!canEncrypt()) throw new ShareRequestError('请先启用系统密钥环。');
  if (call.profile.billing?.blocked) throw new ShareRequestError('当前空间不可用。');
  const link = new Link(call);
  const { op, spaceId } = call.payload;
  // These two may come without a space id, so the comparison is skipped for them; their answers
  // name the space instead.
  const asksByItself = op === 'claim' || op === 'auto-state';
  if (!asksByItself && spaceId !== link.spaceId) {
    throw new ShareRequestError('当前空间已变化，请重新打开共享面板。');
  }
  call.assertActive();
  if (op === 'auto-state') {
    // Loaded here because this op does not go through link.inTurn. It changes nothing, so it need
    // not wait for other operations.
    link.state = await readMobileLinkState(link.scope);
    return listAutoSyncGrants(link);
  }
  const run = operations.get(op);
  if (!run) throw new ShareRequestError();
  // A claim gives way with an empty answer while the link is busy; other operations wait for their
  // turn.
  return op === 'claim' && link.isBusy ? {} : link.inTurn(() => run(link));
}
