/*
 * Answers search and page reading from a fixed set of invented pages built at load. One entry
 * point looks at which fields the data has and gives the policy, one piece of a page, or the list
 * of results. A caller takes a `url` from the results, then reads on by sending `next_offset` back
 * as `offset` until it is null.
 */
import { type Data, Refusal, textOf } from './contract.ts';

const NOTE = '这是演示服务自带的网页，没有真正联网搜索，内容均为虚构。';
const PIECE_LENGTH = 4_000;

const months = Array.from({ length: 120 }, (_, index) => {
  return `第 ${index + 1} 个月：示例一店售出 ${900 + index * 7} 杯，示例二店售出 ${1_200 - index * 3} 杯。`;
});

/** These lie on a domain that is kept for examples. The last one is too long for one piece. */
const pages = [
  {
    name: 'search',
    title: '网页搜索是怎样工作的',
    text: '智能体先按关键词搜索，再打开其中几页阅读正文，最后在回答里列出来源。连接真实的云服务后，这里会是真实的网页。',
  },
  {
    name: 'market',
    title: '示例市咖啡市场简报',
    text: '示例市共有咖啡店 240 家，比上一年多 12%。每杯均价 22 元，外卖占销量的四成。',
  },
  { name: 'sales', title: '示例门店十年销量', text: months.join('\n') },
].map(({ name, title, text }) => ({
  url: `https://example.com/orvane-demo/${name}`,
  title: `演示网页：${title}`,
  text,
}));

function readPage({ url, offset = 0 }: Data) {
  const page = pages.find((known) => known.url === url);
  if (!page) throw new Refusal(400, '演示服务不联网，只能读取它搜索到的演示网页。');
  if (typeof offset !== 'number' || !Number.isInteger(offset) || offset < 0) {
    throw new Refusal(400, '读取位置无效。');
  }
  const end = offset + PIECE_LENGTH;
  // The sales page is longer than 4,000 but shorter than 8,000: offset 0 answers 4000, and offset
  // 4000 answers the rest with null.
  const next_offset = end < page.text.length ? end : null;
  return { note: NOTE, ...page, text: page.text.slice(offset, end), next_offset };
}

/** Finds the same pages for every query, and never asks the network. */
export function publicSearch(data: Data): unknown {
  if (data['policy'] === true) return { note: NOTE, enabled: true };
  // Presence decides, not value: an empty `query` is refused below instead of being taken for a
  // page to read.
  if (!('query' in data)) return readPage(data);
  const query = textOf(data['query']).trim();
  if (!query) throw new Refusal(400, '请输入搜索词。');
  const results = pages.map(({ url, title, text }) => ({ title, url, snippet: text.slice(0, 80) }));
  return { note: NOTE, query, results };
}
