/*
 * Checks against a filled localStorage that `storeText` drops the input history to make room, and
 * that it counts the refusal and throws when even that is not enough.
 */
import { afterEach, expect, test } from 'vitest';
import { InputHistory } from '../composer/input/inputHistory.ts';
import { refusedTexts, storeText } from './localTexts.ts';

afterEach(() => localStorage.clear());

/** Leaves no room for more than some letters. */
function fillStorage(): void {
  for (let size = 2 ** 22; size >= 16; size /= 2) {
    try {
      localStorage.setItem(`filled ${size}`, 'x'.repeat(size));
    } catch {
      // A smaller piece may fit.
    }
  }
}

test('in a full storage the earlier inputs give way; only then is the user told', () => {
  InputHistory.addMessage('a'.repeat(1_000));
  fillStorage();
  storeText('group', 'b'.repeat(500));
  const state = () => [
    localStorage.getItem('group')?.length,
    InputHistory.getRecentMessages().length,
  ];
  // Dropping the 1,000 letters of history frees enough for the 500, so no text counts as refused.
  expect([...state(), refusedTexts.get()]).toEqual([500, 0, 0]);

  expect(() => storeText('group', 'b'.repeat(5_000))).toThrow('exceeded the quota');
  // The refused write leaves the 500 letters stored before it.
  expect([...state(), refusedTexts.get()]).toEqual([500, 0, 1]);
});
