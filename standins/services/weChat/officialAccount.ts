/** An official account as WeChat keeps it: plain data, so that whoever holds it can store it. */
import { CodedRefusal } from '../codedRefusal.ts';
import { seededArticles } from './articles.ts';

type Fields = Record<string, unknown>;

interface Article extends Fields {
  title: string;
  content: string;
  thumb_media_id: string;
}

export interface Draft {
  media_id: string;
  articles: Article[];
  update_time: number;
}

interface Sent {
  msg_id: string;
  /**
   * Undefined when the client gave none; such messages are never taken for duplicates.
   */
  clientmsgid: unknown;
}

export interface OfficialAccount {
  /** Counts what has been made, for new ids. */
  made: number;
  drafts: Draft[];
  /**
   * Newest first, as `publish` adds at the front. An entry keeps the draft's `media_id` and
   * articles and gains two ids of its own.
   */
  published: (Draft & { article_id: string; publish_id: string })[];
  sent: Sent[];
  /** Ids of the pictures that can be a cover. */
  pictures: string[];
}

/** Longer than a number of JavaScript can hold. */
const FIRST_MESSAGE = 9_007_199_254_740_993n;
const DAY_S = 86_400;
const ADDRESS = 'https://mp.weixin.qq.com/s/';
/** The same, as a publication tells it. */
const PLAIN_ADDRESS = 'http://mp.weixin.qq.com/s/';
const COVER = 'demo-cover';

const html = (text: string) =>
  text
    .split('\n')
    .map((line) => `<p>${line}</p>`)
    .join('');

export function newOfficialAccount(nowMs: number): OfficialAccount {
  const now = Math.floor(nowMs / 1_000);
  // The seeded drafts are one day apart, the first a day old and the second two, so the list
  // starts out newest first, as `draft/add` keeps it.
  const drafts = seededArticles.map(([title, digest, text], index) => ({
    media_id: `demo-draft-${index + 1}`,
    articles: [
      {
        article_type: 'news',
        title,
        digest,
        content: html(text),
        thumb_media_id: COVER,
        author: '示例',
      },
    ],
    update_time: now - (index + 1) * DAY_S,
  }));
  return { made: 0, drafts, published: [], sent: [], pictures: [COVER] };
}

const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
/**
 * Anything but an array counts as an empty list, and entries that are no records are dropped
 * without a refusal.
 */
const records = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);

const followers = Array.from({ length: 250 }, (_, index) => {
  return `o-demo-follower-of-the-example-${String(index + 1).padStart(4, '0')}`;
});

interface Call {
  account: OfficialAccount;
  given: Fields;
  /** Seconds since 1970. */
  now: number;
}

/**
 * One counter serves all kinds: a picture and then a draft on a new account become
 * `demo-picture-new-1` and `demo-draft-new-2`. It is stored with the account, so ids don't repeat
 * after a reload.
 */
const newId = (account: OfficialAccount, kind: string) => `demo-${kind}-new-${++account.made}`;

/**
 * Answers the very object in `account.drafts`, not a copy. `draft/update` edits through it, and
 * publishing and deleting find it again by identity.
 */
function findDraft({ account, given }: Call): Draft {
  const draft = account.drafts.find(({ media_id: id }) => id === given['media_id']);
  if (draft) return draft;
  throw new CodedRefusal(40007, 'invalid media_id');
}

/**
 * The first check that fails decides the code: title, then content, then cover. The cover must be
 * an id in `account.pictures`, so a picture has to be uploaded before a draft can use it.
 */
function checkArticle(account: OfficialAccount, article: Fields): Article {
  const { title, content, thumb_media_id: cover } = article;
  if (typeof title !== 'string' || !title) throw new CodedRefusal(45003, 'title size out of limit');
  if (typeof content !== 'string' || !content) throw new CodedRefusal(44004, 'empty content');
  if (typeof cover !== 'string' || !account.pictures.includes(cover)) {
    throw new CodedRefusal(40007, 'invalid media_id');
  }
  // Other fields of the client are kept as they came. The three checked ones are named again
  // because the spread alone would leave them `unknown` to the type checker.
  return { ...article, title, content, thumb_media_id: cover };
}

function addPicture({ account }: Call) {
  const id = newId(account, 'picture');
  // From here on the id passes as a cover in `checkArticle`. That holds for `uploadimg` too,
  // although its answer shows only the address.
  account.pictures.push(id);
  return { media_id: id, url: `https://mmbiz.qpic.cn/${id}` };
}

/**
 * `total_count` is for the whole list, `item_count` for this page: of 25 items, offset 20 with the
 * default count gives 25 and 5. An offset past the end gives an empty page.
 */
function pageOf(items: Fields[], { given }: Call) {
  const offset = Number(given['offset'] ?? 0);
  const item = items.slice(offset, offset + Number(given['count'] ?? 20));
  return { total_count: items.length, item_count: item.length, item };
}

