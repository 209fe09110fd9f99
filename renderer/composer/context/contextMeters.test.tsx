/*
 * Renders the ring, the report dialog and the cost display in a browser page and checks what a
 * user reads and can press. Answers come from two places that each test can steer: the spied agent
 * functions and the fields put on the shared `bridge`. The setup before each test resets both, so
 * a test only states where it differs. Amounts in the expected texts follow from the small numbers
 * in the fixtures.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { sendAppEvent } from '../../agent/appEvents.ts';
import * as agent from '../../agent/providers/providers.ts';
import type { ContextReport } from '../../agent/records/sessions.ts';
import * as reports from './contextReport.ts';
import { ContextReportDialog } from './ContextReportDialog.tsx';
import { ContextUsageRing } from './ContextUsageRing.tsx';
import { CostTracker } from './CostTracker.tsx';

// With `spy` the modules keep their real exports, but each function is wrapped so that a test can
// give it an answer.
vi.mock(import('../../agent/providers/providers.ts'), { spy: true });
vi.mock(import('./contextReport.ts'), { spy: true });
const getContextReport = vi.mocked(reports.getContextReport);
const getModelInfo = vi.mocked(agent.acpGetCanonicalModelInfo);

/**
 * `getSetting` reads this variable at each call, so a test can switch the setting while a
 * component is on the screen.
 */
let isPricingShown = true;

beforeEach(() => {
  vi.resetAllMocks();
  isPricingShown = true;
  // A `context` of 0 counts as not set, so the limit falls through to `defaultContext`, 500, and
  // not to 900.
  const model = { id: 'x', context: 0, maxContext: 900, defaultContext: 500 };
  Object.assign(bridge, {
    getSetting: async () => isPricingShown,
    orvaneGetModelPrices: async () => [],
    orvaneModelSettings: async () => ({ result: { models: [model] } }),
  });
});

// 41,280 of 128,000 is 32.25%, shown as 32.3%. A tiny share reads <0.1% while nothing used reads
// 0%, and more than the limit is not capped. Without a limit there is no percentage. In the last
// row the 500 of the cloud model wins over the given limit of 9.
test.each([
  [{ totalTokens: 41_280, tokenLimit: 128_000 }, '（当前会话） 41,280 / 128,000 tokens · 32.3%'],
  [{ totalTokens: 50, tokenLimit: 1_000_000 }, '（当前会话） 50 / 1,000,000 tokens · <0.1%'],
  [{ totalTokens: 3_000, tokenLimit: 2_000 }, '（当前会话） 3,000 / 2,000 tokens · 150%'],
  [{ totalTokens: 9, source: 'estimate' as const }, '（可见文字估算） 9 / 窗口未知 tokens'],
  [{ totalTokens: 0, tokenLimit: 9, cloudModel: 'x' }, '（当前会话） 0 / 500 tokens · 0%'],
])('the ring tells %o', async (props, text) => {
  await renderScreen(<ContextUsageRing {...props} />);
  await expect.element(page.getByRole('img', { name: `上下文用量${text}` })).toBeVisible();
});

/**
 * The segments add up to `totalTokens`, 4,000 of 10,000, which leaves 6k or 60% free.
 */
const report: ContextReport = {
  model: { provider: 'p', modelName: 'm', contextLimit: 10_000 },
  totalTokens: 4_000,
  segments: [
    { category: 'system_prompt', label: 'Role', tokenCount: 1_000, contentPreview: 'You are' },
    {
      category: 'messages',
      label: 'Answers',
      tokenCount: 3_000,
      parts: [{ label: 'Hello', tokenCount: 3_000, contentPreview: 'Hello there' }],
    },
  ],
  providerManagesContext: false,
  autoCompactionPending: false,
};

test('the report opens down to single texts; a failure can be tried again', async () => {
  const onCompact = vi.fn();
  const onOpenChange = vi.fn();
  // Only the first request fails; Retry and whatever follows get the report.
  getContextReport.mockRejectedValueOnce(new Error('No')).mockResolvedValue(report);
  await renderScreen(
    <ContextReportDialog
      open
      onOpenChange={onOpenChange}
      sessionId="s"
      totalTokens={5}
      onCompact={onCompact}
      compactDisabled={false}
    />,
  );
  await expect.element(page.getByRole('alert')).toHaveTextContent('Could not load');
  await page.getByRole('button', { name: 'Retry' }).click();
  await expect.element(page.getByText('m · 10k token context window')).toBeVisible();
  await expect.element(page.getByRole('button', { name: 'Free 6k 60%' })).toBeDisabled();
  // Shares are counted against the whole window: 3,000 of 10,000 is 30%.
  await page.getByRole('button', { name: 'Conversation 3k 30%' }).click();
  await page.getByRole('button', { name: 'Answers 3k' }).click();
  await page.getByRole('button', { name: 'Hello 3k' }).click();
  await expect.element(page.getByText('Hello there')).toBeVisible();
  await page.getByRole('button', { name: 'Compact now' }).click();
  // Compacting runs once and also asks the owner to close the dialog.
  expect([onCompact.mock.calls.length, onOpenChange.mock.calls]).toEqual([1, [[false]]]);
});

const info = { provider: 'p', model: 'm', contextLimit: 1, reasoning: false, currency: '€' };
const tokens = { inputTokens: 2_000_000, outputTokens: 1_000 };

// The amount is the accumulated cost, not one worked out from the tokens: without it the second
// row shows zero in spite of two million tokens. A model without info falls back to dollars, and
// Ollama shows token counts instead of money.
test.each([
  [{ ...info, inputTokenCost: 2 }, { provider: 'p', accumulatedCost: 1.234 }, '€1.23'],
  [{ ...info, inputTokenCost: 2 }, { provider: 'p' }, '€0.00'],
  [null, { provider: 'p' }, '$0.00'],
  [null, { provider: 'Ollama' }, '2,000,000↑ 1,000↓'],
])('the cost with %o and %o', async (answer, props, text) => {
  getModelInfo.mockResolvedValue(answer);
  await renderScreen(<CostTracker model="m" {...tokens} {...props} />);
  await expect.element(page.getByText(text)).toBeVisible();
});

test('the details of the cost; switched off in the settings it goes at once', async () => {
  // Prices are per million tokens: 2,000,000 at 2 gives €4, and 1,000 at 10 gives €0.01.
  getModelInfo.mockResolvedValue({ ...info, inputTokenCost: 2, outputTokenCost: 10 });
  await renderScreen(<CostTracker model="m" provider="p" accumulatedCost={4.5} {...tokens} />);
  await page.getByRole('button', { name: '€4.50' }).hover();
  await expect
    .element(page.getByText('Total session cost: €4.5000'))
    .toHaveTextContent('Input: 2,000,000 tokens (€4.000000) | Output: 1,000 tokens (€0.010000)');
  // The value must change before the event, or a component that asks again on hearing it would
  // still get true.
  isPricingShown = false;
  sendAppEvent('showPricingChanged');
  await expect.element(page.getByRole('button', { name: '€4.50' })).not.toBeInTheDocument();
});
