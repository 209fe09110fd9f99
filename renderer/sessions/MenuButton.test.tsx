import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
import { MessageBoxHost } from '../shell/dialogs/MessageBoxHost.tsx';
import { showConfirmDialog } from '../shell/dialogs/messageBox.ts';
import { DropdownMenuItem } from '../shell/ui/DropdownMenu.tsx';
import { MenuButton } from './MenuButton.tsx';

test('a menu begins at its first entry, and the question it asks gives the focus back', async () => {
  await renderScreen(
    <>
      <MenuButton label="More">
        <DropdownMenuItem>Pin</DropdownMenuItem>
        <DropdownMenuItem onClick={() => void showConfirmDialog({ title: 'Delete?' })}>
          Delete
        </DropdownMenuItem>
      </MenuButton>
      <MessageBoxHost />
    </>,
  );
  const more = page.getByRole('button', { name: 'More' });
  more.element().focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('menuitem', { name: 'Pin' })).toHaveFocus();
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.element(page.getByText('取消')).toHaveFocus();
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  await expect.element(page.getByText('取消')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(more).toHaveFocus();
});
