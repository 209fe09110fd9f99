/*
 * Follows the local app list through a failed load, a retry and a reload caused by an event, with
 * the app module mocked so that the test decides what each load returns.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { listApps } from '../../agent/extensions/apps.ts';
import { LocalApps } from './LocalApps.tsx';

vi.mock('../../agent/extensions/apps.ts');

/**
 * Matches `isRetiredChatApp` in every field it compares; changing the size or description, for
 * instance, would enable the launch button.
 */
const chat = {
  name: 'chat',
  uri: 'ui://apps/chat',
  description: 'Simple Chat UI',
  mcpServers: ['apps'],
  width: 400,
  height: 500,
  resizable: true,
  deletable: true,
};
const clock = { name: 'tea-clock', uri: 'ui://apps/tea-clock', mcpServers: ['apps'] };
/**
 * Lacks the `apps` server, so it must be filtered out; that leaves one list item.
 */
const foreign = { name: 'counter', uri: 'ui://counter', mcpServers: ['counter'] };

test('a failure can be retried; the retired app cannot start; only apps of this machine are listed', async () => {
  vi.mocked(listApps).mockRejectedValueOnce(new Error('no answer'));
  vi.mocked(listApps).mockResolvedValue([chat, foreign]);
  await renderScreen(<LocalApps query="" />);
  await expect.element(page.getByRole('alert')).toHaveTextContent('Error: no answer');
  await page.getByRole('button', { name: 'Retry' }).click();
  await expect.element(page.getByText('Chat app retired')).toBeVisible();
  await expect.element(page.getByRole('button', { name: 'Launch' })).toBeDisabled();
  expect(page.getByRole('listitem').elements()).toHaveLength(1);

  vi.mocked(listApps).mockResolvedValue([clock]);
  const tell = (extension: string) =>
    sendAppEvent(appEvents.PLATFORM_EVENT, { extension, sessionId: 's1' });
  tell('counter');
  // The two calls are the failed load and the retry. An event from another extension must not add
  // a third.
  expect(listApps).toHaveBeenCalledTimes(2);
  tell('apps');
  await expect.element(page.getByRole('heading', { name: 'Tea Clock' })).toBeVisible();
  // It was not made deletable.
  expect(page.getByRole('button', { name: 'Delete app' }).elements()).toHaveLength(0);
});
