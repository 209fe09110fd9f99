/*
 * Renders the pieces that stand below an answer in a real browser and checks their text: usage,
 * spent credits and copying; the rule for top-up addresses is called directly. Provider names and
 * the account profile are shared state, so the tests set them before rendering.
 */
import { MemoryRouter } from 'react-router';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { accountState } from '../../account/panel/accountState.ts';
import { createNotice, type SystemNotificationPart } from '../../agent/message.ts';
import { noteProviderName } from '../../agent/providers/providerNames.ts';
import { CopyMessageButton } from './CopyMessageButton.tsx';
import { FailureNotice } from './FailureNotice.tsx';
import { topUpUrlOf } from './topUpUrl.ts';
import { UsageFooter } from './UsageFooter.tsx';

const usage = { outputTokens: 250, elapsedMs: 5_000, totalTokens: 1_234, cost: 0.004 };

// 250 tokens in 5,000 ms give 50.0 tok/s, and an estimated cost bears a tilde. The same cost of
// 0.004 reads as 0.40 points for the cloud provider. NaN and Infinity leave the footer empty.
test.each([
  ['other', { ...usage, costSource: 'estimated' as const }, '50.0 tok/s·~$0.0040·1.2k tok'],
  ['custom_orvane_cloud', usage, '预估消耗 ≈0.40 积分'],
  ['other', { totalTokens: NaN, cost: Infinity }, ''],
])('an answer of %s tells what it cost (%#)', async (provider, used, text) => {
  const { container } = await renderScreen(
    <UsageFooter provider={provider} usage={{ ...used, isCompaction: false }} />,
  );
  expect(container.textContent).toBe(text);
});

test.each([
  ['custom_deepseek', 'DeepSeek'],
  ['custom_orvane_cloud', 'Insufficient Credits'],
])('spent credits of %s are told as those of %s', async (provider, title) => {
  noteProviderName('custom_deepseek', 'DeepSeek');
  const notice = createNotice('n', '余额不足。', { provider }).content[0] as SystemNotificationPart;
  await renderScreen(<FailureNotice notification={notice} sessionId={undefined} />);
  await expect.element(page.getByText(title, { exact: true })).toBeVisible();
});

// The notice keeps who paid when the credits ran out, the profile tells the team of now. In the
// second case they differ: the title stays the personal one, but no button is offered.
test.each([
  ['the user', undefined, null, 'Insufficient Credits', ['Add credits']],
  ['a company since', undefined, 't1', 'Insufficient Credits', []],
  ['a company', true, 't1', '企业额度不可用', ['企业管理']],
])('spent points that %s pays for', async (_payer, isOfTeam, teamId, title, ways) => {
  const profile = { username: 'lin', balance: 0, billing: { teamId, name: '', blocked: false } };
  accountState.set({ ...accountState.get(), profile });
  const credits = { provider: 'custom_orvane_cloud', isOfTeam };
  const notice = createNotice('n', '余额不足。', credits).content[0] as SystemNotificationPart;
  const screen = await renderScreen(
    <MemoryRouter>
      <FailureNotice notification={notice} sessionId={undefined} />
    </MemoryRouter>,
  );
  await expect.element(page.getByText(title, { exact: true })).toBeVisible();
  const buttons = screen.getByRole('button').elements();
  // Comparing the whole list also proves that no further button appears.
  expect(buttons.map(({ textContent }) => textContent)).toEqual(ways);
});

test('a clipboard that refuses formatting gets the plain text', async () => {
  // Only the rich write fails, so the text must arrive through `writeText`, as Markdown source.
  vi.spyOn(navigator.clipboard, 'write').mockRejectedValue(new Error('Refused'));
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  await renderScreen(<CopyMessageButton text="**a**" contentRef={{ current: document.body }} />);
  await page.getByRole('button').click();
  // The fallback starts after the rejection, which may be later than the end of the click.
  await expect.poll(() => writeText.mock.calls).toEqual([['**a**']]);
});

// The one web address comes back trimmed and normalized, with a closing slash; other schemes,
// relative paths and empty text give nothing.
test('credits are bought on a web page or nowhere', () => {
  const urls = [' https://a.example ', 'file:///a', 'javascript:1', '/shop', ''];
  const offered = urls.flatMap((url) => topUpUrlOf({ top_up_url: url }) ?? []);
  expect(offered).toEqual(['https://a.example/']);
});
