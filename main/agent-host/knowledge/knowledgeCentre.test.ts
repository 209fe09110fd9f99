/*
 * Tests the knowledge search against the simulated cloud of coreWithCloud.ts, signed in afresh
 * before each test. They cover the shape of real hits, the tidying of odd answers, and the
 * messages for failed requests, bad keywords and a missing sign-in.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { answerNext, cloud, folder, signInAs } from '../../bridge/testing/coreWithCloud.ts';

const { searchKnowledge } = await import('./knowledgeCentre.ts');
const { withAccountSession } = await import('../../cloud/accountSession.ts');

const PATH = '/orvane/knowledge/search';
const NOT_AVAILABLE = '知识中心暂时无法检索，请稍后重试。';

beforeEach(() => signInAs('demo'));

test('the public articles are searched for the signed-in account', async () => {
  const hits = await searchKnowledge('  短视频 脚本 ');
  expect(hits.length).toBeGreaterThan(0);
  expect(hits[0]).toEqual({
    title: expect.stringMatching(/./),
    source: expect.any(String),
    library: expect.any(String),
    text: expect.stringMatching(/./),
    score: expect.any(Number),
    position: expect.any(Number),
  });
});

test('hits are checked, shortened and free of the access token', async () => {
  const token = (await withAccountSession(async (own) => own)) ?? '';
  // The title has 301 UTF-16 units, as the emoji takes two. A cut at 300 would split it, so 299
  // characters are expected. The position and score given as strings must become null, not
  // numbers.
  const hit = { text: `a${token}b`, title: `${'字'.repeat(299)}🎉`, position: '', score: '1' };
  // Of the six hits sent, the second has no text and the sixth lies beyond the first five, which
  // leaves four.
  const hits = [hit, { title: '无正文' }, { text: 'c', position: 3 }, { text: 'd' }, { text: 'e' }];
  answerNext(PATH, { success: true, data: { hits: [...hits, { text: 'sixth' }] } });
  const found = await searchKnowledge('a');
  expect(found.map(({ text }) => text)).toEqual(['a[已隐藏]b', 'c', 'd', 'e']);
  expect(found[0]).toMatchObject({ title: '字'.repeat(299), position: null, score: null });
  expect(found[1]).toMatchObject({ title: '', position: 3 });
});

// Status 200 is not enough: without success or a hits list the answer counts as a failure.
test.each<[unknown, number, string]>([
  [{ success: true, data: {} }, 200, NOT_AVAILABLE],
  [{ data: { hits: [] } }, 200, NOT_AVAILABLE],
  ['<html>', 502, NOT_AVAILABLE],
  [{ message: 'token expired' }, 401, '请重新登录 Orvane。'],
])('the answer %j with status %i tells the user what to do', async (body, status, text) => {
  answerNext(PATH, body, status);
  await expect(searchKnowledge('a')).rejects.toThrow(text);
});

test('without keywords or a sign-in nothing is sent', async () => {
  // A request sent by mistake would run into this 500 answer.
  cloud.disturbNext(PATH, { answer: { status: 500, text: '' } });
  // One character over the limit of 500, only blanks, and no string at all.
  for (const query of ['a'.repeat(501), ' ', null]) {
    await expect(searchKnowledge(query)).rejects.toThrow('请输入 1–500 个字符的检索关键词。');
  }
  // Deleting the stored session signs the account out; the sign-in before each test restores it.
  rmSync(join(folder, 'orvane-session.bin'));
  await expect(searchKnowledge('a')).rejects.toThrow('请先登录 Orvane。');
});
