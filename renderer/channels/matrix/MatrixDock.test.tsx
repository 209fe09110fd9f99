import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { accountState } from '../../account/panel/accountState.ts';
import { MatrixDock } from './MatrixDock.tsx';

function signIn(username: string): void {
  bridge.orvaneGetProfile = async () => ({ username, balance: 0 });
  accountState.set({ ...accountState.get(), profile: { username, balance: 0 } });
}

test('nothing of the former account stays when another window signs in', async () => {
  await page.viewport(1280, 800);
  bridge.orvaneWorkbenchRequest = async (_area, _action, _data, account) => ({
    error: `${account} 的空间`,
  });
  signIn('lin');
  await renderScreen(<MatrixDock />);
  await expect.element(page.getByRole('alert')).toHaveTextContent('lin 的空间');
  signIn('wang');
  await expect.element(page.getByRole('alert')).toHaveTextContent('wang 的空间');
});
