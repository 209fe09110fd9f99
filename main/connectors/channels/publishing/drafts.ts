/*
 * Creates, reads, changes and previews drafts in an account's draft box, and uploads covers for
 * them. Sending and previewing ask the user first and return `cancelled` on a refusal; an update
 * does so too, unless an agent calls it. An update reads the article before the question and again
 * after it, and writes only if title, content and cover are still the same. Nothing is stored
 * here: WeChat holds the drafts, and the media ids returned are what later calls work with.
 */
import { isObject, type JsonObject } from '../../../../shared/jsonObject.ts';
import { confirmWithin } from '../../confirmWithin.ts';
import { accountText, readDraftTitles } from '../weChatNames.ts';
import { checkCoverImage, checkMediaId, checkWeChatTaskId, trimmedText } from '../weChatTexts.ts';
import { articleHtml, checkTitle, draftPayload } from './articleText.ts';
import type { PublishingCall, WeChatAccount } from './publishingOperations.ts';

/**
 * Bounds both reading and updating, so the places that can be used are 0 to 7.
 */
const MOST_ARTICLES = 8;

export async function sendDraft(call: PublishingCall): Promise<unknown> {
  const { data, assertActive, gaveUp } = call;
  const account = await call.openAccount();
  const title = checkTitle(data['title']);
  const content = articleHtml(data['body'], 20_000);
  const cover = trimmedText(data['thumbId'], 256, '请填写该公众号的永久封面素材 ID。');
  const consent = {
    title: '确认发送到公众号草稿箱',
    message: `将《${title}》发送到${accountText(account)}的草稿箱？`,
    detail: '将发送标题、正文及公众号封面素材 ID。请在公众号后台检查并手工发布。',
    agree: '发送草稿',
  };
  if (!(await confirmWithin(consent, gaveUp))) return { cancelled: true };
  // The call may have ended while the dialog was open; without this check the draft would still be
  // sent.
  assertActive();
  const payload = draftPayload({ title, content, thumb_media_id: cover });
  const { media_id: mediaId } = await account.call('draft/add', payload);
  const unknown = '微信未返回有效的草稿编号。请先到公众号草稿箱核对，再重试。';
  return { mediaId: checkMediaId(mediaId, unknown) };
}

/**
 * Two checks with two messages: the first asks for a missing id, the second reports a malformed
 * one.
 */
function checkDraftId(value: unknown): string {
  return checkMediaId(trimmedText(value, 256, '请输入要读取的草稿编号。'), '草稿编号无效。');
}

async function readArticles(account: WeChatAccount, mediaId: string): Promise<unknown[]> {
  const { news_item: articles } = await account.call('draft/get', { media_id: mediaId });
  if (!Array.isArray(articles)) throw new Error('微信没有返回图文草稿。');
  return articles;
}

export async function readDraft({ data, openAccount }: PublishingCall): Promise<unknown> {
  const account = await openAccount();
  const articles = await readArticles(account, checkDraftId(data['mediaId']));
  // Entries that are not objects are skipped, but `index` remains the place in WeChat's own list.
  // `changeDraft` needs that place, so it must not be renumbered.
  const items = articles.slice(0, MOST_ARTICLES).flatMap((article, index) => {
    if (!isObject(article)) return [];
    const { title, content, article_type } = article;
    return { index, title, content, article_type };
  });
  return { items };
}

function articleAt(articles: unknown[], index: unknown): JsonObject | undefined {
  // Refuses "0", 1.5 and 8. A negative whole number gets through, but the array has nothing at
  // such a place, so the result is undefined all the same.
  const isPlace = typeof index === 'number' && Number.isInteger(index) && index < MOST_ARTICLES;
  const article = isPlace ? articles[index] : undefined;
  return isObject(article) ? article : undefined;
}

/**
 * Compares the fields that an update overwrites. The others may differ, since `changeDraft` takes
 * them from the latest reading.
 */
const sameText = (a: JsonObject, b: JsonObject) =>
  ['title', 'content', 'thumb_media_id'].every((field) => a[field] === b[field]);

async function confirmUpdate(
  account: WeChatAccount,
  name: unknown,
  gaveUp: AbortSignal | undefined,
): Promise<boolean> {
  const consent = {
    title: '更新公众号草稿',
    message: `更新${accountText(account)}的《${String(name)}》？`,
    detail: '工作台将用当前标题和纯文本排版后的正文替换该篇草稿。请确认原有配图和排版已核对。',
    agree: '更新草稿',
  };
  return confirmWithin(consent, gaveUp);
}

