/*
 * Checks when `confirmWithin` takes an answer for a yes, and what its box shows. Each test
 * replaces electron's `showMessageBox` with one that answers by itself, then looks at the result
 * or at the options the box received. Response 1 is the agreeing button, 0 the cancelling one.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { dialog } from 'electron';
import { expect, test, vi } from 'vitest';
import { switchAccount } from '../cloud/accountSwitch.ts';
import { confirmWithin } from './confirmWithin.ts';

test('only an answer in time agrees, also where the box does not go away by itself', async () => {
  const answerAfter = (ms: number) =>
    vi.spyOn(dialog, 'showMessageBox').mockImplementation(async () => {
      // The double ignores the abort signal, like a system box that stays open, and still agrees
      // afterwards.
      await sleep(ms);
      return { response: 1, checkboxChecked: false };
    });
  const consent = { title: 'a', message: 'b', detail: 'c', agree: 'd' };
  const ask = (limitMs: number) => confirmWithin(consent, undefined, limitMs);
  answerAfter(0);
  expect(await ask(60_000)).toBe(true);
  answerAfter(50);
  expect(await ask(1)).toBe(false);
  // The box is already open when the account changes, so its yes counts for nothing despite the
  // ample time limit.
  const ofFormerAccount = ask(60_000);
  switchAccount();
  expect(await ofFormerAccount).toBe(false);
});

test('nobody agrees to what a box of the system would not show whole', async () => {
  const show = vi.spyOn(dialog, 'showMessageBox');
  show.mockResolvedValue({ response: 1, checkboxChecked: false });
  const consent = { title: 'a', message: 'b', agree: 'd' };
  // One detail is too long with 1,001 characters, the other has few characters but too many lines.
  for (const detail of ['长'.repeat(1_001), '行\n'.repeat(21)]) {
    show.mockClear();
    expect(await confirmWithin({ ...consent, detail })).toBe(false);
    // Exactly one box appears, the notice that nothing was done; the question itself is never put.
    expect(show.mock.calls).toEqual([[expect.objectContaining({ message: '未执行此操作' })]]);
  }
});

test('a box shows what its text hides, and leaves languages and emoji as they are', async () => {
  const show = vi.spyOn(dialog, 'showMessageBox');
  show.mockResolvedValue({ response: 0, checkboxChecked: false });
  // The joiner U+200D shapes the Hindi word and stays, whereas the direction override U+202E and
  // the tag character U+E0072 are spelled out.
  const detail = '替换后\n❤️ श्रीमान्\u200Dजी \u202E\u{E0072}';
  await confirmWithin({ title: 'a', message: 'b', agree: 'd', detail });
  const shown = '替换后\n❤️ श्रीमान्\u200Dजी ‹U+202E›‹U+E0072›';
  expect(show.mock.calls.flat()).toContainEqual(expect.objectContaining({ detail: shown }));
});
