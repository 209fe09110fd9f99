/*
 * Checks the pause between messages handed over by the core. An EventTarget plays the core, the
 * bridge records the draft receipts, and fake time steps past the pause.
 */
import { bridge } from '../../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import { followCore } from './coreNotifications.ts';

test('a message that arrives twice within a second starts one chat, and its draft is refused', () => {
  vi.useFakeTimers();
  // With no dialog to be found, 'three', which has no draft, opens without waiting.
  vi.stubGlobal('document', { querySelector: () => null });
  const core = new EventTarget();
  const receipts: unknown[] = [];
  bridge.on = (channel, listener) => {
    core.addEventListener(channel, (event) => {
      if (event instanceof CustomEvent) listener({}, ...event.detail);
    });
    return () => undefined;
  };
  bridge.onStartRecipe = () => () => undefined;
  bridge.orvaneDraftReceipt = (...receipt) => receipts.push(receipt);
  const opened: unknown[] = [];
  followCore({
    navigate: (route, options) => opened.push([route, options?.state?.initialMessage?.msg]),
    currentRoute: () => ({ pathname: '/', search: '' }),
    extensions: async () => [],
    showFatalError: () => undefined,
  });
  const handOver = (...detail: unknown[]) =>
    core.dispatchEvent(new CustomEvent('set-initial-message', { detail }));

  // Empty text is dropped without starting the pause, or 'one' would be refused.
  handOver('');
  handOver('one', { draftId: 'd1' });
  handOver('two', { draftId: 'd2' });
  // Just past the pause of 1000 ms, counted from 'one', since the refused 'two' does not restart
  // it.
  vi.advanceTimersByTime(1001);
  handOver('three');
  vi.useRealTimers();

  expect(opened).toEqual([
    ['/pair', 'one'],
    ['/pair', 'three'],
  ]);
  expect(receipts).toEqual([['d2', false]]);
});
