/*
 * Records usage events against a bridge method that only collects its calls, and checks what
 * consent and the pause between errors let through.
 */
import { bridge } from '../../tests/window.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { recordUsageEvent, setUsageCountsOptIn } from './usageEvents.ts';

const counted: unknown[] = [];

beforeEach(() => {
  counted.length = 0;
  bridge.orvaneProfile = async (...call) => {
    counted.push(call);
    return {};
  };
});

async function record(event: string, forUser?: string): Promise<void> {
  recordUsageEvent(event, forUser);
  // `recordUsageEvent` does not wait for its sending, so one timer turn lets the pending promises
  // finish before the calls are compared.
  await new Promise((resolve) => setTimeout(resolve));
}

test('nothing is counted without consent, nor after it was taken back', async () => {
  await record('file', 'ana');
  setUsageCountsOptIn(true);
  await record('image', 'ana');
  setUsageCountsOptIn(false);
  await record('model', 'ana');
  expect(counted).toEqual([['ana', 'usage-count', { event: 'image' }]]);
});

test('errors are counted once a minute, everything else each time', async () => {
  setUsageCountsOptIn(true);
  const now = vi.spyOn(Date, 'now');
  for (const [seconds, event] of [
    [100, 'error'],
    [110, 'error'],
    [111, 'file'],
    [112, 'file'],
    [171, 'error'],
  ] as const) {
    // The pause runs 60 s from the last counted error: 110 s is 10 s after 100 s and is dropped,
    // 171 s is 71 s after it and counts.
    now.mockReturnValue(seconds * 1000);
    await record(event, 'ana');
  }
  const events = counted.map((call) => JSON.stringify(call).match(/error|file/)?.[0]);
  expect(events).toEqual(['error', 'file', 'file', 'error']);
});