/** Lists show articles with their text only when it is asked for. */
function newsOf({ articles }: Draft, { given }: Call, url?: string) {
  // The first article gets the bare address, the second the same with `?idx=2`. Drafts pass no
  // address. Only the number 1 in `no_content` leaves the text out; the text "1" doesn't.
  const news = articles.map(({ content, ...article }, index) => ({
    ...article,
    ...(given['no_content'] !== 1 && { content }),
    url: url ? `${url}${index ? `?idx=${index + 1}` : ''}` : '',
  }));
  return { news_item: news };
}

/**
 * Moves a draft to the publications and takes two numbers from the counter: on a new account
 * `publish_id` is 2247483651 and the article is `demo-article-new-2`. The `media_id` is then no
 * longer found among the drafts, so publishing it again is refused with 40007.
 */
function publish(call: Call) {
  const draft = findDraft(call);
  const { account, now } = call;
  const id = String(2_247_483_650 + ++account.made);
  account.drafts = account.drafts.filter((kept) => kept !== draft);
  account.published.unshift({
    ...draft,
    update_time: now,
    publish_id: id,
    article_id: newId(account, 'article'),
  });
  // Clients know this id as a text or as a number.
  const isText = account.published.length % 2 === 0;
  // The entry was added before the count, so the first publication answers a number, the second a
  // text, and so on in turn. `publicationStatus` compares ids as texts and takes both.
  return { publish_id: isText ? id : Number(id), msg_data_id: Number(id) };
}

function publicationStatus({ account, given }: Call) {
  const article = account.published.find(
    ({ publish_id: id }) => id === String(given['publish_id']),
  );
  if (!article) throw new CodedRefusal(53_600, 'Article ID 无效');
  const { publish_id: id, article_id: articleId, articles } = article;
  const item = articles.map((_, index) => ({
    idx: index + 1,
    article_url: PLAIN_ADDRESS + articleId,
  }));
  const detail = { count: item.length, item };
  return { publish_id: id, publish_status: 0, article_id: articleId, article_detail: detail };
}

function send(call: Call) {
  const { account, given } = call;
  const news = given['mpnews'];
  if (given['msgtype'] === 'mpnews') {
    // The draft's id lies inside `mpnews`, so `findDraft` gets that record in place of the whole
    // request. The result is dropped: the call is there to refuse an unknown draft.
    findDraft({ ...call, given: isRecord(news) ? news : {} });
  }
  const { clientmsgid: clientId } = given;
  // Checked before the counter goes up, so a refused repeat uses no id and adds nothing to `sent`.
  const isSent = clientId && account.sent.some(({ clientmsgid }) => clientmsgid === clientId);
  if (isSent) throw new CodedRefusal(45065, 'clientmsgid exist');
  // Added as BigInt, since a plain number would round: with `made` at 1 the id is
  // 9007199254740994. It is stored as a text because JSON can't hold a BigInt.
  const id = String(FIRST_MESSAGE + BigInt(++account.made));
  account.sent.push({ msg_id: id, clientmsgid: clientId });
  return { errmsg: 'send job submission success', msg_id: id, msg_data_id: account.made };
}

function messageStatus({ account, given }: Call) {
  const message = account.sent.find(({ msg_id: id }) => id === String(given['msg_id']));
  if (!message) throw new CodedRefusal(40059, 'invalid msg id');
  return { msg_id: message.msg_id, msg_status: 'SEND_SUCCESS' };
}

const dateOf = (seconds: number) => new Date(seconds * 1_000).toISOString().slice(0, 10);

/** The figures of what was sent on a day, as they stood on the days after it. */
function articleFigures({ given, now }: Call) {
  const date = String(given['begin_date']);
  const sentAt = Date.parse(date) / 1_000;
  // Today's date at UTC+8, read back as midnight UTC like `begin_date`, so that the two differ by
  // whole days.
  const today = Date.parse(dateOf(now + 8 * 3_600)) / 1_000;
  const number = Math.floor(sentAt / DAY_S);
  // One row for each day since sending, at most seven: sent yesterday gives 1, ten days ago gives
  // 7, and today gives 0, which is refused. The test below is `!(days > 0)` and not `days <= 0`
  // because an unreadable date makes `days` NaN, which must be refused too.
  const days = Math.min(7, Math.round((today - sentAt) / DAY_S));
  if (given['end_date'] !== date || !(days > 0)) throw new CodedRefusal(61501, 'date range error');
  // All figures follow from the day's number, so a date gives the same ones each time it is asked
  // for. Day 19723 starts with 320 + 13 = 333 readers and gains 46 a day; row 0 is the day of
  // sending itself.
  const detail = Array.from({ length: days }, (_, day) => ({
    stat_date: dateOf(sentAt + day * DAY_S),
    read_user: 320 + (number % 90) + day * 46,
    share_user: 18 + (number % 7) + day * 3,
    like_user: 9 + (number % 5) + day * 2,
  }));
  const [title] = seededArticles[number % seededArticles.length]!;
  const row = { ref_date: date, msgid: `${1_000_000_000 + number}_1`, title, detail_list: detail };
  // Nothing was sent on every third day.
  return { is_delay: days === 1, list: number % 3 === 0 ? [] : [row] };
}

