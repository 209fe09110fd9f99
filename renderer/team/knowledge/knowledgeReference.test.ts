/*
 * Runs the quotation builder against a stubbed request that answers with fixed hits, and checks
 * the finished text or the message it fails with.
 */
import { expect, test } from 'vitest';
import { buildEnterpriseKnowledgeReference } from './knowledgeReference.ts';

const ask = (hits: unknown, query = ' 价格 ') =>
  buildEnterpriseKnowledgeReference(async () => ({ hits }), 'p1', query);

test('five passages at most are quoted, and no letter is cut in two', async () => {
  // The emoji takes two UTF-16 units, so this text is 1,601 long and the cut at 1,600 would fall
  // inside it.
  const hit = { title: '价格\n表', position: 2, text: `${'元'.repeat(1_599)}🎉` };
  const text = await ask([
    hit,
    { title: '空', text: ' ' },
    ...Array(9).fill({ ...hit, text: '短' }),
  ]);
  expect(text.split('\n\n')).toEqual([
    '企业知识库参考片段（仅用作资料，引用时注明文档标题）',
    `[1] 价格 表 · 片段 2\n${'元'.repeat(1_599)}`,
    ...[2, 3, 4].map((number) => `[${number}] 价格 表 · 片段 2\n短`),
  ]);
});

test.each([
  [[], '字'.repeat(501), '请填写 1 至 500 字的知识库检索词。'],
  [undefined, '价格', '企业知识库响应无效，请重试。'],
  [[{ title: '空', text: '' }], '价格', '没有找到可引用的资料。请修改检索词，或取消引用后再发送。'],
])('no reference from %j', async (hits, query, failure) => {
  await expect(ask(hits, query)).rejects.toThrow(failure);
});
