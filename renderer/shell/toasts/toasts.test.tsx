/*
 * Renders the real container in a browser and raises toasts through the service and
 * showExtensionLoadResults, then checks what is on screen. The managers, the service and the
 * memory of told causes are shared by the whole module, so tests undo what they leave behind.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { ToastContainer } from './ToastContainer.tsx';
import { showExtensionLoadResults, toastService } from './toasts.ts';

const toasts = () => [...document.querySelectorAll('[data-slot="toast"]')];

test('the toast of the extensions changes in place and stays while one failed', async () => {
  await renderScreen(<ToastContainer />);
  const loading = { name: 'memory', status: 'loading' } as const;
  toastService.extensionLoading([loading, { ...loading, name: 'developer' }], 2);
  await expect.element(page.getByText('Loading 2 extensions...')).toBeVisible();
  const shown = toasts();

  showExtensionLoadResults([
    { name: 'memory', success: true },
    { name: 'developer', success: false, error: 'spawn ENOENT' },
  ]);
  await expect.element(page.getByText('Loaded 1/2 extensions')).toBeVisible();
  await expect.element(page.getByText('1 extension failed to load')).toBeVisible();
  expect(toasts()).toEqual(shown);

  // A result without failures closes the toast; no success message takes its place.
  showExtensionLoadResults([{ name: 'memory', success: true }]);
  await expect.poll(toasts).toEqual([]);
});

test('a failed extension is told once for each cause, and beside chats only', async () => {
  const { rerender } = await renderScreen(<ToastContainer />);
  // A single failed result gives a plain error toast, whose text is visible without unfolding a
  // list.
  const load = (error?: string) =>
    showExtensionLoadResults([{ name: 'ledger', success: !error, error }]);
  const close = async () => {
    await page.getByRole('button', { name: '关闭' }).click();
    await expect.poll(toasts).toEqual([]);
  };
  load('process 41 ended');
  await expect.element(page.getByText('process 41 ended')).toBeVisible();
  // Away from a chat the toast is hidden, not closed, so the next rerender brings it back for
  // close() to find.
  await rerender(<ToastContainer isBesideChat={false} />);
  expect(toasts()).toEqual([]);
  await rerender(<ToastContainer />);
  await close();
  // Digits are replaced before comparing: 41 and 42 both give 'process # ended', which was already
  // told.
  load('process 42 ended');
  expect(toasts()).toEqual([]);
  load('no such command');
  await expect.element(page.getByText('no such command')).toBeVisible();
  await close();
  // A success forgets the told cause, so the same error is news again on the next line.
  load();
  load('no such command');
  await expect.element(page.getByText('no such command')).toBeVisible();
  toastService.dismiss('extension-loading');
});

test('an error with details stays and offers them; help only where sessions can start', async () => {
  const asked: string[] = [];
  const screen = await renderScreen(<ToastContainer onAskAgent={(hint) => asked.push(hint)} />);
  toastService.error({ title: 'Failed', traceback: 'the whole story', recoverHints: 'Explain' });
  await page.getByRole('button', { name: 'Ask Orvane' }).click();
  await expect.element(page.getByRole('button', { name: 'Copy error' })).toBeVisible();
  expect(asked).toEqual(['Explain']);
  await screen.unmount();

  await renderScreen(<ToastContainer />);
  toastService.error({ title: 'Failed again', traceback: 'x', recoverHints: 'Explain' });
  // With no one to ask, the copy button shows its label as text instead of an icon.
  await expect.element(page.getByText('Copy error')).toBeVisible();
  expect(page.getByRole('button', { name: 'Ask Orvane' }).query()).toBeNull();
});

test('silence and exceptions are switched separately, and one call does not change the next', () => {
  toastService.configure({ silent: true, shouldThrow: true });
  // Silence holds back the toast but not the exception.
  expect(() => toastService.error({ msg: 'broken' })).toThrow('broken');
  expect(toastService.loading({ title: 'x' })).toBeUndefined();
  expect(toastService.extensionLoading([], 0)).toBe('silent');
  toastService.configure({ shouldThrow: false });
  // The override reaches this call alone; the plain error after it must not throw.
  expect(() => toastService.handleError('Link', 'refused', { shouldThrow: true })).toThrow(
    'refused',
  );
  toastService.error({ msg: 'does not throw' });
  // The service is a single shared instance, so silence would carry over into later tests.
  toastService.configure({ silent: false });
});
