/** What the ids of a question to the user stand for, as the official account itself tells it. */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import type { WeChatAccount } from './publishing/publishingOperations.ts';

/** "公众号“示例服务号”（wx…）"; an account that is connected by its credentials tells no name. */
export const accountText = ({ appId, name }: WeChatAccount): string =>
  name ? `公众号“${name}”（${appId}）` : `公众号（${appId}）`;

const titlesIn = ({ news_item: articles }: JsonObject): string[] =>
  (Array.isArray(articles) ? articles : [])
    .filter(isObject)
    .map(({ title }) => (typeof title === 'string' && title.trim()) || '无标题');

/** The title of each article, as in "《一》《二》". */
const inBrackets = (titles: readonly string[]) => titles.map((title) => `《${title}》`).join('');

/** Fails when the account has no such draft: nobody can decide about it. */
export async function readDraftTitles(account: WeChatAccount, mediaId: string): Promise<string> {
  const titles = titlesIn(await account.call('draft/get', { media_id: mediaId }));
  if (titles.length === 0) throw new Error('微信没有返回图文草稿。');
  return inBrackets(titles);
}

type Lookup = (account: WeChatAccount, id: unknown) => Promise<string | undefined>;

const findDraft: Lookup = async (account, id) =>
  `草稿 ${await readDraftTitles(account, String(id))}`;

const findArticle: Lookup = async (account, id) => {
  const article = await account.call('freepublish/getarticle', { article_id: id });
  return `已发布 ${inBrackets(titlesIn(article))}`;
};

const findTag: Lookup = async (account, id) => {
  const { tags } = await account.call('app:tags_list', {});
  const tag = (Array.isArray(tags) ? tags : []).filter(isObject).find((one) => one['id'] === id);
  return tag && `标签“${String(tag['name'])}”，${String(tag['count'])} 位粉丝`;
};

const findTemplate: Lookup = async (account, id) => {
  const { template_list: templates } = await account.call('app:template_list', {});
  const template = (Array.isArray(templates) ? templates : [])
    .filter(isObject)
    .find((one) => one['template_id'] === id);
  return template && `模板“${String(template['title'])}”`;
};

const inside = (value: unknown, name: string) => (isObject(value) ? value[name] : undefined);

/** Where an operation names something by its id alone. */
function idsIn(operation: string, parameters: JsonObject): [id: unknown, find: Lookup][] {
  const { media_id, article_id, tagid, template_id, mpnews, filter, tag } = parameters;
  const isOfDraft = operation === 'draft_delete' || operation === 'publish_draft';
  return [
    [isOfDraft ? media_id : undefined, findDraft],
    [inside(mpnews, 'media_id'), findDraft],
    [article_id, findArticle],
    [tagid ?? inside(filter, 'tag_id') ?? inside(tag, 'id'), findTag],
    [operation === 'subscribe_send' ? undefined : template_id, findTemplate],
  ];
}

/** One line for each thing. What cannot be looked up stays an id, which the user sees as well. */
export async function nameWeChatIds(
  account: WeChatAccount,
  operation: string,
  parameters: JsonObject,
): Promise<string[]> {
  const lookups = idsIn(operation, parameters).filter(([id]) => id !== undefined);
  const names = await Promise.all(
    lookups.map(([id, find]) => find(account, id).catch(() => undefined)),
  );
  return names.filter((name) => name !== undefined);
}
