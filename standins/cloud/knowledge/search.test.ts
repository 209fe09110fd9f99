import { expect, test } from 'vitest';
import { openCloud } from '../testing/areaClient.ts';

test('a question to the knowledge centre finds the article that answers it', async () => {
  const { origin, headersOf } = await openCloud('knowledge');
  const search = async (query: string) => {
    const reply = await fetch(`${origin}/orvane/knowledge/search`, {
      method: 'POST',
      headers: headersOf('demo'),
      body: JSON.stringify({ query, limit: 2 }),
    });
    return JSON.parse(await reply.text()).data.hits;
  };
  const questions = ['csv 打开是乱码怎么办', '七天无理由退货，运费谁出？', '口播一分钟写多少字'];
  const hits = await Promise.all(questions.map(search));
  // Only the best hit is compared; a second one may be anything.
  expect(hits.map(([best]) => [best.library, best.title])).toEqual([
    ['表格与数据', 'CSV 打开后中文乱码，订单号变成科学计数'],
    ['网店经营', '七天无理由退货的规则和例外'],
    ['短视频', '短视频的开头三秒和口播字数'],
  ]);
  // A greeting consists of question words alone, so it is searched as a whole, and no piece may
  // score for it.
  expect(await search('你好')).toEqual([]);
});
