import { bridge } from '../../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import type { AppUse } from './appUse.ts';
import { appWishes } from './appWishes.ts';

test('an app that nobody has clicked notifies, and each of its notifications is seen', async () => {
  vi.useFakeTimers();
  const seen: string[] = [];
  bridge.showNotification = ({ title }) => void seen.push(title);
  const use = { isRecent: async () => false } as AppUse;
  const notify = (title: string) => appWishes.get('orvane/notify')?.({ title, body: '' }, use);
  for (let count = 1; count <= 20; count += 1) void notify(`Tea ${count}`);
  await vi.advanceTimersByTimeAsync(1);
  expect(seen).toEqual(['Tea 1']);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(seen).toHaveLength(10);
  void notify('Later');
  await vi.advanceTimersByTimeAsync(1);
  expect(seen.at(-1)).toBe('Later');
  vi.useRealTimers();
});

test('one click in an app saves no more files than a browser would', async () => {
  const click = vi.fn();
  vi.stubGlobal('document', { createElement: () => ({ click }) });
  const use = { isRecent: async () => true } as AppUse;
  const file = new Blob(['a,b']);
  for (let count = 0; count < 50; count += 1) {
    await appWishes.get('orvane/save')?.({ file, name: 'list.csv' }, use);
  }
  expect(click).toHaveBeenCalledTimes(10);
});
