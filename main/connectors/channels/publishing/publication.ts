/** Drafts that the page publishes or sends to all followers, each at most once. */
import { readSecureStore, writeSecureStore } from '../../../cloud/secureStore.ts';
import { confirmWithin } from '../../confirmWithin.ts';
import { accountText, readDraftTitles } from '../weChatNames.ts';
import { checkMediaId, checkWeChatTaskId, trimmedText } from '../weChatTexts.ts';
import { publicationStatus, readMassStatus } from './articleSubmission.ts';
import { receiptsPath } from './publicationRecords.ts';
import type { PublishingCall, WeChatAccount } from './publishingOperations.ts';
import { type ReleaseMode, sendOnce, submitDraftForRelease } from './release.ts';

/**
 * Marks the receipt of a mass send, so that one string can hold either kind of id.
 */
const MASS = 'mass:';

/**
 * Keyed by AppID and draft, oldest first: the id of a publication, `mass:` and the id of a mass
 * send, or nothing when the draft was sent and the answer did not come.
 */
type Receipts = Record<string, string>;

async function readReceipts(owner: string): Promise<Receipts> {
  return ((await readSecureStore(receiptsPath(owner))) as Receipts | null) ?? {};
}

/**
 * An empty media id gives the prefix shared by an account's receipts. The colon keeps one AppID
 * from matching a longer one that begins with it.
 */
const receiptKey = ({ appId }: WeChatAccount, mediaId: string) => `${appId}:${mediaId}`;

/**
 * Looks only at receipts of the given account, so an id released through another account is not
 * found.
 */
const hasReceipt = (receipts: Receipts, account: WeChatAccount, value: string) =>
  Object.entries(receipts).some(
    ([key, known]) => key.startsWith(receiptKey(account, '')) && known === value,
  );

export async function listReceipts({ owner, openAccount }: PublishingCall): Promise<unknown> {
  const prefix = receiptKey(await openAccount(), '');
  // The keys contain a colon, so JavaScript keeps them in the order they were added; reversed, the
  // newest comes first.
  const receipts = Object.entries(await readReceipts(owner)).reverse();
  const items = receipts
    .filter(([key, value]) => key.startsWith(prefix) && value)
    .map(([key, value]) => ({
      mediaId: key.slice(prefix.length),
      id: value.startsWith(MASS) ? value.slice(MASS.length) : value,
      type: value.startsWith(MASS) ? 'mass' : 'publication',
    }));
  return { items };
}

export async function massStatus({ owner, data, openAccount }: PublishingCall): Promise<unknown> {
  const account = await openAccount();
  const receipts = await readReceipts(owner);
  const id = checkWeChatTaskId(data['msgId']);
  // With the prefix added, the id of a publication does not pass for that of a mass send.
  if (!hasReceipt(receipts, account, MASS + id)) throw new Error('找不到当前公众号的群发任务。');
  return { status: await readMassStatus(account, id) };
}

export async function readPublication(call: PublishingCall): Promise<unknown> {
  const account = await call.openAccount();
  const receipts = await readReceipts(call.owner);
  const id = trimmedText(call.data['publishId'], 256, '请提供发表编号。');
  if (!hasReceipt(receipts, account, id)) throw new Error('找不到当前公众号的发表记录。');
  return { status: publicationStatus(await account.call('freepublish/get', { publish_id: id })) };
}

/** What is known of a draft that was sent before. */
function existingRelease(mode: ReleaseMode, receipt: string): unknown {
  // Both modes are refused while the outcome is unknown, since the draft may already have gone
  // out.
  if (!receipt) throw new Error('微信发表结果待核实，请在公众号后台查看发表记录。');
  const isMass = receipt.startsWith(MASS);
  // A draft released one way is not released the other way. If the mode is the same, the earlier
  // id is returned with `existing` and nothing is sent.
  if (isMass && mode === 'publish') throw new Error('此草稿已有群发任务，请查看群发状态。');
  if (!isMass && mode === 'mass') {
    throw new Error('此草稿已提交发表。请创建新的草稿以群发给关注者。');
  }
  return isMass
    ? { msgId: receipt.slice(MASS.length), existing: true }
    : { publishId: receipt, existing: true };
}

/**
 * `message` is a function here; `releaseOnce` replaces it with the finished text before the dialog
 * is shown.
 */
const questions = {
  publish: {
    title: '确认发表公众号文章',
    message: (account: string, titles: string) => `通过${account}发表${titles}？`,
    detail: '文章将提交微信审核。本次发表不会向关注者群发通知。',
    agree: '确认发表',
  },
  mass: {
    title: '确认群发给全部关注者',
    message: (account: string, titles: string) => `通过${account}向全部关注者群发${titles}？`,
    detail: '群发将使用该公众号的群发额度。发送后关注者可能立即收到通知。',
    agree: '确认群发',
  },
};

/**
 * Looks for a receipt, asks the user, writes an empty receipt, submits the draft and then stores
 * the id. The order matters: a receipt written only after the answer would be missing whenever
 * that answer got lost.
 */
async function releaseOnce(call: PublishingCall, mode: ReleaseMode): Promise<unknown> {
  const { owner, data, assertActive, gaveUp } = call;
  const account = await call.openAccount();
  const receipts = await readReceipts(owner);
  const chosen = trimmedText(data['mediaId'], 256, '请先发送到公众号草稿箱。');
  const mediaId = checkMediaId(chosen, '草稿编号无效。');
  const key = receiptKey(account, mediaId);
  const receipt = receipts[key];
  // Compared with undefined because an empty receipt is one too; a test for truth would let a
  // draft with an unknown outcome be sent again.
  if (receipt !== undefined) return existingRelease(mode, receipt);
  const question = questions[mode];
  const message = question.message(accountText(account), await readDraftTitles(account, mediaId));
  const detail = `${question.detail}\n草稿编号：${mediaId}`;
  if (!(await confirmWithin({ ...question, message, detail }, gaveUp))) return { cancelled: true };
  // The dialog may have been open for long, so the call is checked before anything is recorded.
  assertActive();
  const save = (value: string) =>
    writeSecureStore(receiptsPath(owner), { ...receipts, [key]: value });
  // From here on the draft counts as sent. If no usable answer arrives, the empty value stays and
  // `existingRelease` refuses the next attempt.
  await save('');
  // The second function writes the receipts without an entry for this draft, which makes it free
  // to be released again.
  const answer = await sendOnce(
    async (leaves) => {
      assertActive();
      return submitDraftForRelease(account, mode, mediaId, leaves);
    },
    () => writeSecureStore(receiptsPath(owner), receipts),
  );
  if (mode === 'mass') {
    // The id is checked before it is saved, so a malformed one leaves the empty receipt in place.
    const msgId = checkWeChatTaskId(answer['msg_id']);
    await save(MASS + msgId);
    return { msgId };
  }
  const unknown = '未取得微信发表编号。请在公众号后台查看发表记录。';
  const publishId = checkMediaId(answer['publish_id'], unknown);
  await save(publishId);
  return { publishId };
}

export const publishDraft = (call: PublishingCall) => releaseOnce(call, 'publish');
export const massSendDraft = (call: PublishingCall) => releaseOnce(call, 'mass');
