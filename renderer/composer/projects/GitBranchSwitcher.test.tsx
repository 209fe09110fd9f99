import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { GitBranchSwitcher } from './GitBranchSwitcher.tsx';

test('while a branch is being checked out, its menu opened anew takes no other one', async () => {
  const checkout = Promise.withResolvers<void>();
  let branch = 'main';
  bridge.getGitBranchInfo = async () => ({ branch });
  bridge.listGitBranches = async () => ['main', 'other'];
  bridge.switchGitBranch = async (_dir, next) => {
    await checkout.promise;
    branch = next;
    return { success: true };
  };
  const menu = await renderScreen(<GitBranchSwitcher dir="/project" />);
  await menu.getByRole('button', { name: 'main' }).click();
  await page.getByRole('button', { name: 'other' }).click();
  await menu.unmount();

  const again = await renderScreen(<GitBranchSwitcher dir="/project" />);
  await expect.element(again.getByRole('button', { name: 'main' })).toBeDisabled();
  checkout.resolve();
  await expect.element(again.getByRole('button', { name: 'other' })).toBeEnabled();
});
