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
  const edit = async (...keys: string[]) => {
    await name.dblClick();
    await expect.element(page.getByRole('textbox', { name: 'Trip' })).toHaveFocus();
    for (const key of keys) await userEvent.keyboard(key);
    await expect.element(name).toHaveFocus();
  };
  await edit('{Backspace}', '{Enter}');
  await edit(' Trip ', '{Enter}');
  await edit('Work', '{Escape}');
  expect(onSave).not.toHaveBeenCalled();
  expect(onClick).toHaveBeenCalledTimes(6);
  await edit('  Work ', '{Enter}');
  await edit('Taken', '{Enter}');
  expect(onSave.mock.calls).toEqual([['Work'], ['Taken']]);
  await expect.element(page.getByText('The name is taken.')).toBeVisible();
});

test('a screen that takes the focus ends no edit, the mouse does', async () => {
  const onSave = vi.fn(async () => undefined);
  await renderScreen(
    <>
      <InlineEditText value="Trip" onSave={onSave} onClick={() => undefined} />
      <button type="button">Elsewhere</button>
    </>,
  );
  await page.getByRole('button', { name: 'Trip' }).dblClick();
  const field = page.getByRole('textbox', { name: 'Trip' });
  const elsewhere = page.getByRole('button', { name: 'Elsewhere' });
  await userEvent.keyboard('Work');
  elsewhere.element().focus();
  await expect.element(field).toHaveFocus();
  expect(onSave).not.toHaveBeenCalled();
  await elsewhere.click();
  expect(onSave).toHaveBeenCalledExactlyOnceWith('Work');
  await expect.element(field).not.toBeInTheDocument();
});
