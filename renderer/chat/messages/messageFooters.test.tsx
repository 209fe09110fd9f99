import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { createNotice, type SystemNotificationPart } from '../../agent/message.ts';
import { noteProviderName } from '../../agent/providers/providerNames.ts';
import { CopyMessageButton } from './CopyMessageButton.tsx';
import { FailureNotice } from './FailureNotice.tsx';
import { topUpUrlOf } from './topUpUrl.ts';
import { UsageFooter } from './UsageFooter.tsx';

const usage = { outputTokens: 250, elapsedMs: 5_000, totalTokens: 1_234, cost: 0.004 };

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

test('a clipboard that refuses formatting gets the plain text', async () => {
  vi.spyOn(navigator.clipboard, 'write').mockRejectedValue(new Error('Refused'));
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  await renderScreen(<CopyMessageButton text="**a**" contentRef={{ current: document.body }} />);
  await page.getByRole('button').click();
  await expect.poll(() => writeText.mock.calls).toEqual([['**a**']]);
});

test('credits are bought on a web page or nowhere', () => {
  const urls = [' https://a.example ', 'file:///a', 'javascript:1', '/shop', ''];
  const offered = urls.flatMap((url) => topUpUrlOf({ top_up_url: url }) ?? []);
  expect(offered).toEqual(['https://a.example/']);
});
