/*
 * Renders `UpdateReadyPrompt` in a browser with a stubbed bridge and follows the card from offer
 * or request to closing. The tests share the page's storage and the version remembered in
 * `updates.ts`, so each uses version numbers of its own.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { UpdateReadyPrompt } from './UpdateReadyPrompt.tsx';
import { closeUpdateCard, openUpdateCard, updateCard } from './updates.ts';

const card = page.getByRole('dialog', { name: '版本更新' });
const button = (name: string) => page.getByRole('button', { name });

beforeEach(() => {
  closeUpdateCard();
  // `offerReadyUpdate` shows nothing in a window without focus.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  bridge.onOrvaneUpdateReady = () => () => undefined;
  bridge.getReadyOrvaneVersion = async () => null;
});

/**
 * Tells during the subscription itself, so the later `null` from `getReadyOrvaneVersion` is
 * ignored.
 */
function tellAtOnce(version: string): void {
  bridge.onOrvaneUpdateReady = (tell) => {
    tell(version);
    return () => undefined;
  };
}

test('a ready version waits for the last dialog to close, and shows once', async () => {
  const other = document.body.appendChild(document.createElement('div'));
  other.role = 'alertdialog';
  tellAtOnce('2.0.1');
  bridge.restartApp = vi.fn();
  const screen = await renderScreen(<UpdateReadyPrompt />);
  expect(updateCard.get()).toBeNull();
  // The removal is a change of the body's children, which wakes the observer for another attempt.
  other.remove();
  await expect.element(card).toHaveTextContent(/发现新版本.*版本 2.0.1 已下载并通过校验/);
  await button('立即重启').click();
  expect(bridge.restartApp).toHaveBeenCalledOnce();
  await button('稍后重启').click();
  await screen.unmount();
  // The version is told again on this mount, but 2.0.1 is already remembered as shown.
  await renderScreen(<UpdateReadyPrompt />);
  expect(updateCard.get()).toBeNull();
});

// `2.1` lacks the third number that `useReadyUpdateVersion` asks for; `3.0.0` equals the stored
// version.
test.each(['2.1', '3.0.0'])('no card for %s: no version, or shown before', async (version) => {
  localStorage.setItem('orvane:shown-ready-update', '3.0.0');
  tellAtOnce(version);
  await renderScreen(<UpdateReadyPrompt />);
  expect(updateCard.get()).toBeNull();
});

test('a failed check can be tried again; Escape closes the card', async () => {
  bridge.restartApp = () => undefined;
  bridge.checkOrvaneUpdate = () => Promise.reject(new Error('fetch failed'));
  await renderScreen(<UpdateReadyPrompt />);
  openUpdateCard();
  await expect.element(card).toHaveTextContent(/当前版本 1.0.0.*检查或下载更新失败/);
  await expect.element(button('关闭更新提示')).toHaveFocus();
  bridge.checkOrvaneUpdate = async () => ({ state: 'ready', version: '2.0.2' });
  await button('重试').click();
  await button('立即重启').click();
  await userEvent.keyboard('{Escape}');
  await expect.element(card).not.toBeInTheDocument();
  // A version found by the user's own check is remembered too.
  expect(localStorage.getItem('orvane:shown-ready-update')).toBe('2.0.2');
});