function followersAfter({ given }: Call) {
  // An id that is missing or unknown gives -1 + 1 = 0 and so starts at the first follower. The
  // last follower's id gives 250 and an empty page, which ends a client's loop.
  const start = followers.indexOf(String(given['next_openid'])) + 1;
  const openid = followers.slice(start);
  const next = { next_openid: openid.at(-1) ?? '' };
  return { total: followers.length, count: openid.length, data: { openid }, ...next };
}

const replyRules = Array.from({ length: 60 }, (_, index) => ({
  rule_name: `示例规则 ${index + 1}`,
  reply_mode: 'random_one',
  keyword_list_info: [{ type: 'text', match_mode: 'contain', content: `关键词 ${index + 1}` }],
  reply_list_info: [
    { type: 'text', content: `这是第 ${index + 1} 条示例回复，工作日九点到十八点有人工客服。` },
  ],
}));

const answers: Record<string, (call: Call) => Fields> = {
  '/cgi-bin/tags/get': () => ({ tags: [{ id: 2, name: '老客户', count: 45 }] }),
  '/cgi-bin/draft/count': ({ account }) => ({ total_count: account.drafts.length }),
  '/cgi-bin/draft/add': ({ account, given, now }) => {
    // One bad article refuses the whole draft, before an id is taken or anything is stored.
    const articles = records(given['articles']).map((article) => checkArticle(account, article));
    if (!articles.length) throw new CodedRefusal(44003, 'empty news data');
    const id = newId(account, 'draft');
    account.drafts.unshift({ media_id: id, articles, update_time: now });
    return { media_id: id };
  },
  '/cgi-bin/draft/get': (call) => newsOf(findDraft(call), call),
  '/cgi-bin/draft/update': (call) => {
    const draft = findDraft(call);
    // Here `articles` is a single record, not a list as in `draft/add`. A missing `index` becomes
    // NaN, finds no article and is refused.
    const { articles, index } = call.given;
    const former = draft.articles[Number(index)];
    if (!former || !isRecord(articles)) throw new CodedRefusal(40_114, 'invalid index value');
    // Replaces the article as a whole, so fields left out of the request are gone. If the check
    // throws, the draft and its time stay as they were.
    draft.articles[Number(index)] = checkArticle(call.account, articles);
    draft.update_time = call.now;
    return {};
  },
  '/cgi-bin/draft/delete': (call) => {
    const draft = findDraft(call);
    call.account.drafts = call.account.drafts.filter((kept) => kept !== draft);
    return {};
  },
  '/cgi-bin/draft/batchget': (call) =>
    pageOf(
      call.account.drafts.map((draft) => ({
        media_id: draft.media_id,
        content: newsOf(draft, call),
        update_time: draft.update_time,
      })),
      call,
    ),
  '/cgi-bin/freepublish/submit': publish,
  '/cgi-bin/freepublish/get': publicationStatus,
  '/cgi-bin/freepublish/batchget': (call) =>
    pageOf(
      call.account.published.map((article) => ({
        article_id: article.article_id,
        content: newsOf(article, call, ADDRESS + article.article_id),
        update_time: article.update_time,
      })),
      call,
    ),
  '/cgi-bin/freepublish/getarticle': (call) => {
    const id = call.given['article_id'];
    const article = call.account.published.find((published) => published.article_id === id);
    if (!article) throw new CodedRefusal(53_600, 'Article ID 无效');
    return newsOf(article, call, ADDRESS + article.article_id);
  },
  '/cgi-bin/message/mass/sendall': send,
  '/cgi-bin/message/mass/send': send,
  '/cgi-bin/message/mass/preview': send,
  '/cgi-bin/message/mass/get': messageStatus,
  '/cgi-bin/material/add_material': addPicture,
  '/cgi-bin/media/upload': (call) => ({ type: 'image', ...addPicture(call), created_at: call.now }),
  '/cgi-bin/media/uploadimg': (call) => ({ url: addPicture(call).url }),
  '/cgi-bin/user/get': followersAfter,
  '/cgi-bin/get_current_autoreply_info': () => ({
    is_autoreply_open: 1,
    keyword_autoreply_info: { list: replyRules },
  }),
  '/datacube/getarticletotaldetail': articleFigures,
};

/** What the interface answers at `path`; what keeps no state here is simply accepted. */
export function answerWeChat(
  account: OfficialAccount,
  path: string,
  given: Fields,
  nowMs: number,
): Fields {
  // A path without a handler gives undefined, which spreads to nothing below and leaves the plain
  // "ok". A handler's own `errmsg`, as in `send`, replaces it.
  const answer = answers[path]?.({ account, given, now: Math.floor(nowMs / 1_000) });
  return { errcode: 0, errmsg: 'ok', ...answer };
}
