/*
 * Tests the dock around the workspace: what happens when the account changes, when the cloud or
 * the profile cannot be reached, and when the window changes its width. `signIn` plays another
 * window's sign-in by changing both the profile the bridge returns and the one in the store. Each
 * test puts its own request function on the bridge, and some change its answers halfway through.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { accountState } from '../../account/panel/accountState.ts';
import { MatrixDock } from './MatrixDock.tsx';

function signIn(username: string): void {
  // Bridge and store are changed together; otherwise a later reading of the profile would bring
  // the former name back.
  bridge.orvaneGetProfile = async () => ({ username, balance: 0 });
  accountState.set({ ...accountState.get(), profile: { username, balance: 0 } });
}

test('nothing of the former account stays when another window signs in', async () => {
  await page.viewport(1280, 800);
  // The refusal names the account it was asked for, so the alert shows on whose behalf the request
  // went out.
  bridge.orvaneWorkbenchRequest = async (_area, _action, _data, account) => ({
    error: `${account} 的空间`,
  });
  signIn('lin');
  await renderScreen(<MatrixDock />);
  await expect.element(page.getByRole('alert')).toHaveTextContent('lin 的空间');
  signIn('wang');
  await expect.element(page.getByRole('alert')).toHaveTextContent('wang 的空间');
});

test('whoever is signed in can open the workspace again after the cloud was out of reach', async () => {
  let isReachable = false;
  const summary = { scope: 'user:1', scopeName: 'lin 的空间', plans: [], orders: [], reviews: [] };
  bridge.orvaneWorkbenchRequest = async () =>
    isReachable ? { result: summary } : { error: '连接失败' };
  signIn('lin');
  // From here the profile cannot be read again, while the store still holds `lin`. The retry has
  // to work with that.
  bridge.orvaneGetProfile = () => Promise.reject(new Error('offline'));
  await renderScreen(<MatrixDock />);
  const retry = page.getByRole('button', { name: '重试' });
  await expect.element(retry).toBeVisible();
  isReachable = true;
  await retry.click();
  await expect.element(page.getByText('lin 的空间')).toBeVisible();
});

test('a half-written request survives news of the balance, also while nothing can be read', async () => {
  const lists = { plans: [], orders: [], reviews: [] };
  const summary = { scope: 'user:1', configured: true, active: true, boundCount: 1, ...lists };
  const asked: string[] = [];
  let isBroken = false;
  bridge.orvaneWorkbenchRequest = async (_area, _action, data) => {
    const { op, operation } = data as { op: string; operation?: string };
    // Noted before the answer is chosen, so refused requests count too.
    asked.push(op);
    if (isBroken) return { error: '连接失败' };
    if (op === 'summary') return { result: summary };
    return { result: operation === 'labels' ? [] : { records: [], pages: 0, total: 0 } };
  };
  signIn('lin');
  await renderScreen(<MatrixDock />);
  await page.getByRole('button', { name: '新建发布' }).click();
  const title = page.getByLabelText('作品标题与话题');
  await title.fill('晨间桌面');
  // Assigns the outer variable, which the request function reads. The first round answers
  // normally; in the second both the requests and the profile fail.
  for (isBroken of [false, true]) {
    // Emptied so that the poll below sees a summary asked for in this round, not an earlier one.
    asked.length = 0;
    if (isBroken) bridge.orvaneGetProfile = () => Promise.reject(new Error('offline'));
    sendAppEvent(appEvents.BILLING_CHANGED);
    await expect.poll(() => asked).toContain('summary');
    // The list shows only that the summary was requested. The wait lets its answer reach the
    // screen before the form is checked.
    await new Promise((resolve) => setTimeout(resolve, 50));
    await expect.element(title).toHaveValue('晨间桌面');
    // A form that was mounted anew could show the same draft, but it would have lost the focus.
    await expect.element(title).toHaveFocus();
  }
});

test('a window that becomes narrow has its chat uncovered, unless the dock is in use', async () => {
  await page.viewport(1280, 800);
  bridge.orvaneWorkbenchRequest = async () => ({ error: '连接失败' });
  signIn('lin');
  await renderScreen(<MatrixDock />);
  const dock = page.getByRole('complementary', { name: '矩阵运营面板' });
  const isCollapsed = (expected: boolean) =>
    expect.element(dock).toHaveAttribute('data-collapsed', String(expected));
  // Narrowing collapses the untouched dock, and widening brings it back without a click.
  await page.viewport(960, 640);
  await isCollapsed(true);
  await page.viewport(1280, 800);
  await isCollapsed(false);
  // Names match by substring here, so 收起运营面板 in the panel can match as well; the first hit is
  // taken.
  await dock.getByRole('button', { name: '收起' }).first().click();
  await isCollapsed(true);
  await page.viewport(960, 640);
  // Opening the dock by hand in the narrow window counts as using it, so going wide and narrow
  // again must leave it open.
  await page.getByRole('button', { name: '展开矩阵运营面板' }).click();
  await page.viewport(1280, 800);
  await page.viewport(960, 640);
  await isCollapsed(false);
});
