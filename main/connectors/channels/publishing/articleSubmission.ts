/** Whole articles that the agent publishes: each at most once, whatever becomes of an answer. */
import { hash } from 'node:crypto';
import { canEncrypt } from '../../../cloud/secureStorage.ts';
import { readSecureStore, writeSecureStore } from '../../../cloud/secureStore.ts';
import { isObject, type JsonObject } from '../../../../shared/jsonObject.ts';
import { confirmWithin } from '../../confirmWithin.ts';
import { WeChatApiError } from '../weChatApi.ts';
import { accountText } from '../weChatNames.ts';
import { articleAddress, checkMediaId, checkWeChatTaskId } from '../weChatTexts.ts';
import { articleHtml, checkTitle, draftPayload } from './articleText.ts';
import { submissionsPath } from './publicationRecords.ts';
import type { PublishingCall, WeChatAccount } from './publishingOperations.ts';
import { type ReleaseMode, sendOnce, submitDraftForRelease } from './release.ts';

/** `creating` and `submitting`: a request is under way, or its answer was lost. */
type Submission =
  | { phase: 'creating' }
  | { phase: 'draft' | 'submitting'; mediaId: string }
  | { phase: 'submitted'; mediaId: string; id: string; mode: ReleaseMode };

/**
 * Kept in a file chosen by owner and AppID. `entries` is keyed by the hash that `readArticle`
 * makes from an article.
 */
interface SubmissionStore {
  entries: Record<string, Submission>;
  /** The default cover, once this account has it. */
  cover?: string;
}

const BAD_COVER = 40007;

/**
 * Goes ahead only with an authorization of `scan` or `manual`, which is tested before the account
 * is opened.
 */
async function openAuthorizedAccount(call: PublishingCall): Promise<WeChatAccount> {
  const { authorization } = call.data;
  if (authorization !== 'scan' && authorization !== 'manual') {
    throw new Error('请先授权该公众号。');
  }
  const account = await call.openAccount();
  call.assertActive();
  return account;
}

/**
 * With nothing stored yet, the account starts with no entries and no default cover.
 */
async function readSubmissions(path: string): Promise<SubmissionStore> {
  return ((await readSecureStore(path)) as SubmissionStore | null) ?? { entries: {} };
}

function checkMode(mode: unknown): ReleaseMode {
  if (mode === 'publish' || mode === 'mass') return mode;
  throw new Error('请选择发表或群发。');
}

/**
 * The key is a hash of mode, checked title, laid-out body and chosen cover. Sending the same
 * article again therefore finds its earlier record, while changing one character, or `publish` to
 * `mass`, makes it a new article.
 */
function readArticle({ mode, title, body, thumbId }: JsonObject) {
  const article = {
    title: checkTitle(title),
    content: articleHtml(body, 16_000),
    mode: checkMode(mode),
    cover: thumbId === undefined ? undefined : checkMediaId(thumbId, '封面素材编号无效。'),
  };
  // An article without its own cover is identified by null, not by the default cover's id, so
  // uploading a new default cover does not change its key.
  const { cover = null } = article;
  const identity = JSON.stringify([article.mode, article.title, article.content, cover]);
  return { ...article, key: hash('sha256', identity) };
}

/**
 * A refusal throws instead of returning a result, which ends the submission before a draft is
 * created or released.
 */
async function confirmMassSend(account: WeChatAccount, { data, gaveUp }: PublishingCall) {
  const consent = {
    type: 'warning' as const,
    title: 'Orvane · 微信公众号',
    message: '确认向全部关注者群发这篇图文？',
    detail: [`${accountText(account)}`, data['title'], data['body']].join('\n'),
    agree: '确认群发',
  };
  if (!(await confirmWithin(consent, gaveUp))) throw new Error('已取消群发。');
}

async function uploadDefaultCover(account: WeChatAccount): Promise<string> {
  // Imported here so that the code drawing the picture is loaded only when an account needs its
  // default cover.
  const { defaultCoverImage } = await import('./defaultCover.ts');
  const image = defaultCoverImage().toString('base64');
  const { media_id: cover } = await account.call('material/add_material', { image });
  return checkMediaId(cover, '微信未返回有效的封面素材编号。');
}

/** One article on its way, with the record of how far it has come. */
interface SubmissionWork {
  account: WeChatAccount;
  article: ReturnType<typeof readArticle>;
  store: SubmissionStore;
  /** Without an entry the article counts as never sent. */
  save: (entry?: Submission) => Promise<void>;
  assertActive: () => void;
}

/**
 * Gathers what the later steps share. Encryption is tested before any cover or draft is sent,
 * because without a stored record a repeated call could not be recognised.
 */
async function openSubmission(call: PublishingCall): Promise<SubmissionWork> {
  const { owner, data, assertActive } = call;
  const account = await openAuthorizedAccount(call);
  if (!canEncrypt()) throw new Error('本机无法安全保存微信提交记录。');
  const article = readArticle(data);
  const path = submissionsPath(owner, account.appId);
  const store = await readSubmissions(path);
  // Changes the store in memory, then writes all of it. A newly uploaded `cover` that was set on
  // the store is thus saved along with the next entry.
  const save = (entry?: Submission) => {
    if (entry) store.entries[article.key] = entry;
    else delete store.entries[article.key];
    return writeSecureStore(path, store);
  };
  return { account, article, store, save, assertActive };
}

