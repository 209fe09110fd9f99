/*
 * Runs the message boxes in a real browser page: questions are asked through the dialog functions
 * or a faked bridge, `MessageBoxHost` draws them, and the tests check answers, focus and order.
 * The queue lives in a module and is shared by the tests, so it has to be emptied between them.
 */
import { afterEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import type { MessageBoxHandler } from '../../../shared/messageBox.ts';
import { messageBoxes, showConfirmDialog, showInputDialog } from './messageBox.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../ui/DropdownMenu.tsx';
import { MessageBoxHost } from './MessageBoxHost.tsx';

// Drops boxes without calling `finish`, so the promise of a question left open stays pending.
// Without this, such a box would be the first one shown in the next test.
afterEach(() => messageBoxes.set([]));

const title = (name: string) => page.getByRole('heading', { name });

test('questions come one after the other, and the focus returns after the last', async () => {
  await renderScreen(
    <>
      <button>Opener</button>
      <MessageBoxHost />
    </>,
  );
  await page.getByText('Opener').click();
  // Both are asked before either is answered, so the second has to wait in the queue.
  const answers = [showConfirmDialog({ title: 'First' }), showConfirmDialog({ title: 'Second' })];

  await expect.element(title('First')).toBeVisible();
  expect(title('Second').query()).toBeNull();
  await expect.element(page.getByText('取消')).toHaveFocus();
  await page.getByText('确定').click();

  await expect.element(title('Second')).toBeVisible();
  // Escape answers with `cancelIndex` 0, and `showConfirmDialog` is true only for response 1;
  // hence the false below.
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText('Opener')).toHaveFocus();
  expect(await Promise.all(answers)).toEqual([true, false]);
});

test('after a question from a menu the focus is on the button of the menu', async () => {
  await renderScreen(
    <>
      <DropdownMenu>
        <DropdownMenuTrigger>More</DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuItem onClick={() => void showConfirmDialog({ title: 'Delete?' })}>
            Delete
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <MessageBoxHost />
    </>,
  );
  // The keyboard is used throughout, so the menu item has the focus when the question is asked.
  // That item is gone once the box closes, and `findOpener` must have noted the menu's button
  // through `aria-labelledby`.
  page.getByText('More').element().focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('menuitem')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('取消')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('More')).toHaveFocus();
});

test('a click outside leaves the question open', async () => {
  await renderScreen(<MessageBoxHost />);
  void showConfirmDialog({ title: 'Delete?' });
  await expect.element(title('Delete?')).toBeVisible();
  // `force` skips the check that the body itself would receive the click, since the overlay lies
  // over it.
  await userEvent.click(document.body, { position: { x: 5, y: 5 }, force: true });
  await expect.element(title('Delete?')).toBeVisible();
});

test('a text is asked for: blanks do not count, and composing keys belong to the input method', async () => {
  await renderScreen(<MessageBoxHost />);
  const answer = showInputDialog({ title: 'Rename', inputLabel: 'Name', initialValue: 'old' });
  const input = page.getByLabelText('Name', { exact: true });
  await expect.element(input).toHaveFocus();

  // The field selects its text on focus, so the blanks replace "old" and nothing is left after
  // trimming.
  await userEvent.keyboard('   ');
  await expect.element(page.getByText('保存')).toBeDisabled();
  await userEvent.keyboard('{Enter}');

  await userEvent.fill(input, ' 周报 ');
  for (const key of ['Enter', 'Escape']) {
    // `isComposing` marks the keys as the input method's own; without the check in the dialog,
    // this Escape would answer as a cancel.
    const init = { key, isComposing: true, bubbles: true, cancelable: true };
    input.element().dispatchEvent(new KeyboardEvent('keydown', init));
  }
  await expect.element(title('Rename')).toBeVisible();

  await userEvent.keyboard('{Enter}');
  expect(await answer).toBe('周报');
});

test('the core asks inside the window and may give up', async () => {
  const handlers: MessageBoxHandler[] = [];
  // Has to be set before rendering, because the host subscribes in its mount effect. Keeping the
  // handler lets the test play the core.
  bridge.onOrvaneMessageBox = (handler) => {
    handlers.push(handler);
    return () => undefined;
  };
  await renderScreen(<MessageBoxHost />);
  const replies: unknown[] = [];
  const ask = (message: string, onCancel: (callback: () => void) => () => void) =>
    handlers[0]?.(
      { message, buttons: ['保存', 'Cancel', '不保存'] },
      (reply) => replies.push(reply),
      onCancel,
    );

  const given: (() => void)[] = [];
  ask('Left alone', (callback) => {
    given.push(callback);
    return () => undefined;
  });
  await expect.element(page.getByText('Left alone')).toBeVisible();
  // Aborts the question: the box goes, but no reply is sent, which is why `replies` holds a single
  // entry at the end.
  given.forEach((giveUp) => giveUp());
  await expect.element(page.getByText('Left alone')).not.toBeInTheDocument();

  ask('Answered', () => () => undefined);
  const buttons = page.getByRole('dialog').getByRole('button');
  await expect.element(buttons.first()).toBeVisible();
  const labels = buttons.elements().map((button) => button.textContent);
  // Cancel is found by its label at index 1, so the primary action is the first other one, 0.
  // Drawn as 1, 2, 0, followed by the dialog's own Close.
  expect(labels).toEqual(['Cancel', '不保存', '保存', 'Close']);
  await page.getByText('不保存').click();
  // 不保存 is drawn second but answers 2, its place in the request.
  await expect.poll(() => replies).toEqual([{ response: 2, checkboxChecked: false }]);
});
