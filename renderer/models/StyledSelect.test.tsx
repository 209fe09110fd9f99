import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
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
  // Faster than the list can open and take the focus.
  for (const key of 'gpt') {
    field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
    await Promise.resolve();
  }
  await expect.element(screen.getByPlaceholder('Search')).toHaveFocus();
  await userEvent.keyboard('-5');
  expect(onSearch.mock.lastCall).toEqual(['gpt-5']);
});