async function createDraft(work: SubmissionWork): Promise<string> {
  const { account, article, store, save, assertActive } = work;
  assertActive();
  // The article's own cover comes first, then the stored default; only without either is one
  // uploaded. The assignment stays in memory until the `save` that follows.
  const cover = article.cover ?? (store.cover ??= await uploadDefaultCover(account));
  // Written before the request leaves. If the program ends or the answer is lost, this entry
  // remains and `submitAgentWeChatArticle` refuses to create a second draft.
  await save({ phase: 'creating' });
  const answer = await sendOnce(
    async (leaves) => {
      assertActive();
      const { title, content } = article;
      const payload = draftPayload({ title, content, thumb_media_id: cover });
      return account.call('draft/add', payload, leaves);
    },
    (error) => {
      // When WeChat rejects the stored default cover with this code, it is forgotten and the next
      // attempt uploads a fresh one. If the caller chose the cover, the default is not to blame
      // and stays.
      const isBadCover = error instanceof WeChatApiError && error.code === BAD_COVER;
      if (isBadCover && !article.cover) delete store.cover;
      return save();
    },
  );
  // An answer without a usable id leaves the entry at `creating`: a draft may exist, so the user
  // has to look before the article can be sent again.
  const mediaId = checkMediaId(answer['media_id'], '草稿创建结果待核实，请查看公众号后台。');
  await save({ phase: 'draft', mediaId });
  return mediaId;
}

/**
 * Moves the entry from `draft` through `submitting` to `submitted`. The media id is kept at each
 * step, so that going back to `draft` lets a later attempt release the same draft instead of
 * creating another.
 */
async function releaseDraft(work: SubmissionWork, mediaId: string): Promise<unknown> {
  const { account, article, save, assertActive } = work;
  const { mode } = article;
  assertActive();
  await save({ phase: 'submitting', mediaId });
  const answer = await sendOnce(
    async (leaves) => {
      assertActive();
      return submitDraftForRelease(account, mode, mediaId, leaves);
    },
    () => save({ phase: 'draft', mediaId }),
  );
  // A mass send is identified by `msg_id`, a publication by `publish_id`. If the id is unusable,
  // the entry stays at `submitting` and a repeat is refused.
  const id =
    mode === 'mass'
      ? checkWeChatTaskId(answer['msg_id'])
      : checkMediaId(answer['publish_id'], '微信发表结果待核实，请查看公众号后台。');
  await save({ phase: 'submitted', mediaId, id, mode });
  return { mode, id, mediaId, status: 'submitted' };
}

/**
 * The stored phase decides what happens. `submitted` returns the earlier ids without releasing
 * anything again, `creating` and `submitting` are refused because their outcome is unknown,
 * `draft` continues with the release, and no entry starts from the beginning.
 */
export async function submitAgentWeChatArticle(call: PublishingCall): Promise<unknown> {
  const work = await openSubmission(call);
  const { key, mode } = work.article;
  const former = work.store.entries[key];
  if (former?.phase === 'submitted') {
    return { mode, id: former.id, mediaId: former.mediaId, status: 'submitted' };
  }
  if (former && former.phase !== 'draft') {
    throw new Error('上次微信操作结果待核实。请在公众号后台核对草稿或发表记录。');
  }
  // The user is asked before the draft is created, and again when a saved draft is retried. The
  // dialog can stay open for long, so the call is checked once more after it.
  if (mode === 'mass') {
    call.assertActive();
    await confirmMassSend(work.account, call);
    call.assertActive();
  }
  const mediaId = former?.mediaId ?? (await createDraft(work));
  // Creating the draft stays outside the `try`: if that fails there is no media id to report as
  // `draft_saved`.
  try {
    return await releaseDraft(work, mediaId);
  } catch (error) {
    // The draft stays, so the agent can tell why and try again.
    if (!(error instanceof WeChatApiError)) throw error;
    return { mode, mediaId, status: 'draft_saved', reason: error.message };
  }
}

export async function readAgentSubmissionStatus(call: PublishingCall): Promise<unknown> {
  const account = await openAuthorizedAccount(call);
  const mode = checkMode(call.data['mode']);
  const given = call.data['id'];
  const id = mode === 'mass' ? checkWeChatTaskId(given) : checkMediaId(given, '发表编号无效。');
  const { entries } = await readSubmissions(submissionsPath(call.owner, account.appId));
  // The id must belong to an article submitted from here for this account and in the same mode;
  // other ids are refused before WeChat is asked for a status.
  const isKnown = Object.values(entries).some(
    (entry) => entry.phase === 'submitted' && entry.id === id && entry.mode === mode,
  );
  if (!isKnown) throw new Error('找不到当前公众号的 Agent 提交记录。');
  if (mode === 'mass') return { mode, id, status: await readMassStatus(account, id) };
  const answer = await account.call('freepublish/get', { publish_id: id });
  const status = publicationStatus(answer);
  // The address is looked up only for status 0, and `url` is left out of the result when none is
  // found.
  const url = status === 0 ? firstAddress(answer) : undefined;
  return { mode, id, status, ...(url !== undefined && { url }) };
}

/**
 * The status of a mass send is text and that of a publication a number, hence two readers.
 * `publication.ts` uses both for the drafts released from the page.
 */
export async function readMassStatus(account: WeChatAccount, id: string): Promise<string> {
  const { msg_status: status } = await account.call('message/mass/get', { msg_id: id });
  if (typeof status !== 'string') throw new Error('微信尚未返回群发状态。');
  return status;
}

export function publicationStatus({ publish_status: status }: JsonObject): number {
  if (typeof status !== 'number') throw new Error('微信尚未返回发表状态。');
  return status;
}

/**
 * Takes the address of the first article only, even if the publication holds several.
 */
function firstAddress({ article_detail: detail }: JsonObject): string | undefined {
  const articles = isObject(detail) ? detail['item'] : undefined;
  const first: unknown = Array.isArray(articles) ? articles[0] : undefined;
  return isObject(first) ? articleAddress(first['article_url']) : undefined;
}
