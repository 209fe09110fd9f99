import { expect, onTestFinished, test, vi } from 'vitest';
import { restCaret } from './restingCaret.ts';

test('the caret stands still when nobody types, and blinks again with the next key', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  document.body.innerHTML = '<textarea></textarea>';
  const field = document.querySelector('textarea')!;
  const press = () => field.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true }));
  const isStill = () => getComputedStyle(field).getPropertyValue('caret-animation') === 'manual';
  restCaret();
  field.focus();
  vi.advanceTimersByTime(9_000);
  press();
  vi.advanceTimersByTime(9_000);
  expect(isStill()).toBe(false);
  vi.advanceTimersByTime(1_000);
  expect(isStill()).toBe(true);
  press();
  expect(isStill()).toBe(false);
});
