/*
 * Checks in a browser when `InlineEditText` saves, when it drops what was typed and how it treats
 * a loss of focus. The first test takes one field through several edits in a row; the second
 * repeats a single edit for three ways of leaving it.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
import { ToastContainer } from '../shell/toasts/ToastContainer.tsx';
import { InlineEditText } from './InlineEditText.tsx';

test('only a new name is saved; one that is refused gives way to the old', async () => {
  const onSave = vi.fn(async (name: string) => {
    if (name === 'Taken') throw new Error('The name is taken.');
  });
  const onClick = vi.fn();
  await renderScreen(
    <>
      <InlineEditText value="Trip" onSave={onSave} onClick={onClick} />
      <ToastContainer onAskAgent={() => undefined} />
    </>,
  );
  const name = page.getByRole('button', { name: 'Trip' });
  // Waits for the button to regain focus, so each edit has ended before the next begins. The value
  // stays 'Trip' throughout, which lets the same locators serve every round.
  const edit = async (...keys: string[]) => {
    await name.dblClick();
    await expect.element(page.getByRole('textbox', { name: 'Trip' })).toHaveFocus();
    for (const key of keys) await userEvent.keyboard(key);
    await expect.element(name).toHaveFocus();
  };
  await edit('{Backspace}', '{Enter}');
  await edit(' Trip ', '{Enter}');
  await edit('Work', '{Escape}');
  // An emptied name, the old name with spaces around it and an edit left by Escape must all save
  // nothing.
  expect(onSave).not.toHaveBeenCalled();
  // Three edits were opened by double click, and each counts as two clicks.
  expect(onClick).toHaveBeenCalledTimes(6);
  await edit('  Work ', '{Enter}');
  await edit('Taken', '{Enter}');
  // The spaces around 'Work' are gone by the time it is saved.
  expect(onSave.mock.calls).toEqual([['Work'], ['Taken']]);
  await expect.element(page.getByText('The name is taken.')).toBeVisible();
});

test.each([
  ['the mouse', () => page.getByRole('button', { name: 'Elsewhere' }).click()],
  ['Tab', () => userEvent.keyboard('{Tab}')],
  ['a shortcut', () => userEvent.keyboard('{Control>}k{/Control}')],
])('a screen that takes the focus ends no edit, %s does', async (_name, leave) => {
  const onSave = vi.fn(async () => undefined);
  await renderScreen(
    <div
      role="presentation"
      onKeyDown={({ ctrlKey, currentTarget }) => {
        // Moves the focus by script too, but during a key press of the user, which must end the
        // edit.
        if (ctrlKey) currentTarget.querySelector('button')?.focus();
      }}
    >
      <InlineEditText value="Trip" onSave={onSave} onClick={() => undefined} />
      <button type="button">Elsewhere</button>
    </div>,
  );
  await page.getByRole('button', { name: 'Trip' }).dblClick();
  const field = page.getByRole('textbox', { name: 'Trip' });
  await field.click();
  await field.fill('Work');
  // Focus moved by script without any user input: the field has to take it back and save nothing.
  page.getByRole('button', { name: 'Elsewhere' }).element().focus();
  await expect.element(field).toHaveFocus();
  expect(onSave).not.toHaveBeenCalled();
  await leave();
  expect(onSave).toHaveBeenCalledExactlyOnceWith('Work');
  await expect.element(field).not.toBeInTheDocument();
});
