/*
 * Checks that StyledSelect handles keys that reach the closed field before its search input has
 * the focus. The tests send keydown events straight to the field, because a simulated keyboard
 * would type into whatever has the focus by then. After each key they wait one microtask, so that
 * React can render the state on which the next key builds. Steps that need the open list wait for
 * the focus first and then use the simulated keyboard.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
import { Dialog, DialogContent } from '../shell/ui/Dialog.tsx';
import { StyledSelect } from './StyledSelect.tsx';

test('no letter gets lost while the closed field turns into a search', async () => {
  const onSearch = vi.fn<(text: string) => void>();
  const screen = await renderScreen(
    <StyledSelect
      aria-label="Model"
      options={[]}
      value={null}
      onSearch={onSearch}
      onChange={() => undefined}
    />,
  );
  const field = screen.getByRole('combobox', { name: 'Model' }).element();
  // The keys come faster than the list can open and take the focus.
  for (const key of 'gpt') {
    field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
    await Promise.resolve();
  }
  // The simulated keyboard types into the focused element, so '-5' has to wait until the input has
  // taken over with 'gpt' already in it.
  await expect.element(screen.getByPlaceholder('Search')).toHaveFocus();
  await userEvent.keyboard('-5');
  expect(onSearch.mock.lastCall).toEqual(['gpt-5']);
});

test('a name and Enter choose, however soon they come', async () => {
  // Both labels contain 'own', and only the 's' behind the space tells them apart: 'own s' matches
  // 'Own Server' alone.
  const options = ['Own Cloud', 'Own Server'].map((label) => ({ value: label, label }));
  const onChange = vi.fn<(option: unknown) => void>();
  const screen = await renderScreen(
    <StyledSelect
      aria-label="Provider"
      options={options}
      value={options[0]!}
      onChange={onChange}
    />,
  );
  const field = screen.getByRole('combobox', { name: 'Provider' });
  const closed = field.element();
  for (const key of [...'own s'.split(''), 'Enter']) {
    closed.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
    await Promise.resolve();
  }
  expect(onChange.mock.calls).toEqual([[options[1]]]);
  await expect.element(screen.getByRole('listbox')).not.toBeInTheDocument();

  // With time to look, the arrow keys decide among what was found.
  await field.click();
  await expect.element(screen.getByPlaceholder('Search')).toHaveFocus();
  await userEvent.keyboard('own');
  await expect.element(screen.getByRole('option').first()).toHaveAttribute('data-highlighted');
  // 'own' finds both and marks the first, so one step down reaches 'Own Server'. The mock still
  // holds the earlier call, hence two in all.
  await userEvent.keyboard('{ArrowDown}{Enter}');
  expect(onChange.mock.calls).toEqual([[options[1]], [options[1]]]);
  await expect.element(field).toHaveFocus();
});

test('Escape closes only the list, however soon it comes', async () => {
  const screen = await renderScreen(
    <Dialog defaultOpen>
      <DialogContent>
        <StyledSelect aria-label="Model" options={[]} value={null} onChange={() => undefined} />
      </DialogContent>
    </Dialog>,
  );
  const field = screen.getByRole('combobox', { name: 'Model' }).element();
  // 'g' opens the list, and Escape arrives while the focus is still on the field inside the
  // dialog.
  for (const key of ['g', 'Escape']) {
    field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
    await Promise.resolve();
  }
  await expect.element(screen.getByPlaceholder('Search')).not.toBeInTheDocument();
  await expect.element(screen.getByRole('dialog')).toBeVisible();
});
