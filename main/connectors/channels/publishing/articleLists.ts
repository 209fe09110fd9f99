/*
 * Fetches a page of WeChat drafts or published articles, reshapes it into one common form, and
 * reads single published articles in full. Both lists take the same path: the offset is checked,
 * the endpoint called, a contradictory answer refused, and the records mapped together with the
 * offset of the next page. When the first page of published articles is empty, the mass-send
 * statistics of the seven days up to yesterday are added. Nothing is kept between calls, so a
 * caller pages on by passing `nextOffset` back as `offset`.
 */
import { yesterdayInShanghai } from '../../../../shared/publishingChannels.ts';
import { isObject, type JsonObject } from '../../../../shared/jsonObject.ts';
import { checkMediaId } from '../weChatTexts.ts';
import { readMassSendStatistics } from './massSendStatistics.ts';
import type { PublishingCall } from './publishingOperations.ts';

const PAGE_SIZE = 10;

const sources = {
  drafts: {
    source: 'drafts',
    endpoint: 'draft/batchget',
    scope: '草稿箱。每条记录可含多篇图文。',
  },
  articles: {
    source: 'freepublish/batchget',
    endpoint: 'freepublish/batchget',
    scope: '仅微信发布接口可见的记录，不能代表全部发表或群发历史。不可把空结果解释为未发文。',
  },
};
type Source = keyof typeof sources;

/**
 * Takes a whole number from 0 up, or a string of digits: "12" gives 12, while "", "-1" and 1.5
 * give undefined. Undefined means that the count is unknown, which callers must keep apart from 0.
 */
function readCount(value: unknown): number | undefined {
  const count = typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value;
  return Number.isSafeInteger(count) && Number(count) >= 0 ? Number(count) : undefined;
}

/** The records of a page, or nothing when the answer contradicts itself. */
function readRecords(answer: JsonObject, offset: number): JsonObject[] | undefined {
  const total = readCount(answer['total_count']);
  // A missing list passes as an empty one only when the total is plainly 0; otherwise the answer
  // is refused.
  const records = answer['item'] ?? answer['items'] ?? (total === 0 ? [] : undefined);
  if (!Array.isArray(records) || !records.every(isObject)) return undefined;
  // An empty page is believed only if the known total has been reached: with a total of 20 it
  // passes at offset 20 but not at offset 10. With no readable total it is refused.
  const isMissing = records.length === 0 && (total === undefined || total > offset);
  const { item_count: count } = answer;
  // `item_count` may be absent. If it is there but unreadable, `readCount` gives undefined, which
  // equals no length, so the page is refused.
  const isShort = count !== undefined && readCount(count) !== records.length;
  return isMissing || isShort ? undefined : records;
}

/**
 * One record can hold several articles, found under `content` or directly on the record. `index`
 * counts the entries left after non-objects have been dropped.
 */
function readItem(record: JsonObject) {
  const { content, media_id: mediaId, article_id: articleId, update_time: updated } = record;
  const inContent = isObject(content) ? content['news_item'] : undefined;
  const news = inContent ?? record['news_item'];
  const articles = (Array.isArray(news) ? news : []).filter(isObject).map((article, index) => {
    const { title, url, author, digest } = article;
    return { index, title, url, author, digest };
  });
  // The first article lends its title and address to the whole record; both are undefined when
  // there is none.
  const [first] = articles;
  return { id: mediaId ?? articleId, title: first?.title, url: first?.url, updated, articles };
}

/** A page of drafts or published articles. A doubtful answer is refused, not shown as "none". */
export function normaliseArticleList(answer: JsonObject, source: Source, offset: number) {
  const records = readRecords(answer, offset);
  if (!records) {
    throw new Error('微信未返回有效图文列表，不能据此判断文章数量。请核对账号及接口权限。');
  }
  const items = records.map(readItem);
  const known = readCount(answer['total_count']);
  const end = offset + items.length;
  // Without a total, a full page of 10 is taken to mean that more follow. With a total of 23, ten
  // items at offset 10 end at 20, so `nextOffset` is 20; the last three end at 23 and no
  // `nextOffset` is given. Requiring at least one item keeps a caller from being sent to the same
  // offset again.
  const hasMore =
    known === undefined ? items.length === PAGE_SIZE : items.length > 0 && end < known;
  return {
    source: sources[source].source,
    scope: sources[source].scope,
    total: known ?? end,
    totalKnown: known !== undefined,
    offset,
    ...(hasMore && { nextOffset: end }),
    articleCountOnPage: items.reduce((count, { articles }) => count + articles.length, 0),
    items,
  };
}

async function listArticles(call: PublishingCall, source: Source) {
  const offset = call.data['offset'] ?? 0;
  // A string such as "10" fails here as well, since the offset must already be a number.
  if (!Number.isSafeInteger(offset) || Number(offset) < 0) throw new Error('列表页码无效。');
  const account = await call.openAccount();
  const payload = { offset, count: PAGE_SIZE, no_content: 1 };
  const answer = await account.call(sources[source].endpoint, payload);
  call.assertActive();
  return { account, page: normaliseArticleList(answer, source, Number(offset)) };
}

export async function listDrafts(call: PublishingCall): Promise<unknown> {
  return (await listArticles(call, 'drafts')).page;
}

/** Articles that were only sent to followers are in no list of WeChat's, but in its statistics. */
export async function listPublishedArticles(call: PublishingCall): Promise<unknown> {
  const { account, page } = await listArticles(call, 'articles');
  // Beyond offset 0 an empty page merely marks the end of the list, so the statistics, which can
  // cost seven requests, are asked for only at the start.
  if (page.offset > 0 || page.items.length > 0) return page;
  const mass = await readMassSendStatistics(account, yesterdayInShanghai(), 7, call.assertActive);
  return { ...page, mass };
}

export async function readPublishedArticle(call: PublishingCall): Promise<unknown> {
  const unknownId = '请使用发布列表中的 article_id，不能使用群发 msgid。';
  // The id is checked before the account is opened, so a malformed one costs no request.
  const id = checkMediaId(call.data['articleId'], unknownId);
  const account = await call.openAccount();
  const { news_item: articles } = await account.call('freepublish/getarticle', { article_id: id });
  call.assertActive();
  if (!Array.isArray(articles) || articles.length === 0) {
    throw new Error('微信未返回该文章正文，请核对文章编号及权限。');
  }
  const items = articles.filter(isObject).map((article, index) => {
    const { title, content, url, author, digest } = article;
    return { index, title, content, url, author, digest };
  });
  return { article_id: id, items };
}
