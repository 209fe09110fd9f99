/*
 * Checks the authorisation address and how the service's answers to a poll are read. A local web
 * site stands in for the service; the origin map is stubbed before the tested module is imported,
 * so that it is in place when the module loads.
 */
import { afterAll, expect, test, vi } from 'vitest';
import { startWebSite } from '../../../tests/webSite.ts';

const site = await startWebSite();
afterAll(() => site.stop());
vi.stubEnv('ORVANE_ORIGIN_MAP', site.originMap);
const { isTencentAuthPageUrl, newTencentAuthCode, pollTencentDocsToken, tencentAuthPageUrl } =
  await import('./authorization.ts');

const code = newTencentAuthCode();
const json = (value: object) => ({ body: JSON.stringify(value) });

test('only the exact page of a code counts as the page for authorising', () => {
  // An added parameter, another host and a text that is no address must all fail, though the first
  // two carry a valid code.
  const page = tencentAuthPageUrl(code);
  const others = [`${page}&next=x`, page.replace('docs.qq.com', 'foreign.example'), 'page'];
  expect([page, ...others].map(isTencentAuthPageUrl)).toEqual([true, false, false, false]);
  expect(() => tencentAuthPageUrl(`${code}&x=1`)).toThrow('授权链接无效');
});

// Codes count as numbers or as text, expiry outweighs a token in the same answer, and a token
// without a code is enough. A failing status or a redirect is never read as pending.
test.each([
  [json({ ret: 11510 }), { state: 'pending' }],
  [json({ ret: '14152' }), { state: 'expired' }],
  [json({ ret: 0, data: { expired: true, token: 'abcde' } }), { state: 'expired' }],
  [json({ data: { token: 'abcde' } }), { state: 'approved', token: 'abcde' }],
  [json({ ret: 0, data: { token: 'abc de' } }), expect.stringContaining('尚未返回可用授权')],
  [json({ ret: 400007 }), expect.stringContaining('会员权限')],
  [{ ...json({ ret: 11510 }), status: 500 }, expect.stringContaining('暂时无法验证')],
  [{ to: '/elsewhere' }, expect.stringContaining('暂时无法验证')],
])('the answer %j is read', async (answer, outcome) => {
  site.answers.set('/oauth/v2/mcp/token/get', answer);
  const polled = pollTencentDocsToken(code, new AbortController().signal);
  expect(await polled.catch((error: Error) => error.message)).toEqual(outcome);
});

// The caller's own reason must come through unchanged, not as the message for a failed request.
test("the caller's own stop is no failure of the service", async () => {
  await expect(pollTencentDocsToken(code, AbortSignal.abort('stopped'))).rejects.toBe('stopped');
});