/**
 * `asks` says whether the user must confirm here. The comparison with a second reading takes place
 * in both cases.
 */
async function changeDraft(call: PublishingCall, asks: boolean): Promise<unknown> {
  const { data, assertActive, gaveUp } = call;
  const account = await call.openAccount();
  const mediaId = checkDraftId(data['mediaId']);
  const { index } = data;
  const before = articleAt(await readArticles(account, mediaId), index);
  if (!before) throw new Error('草稿文章位置无效。');
  const { article_type: type, title: formerTitle, thumb_media_id: formerCover } = before;
  // A draft without a type counts as an ordinary article; any type other than `news` is left to
  // WeChat's own editor.
  if (type !== undefined && type !== 'news') throw new Error('请在公众号后台编辑图片消息。');
  const title = checkTitle(data['title']);
  const content = articleHtml(data['body'], 16_000, '排版后正文超出公众号草稿限制。');
  // With no cover given, the article keeps the one it has.
  const cover = trimmedText(data['thumbId'] ?? formerCover, 256, '请为此图文选择封面。');
  // A draft with an empty title is named by its media id in the question.
  if (asks && !(await confirmUpdate(account, formerTitle || mediaId, gaveUp))) {
    return { cancelled: true };
  }
  assertActive();
  // Read again after the dialog, because somebody may have edited the draft in WeChat meanwhile
  // and the update would overwrite that work.
  const now = articleAt(await readArticles(account, mediaId), index);
  if (!now || !sameText(before, now)) {
    throw new Error('草稿已在公众号后台变更，请重新核对后再编辑。');
  }
  assertActive();
  const { author, digest, content_source_url, need_open_comment, only_fans_can_comment } = now;
  // These fields cannot be changed here. They are sent back as just read, so that replacing the
  // article does not lose its author, digest, source address or comment settings.
  const kept = { author, digest, content_source_url, need_open_comment, only_fans_can_comment };
  const { errcode } = await account.call('draft/update', {
    media_id: mediaId,
    index,
    articles: { article_type: 'news', ...kept, title, content, thumb_media_id: cover },
  });
  // A missing code counts as unconfirmed too; only an explicit 0 is success.
  if (errcode !== 0) throw new Error('微信未确认草稿更新，请先在公众号后台核对。');
  return { mediaId };
}

export const updateDraft = (call: PublishingCall) => changeDraft(call, true);

/** The user has allowed the agent's call already. */
export async function updateDraftForAgent(call: PublishingCall): Promise<unknown> {
  const { authorization } = call.data;
  if (authorization !== 'scan' && authorization !== 'manual') {
    throw new Error('请先授权该公众号。');
  }
  return changeDraft(call, false);
}

export async function uploadCover({ data, openAccount }: PublishingCall): Promise<unknown> {
  // The picture is checked before the account is opened, so an unsuitable one causes no request.
  checkCoverImage(data);
  const account = await openAccount();
  const { image } = data;
  const { media_id: mediaId } = await account.call('material/add_material', { image });
  const unknown = '微信未返回有效封面素材 ID，请在公众号素材库核对。';
  return { mediaId: checkMediaId(mediaId, unknown) };
}

export async function previewDraft(call: PublishingCall): Promise<unknown> {
  const { data, assertActive, gaveUp } = call;
  const account = await call.openAccount();
  const mediaId = trimmedText(data['mediaId'], 256, '请先选择公众号草稿。');
  const to = trimmedText(data['to'], 64, '请填用于预览的微信号。');
  const invalid = '草稿编号或预览微信号格式无效。';
  checkMediaId(mediaId, invalid);
  // A letter followed by 5 to 19 letters, digits, underscores or hyphens, which makes 6 to 20
  // characters in all.
  if (!/^[a-z][\w-]{5,19}$/i.test(to)) throw new Error(invalid);
  // The titles come from the draft itself, so the user confirms what will really be sent and not a
  // title supplied by the caller.
  const titles = await readDraftTitles(account, mediaId);
  const consent = {
    title: '发送公众号预览',
    message: `通过${accountText(account)}向微信号 ${to} 发送${titles}的手机预览？`,
    detail: `草稿编号：${mediaId}`,
    agree: '发送预览',
  };
  if (!(await confirmWithin(consent, gaveUp))) return { cancelled: true };
  assertActive();
  const { msg_id: msgId } = await account.call('message/mass/preview', {
    towxname: to,
    msgtype: 'mpnews',
    mpnews: { media_id: mediaId },
  });
  return { msgId: checkWeChatTaskId(msgId) };
}
