/*
 * Checks in a real browser what an open dialog does to the screen behind it. The first test sends
 * a command and a mouse button while the dialog is open and again after it has closed; the second
 * watches which elements count as seen.
 */
import { useRef } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { notify, renderScreen } from '../../../tests/screen.tsx';
import { SearchView } from '../find/SearchView.tsx';
import { BackButton } from './BackButton.tsx';
import { Dialog, DialogContent, DialogTitle } from './Dialog.tsx';
import { useWhileSeen } from './useWhileSeen.ts';

test('keys and the mouse leave the screen behind a dialog as it is', async () => {
  const goBack = vi.fn();
  await renderScreen(
    <SearchView>
      <BackButton onClick={goBack} />
      <Dialog defaultOpen>
        <DialogContent>
          <DialogTitle>Half-written</DialogTitle>
        </DialogContent>
      </Dialog>
    </SearchView>,
  );
  // Button 3 is the mouse's back button.
  const pressSideButton = () => document.dispatchEvent(new MouseEvent('mouseup', { button: 3 }));
  const field = page.getByRole('textbox');
  await expect.element(page.getByRole('dialog')).toBeVisible();
  notify('find-command');
  pressSideButton();
  // The field must not have appeared, nor goBack have been called.
  expect([field.elements(), goBack.mock.calls]).toEqual([[], []]);

  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  notify('find-command');
  await expect.element(field).toBeVisible();
  // Presses anew at each try and stops at the first call that gets through.
  await expect.poll(() => (pressSideButton(), goBack.mock.calls.length)).toBe(1);
});

/**
 * Reports through onHidden when its text can no longer be seen.
 */
function Mark({ onHidden }: { onHidden: () => void }) {
  const mark = useRef<HTMLSpanElement>(null);
  useWhileSeen(mark, onHidden);
  return <span ref={mark}>on</span>;
}

test('what a dialog covers cannot be seen, what lies in it can', async () => {
  const hideBehind = vi.fn();
  const hideInside = vi.fn();
  const behind = <Mark onHidden={hideBehind} />;
  const { rerender } = await renderScreen(behind);
  // Gives the page a frame in which a wrong report could come.
  await new Promise(requestAnimationFrame);
  expect(hideBehind).not.toHaveBeenCalled();
  // The same element stays on the page, so only the dialog can hide it.
  await rerender(
    <>
      {behind}
      <Dialog defaultOpen>
        <DialogContent>
          <DialogTitle>Sign in</DialogTitle>
          <Mark onHidden={hideInside} />
        </DialogContent>
      </Dialog>
    </>,
  );
  await expect.poll(() => hideBehind.mock.calls.length).toBeGreaterThan(0);
  expect(hideInside).not.toHaveBeenCalled();
});
