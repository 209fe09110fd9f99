/*
 * Renders the notice center in a browser with the bridge's notices and update version replaced,
 * and checks the card, the unread count on the bell and the list. What has been read is kept in
 * local storage per account, so the tests unmount, change the account or write to storage to see
 * it take effect. The last test checks the cleaning of raw notices without rendering.
 */
import { beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import type { CloudNotice } from '../../../shared/cloudCatalogs.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { closeUpdateCard } from '../updates/updates.ts';
import { NoticeCenter } from './NoticeCenter.tsx';
import { appendIdList, idListKey, sanitizeNotices } from './notices.ts';

const notice = (id: string, more = {}) =>
  ({ id, title: `标题${id}`, body: '', action: 'none', auto: true, ...more }) as CloudNotice;

/**
 * The top margin leaves room for the card, which is placed above this positioned box.
 */
const center = (account: string) => (
  <div className="relative mt-80">
    <NoticeCenter
      account={account}
      paused={false}
      welcomeClaimed={false}
      onWelcome={() => undefined}
      onRewards={() => undefined}
    />
  </div>
);
const card = page.getByRole('status', { name: '新消息' });
/**
 * The count is part of the button's name, so finding the bell also checks the number.
 */
const bell = (unread: number) => page.getByRole('button', { name: `消息中心，${unread} 条未读` });

// Storage and the update card outlive a rendered screen and would carry over into the next test.
beforeEach(() => {
  localStorage.clear();
  closeUpdateCard();
  bridge.onOrvaneUpdateReady = () => () => undefined;
  bridge.getReadyOrvaneVersion = async () => null;
  bridge.getOrvaneNotices = async () => [notice('a'), notice('b')];
});

test('one notice pops up at a time, each once for an account', async () => {
  // Closing the first card marks a as read, so the next mount for lin shows b and leaves none.
  // Another account starts again with a.
  for (const [account, title, left] of [
    ['lin', '标题a', 1],
    ['lin', '标题b', 0],
    ['wang', '标题a', 1],
  ] as const) {
    const screen = await renderScreen(center(account));
    await expect.element(card).toHaveTextContent(title);
    await page.getByRole('button', { name: '关闭提示' }).click();
    await expect.element(bell(left)).toBeVisible();
    expect(card.query()).toBeNull();
    await screen.unmount();
  }
});

test('what another window has read is read here, too', async () => {
  await renderScreen(center('lin'));
  await expect.element(card).toBeVisible();
  const key = idListKey('lin', 'read');
  // Stored ids carry the prefix that sanitizeNotices puts before the id from the service.
  appendIdList(key, ['activity:a', 'activity:b']);
  // Browsers send this event only to other windows, so a write made in this one has to be
  // announced by hand.
  window.dispatchEvent(new StorageEvent('storage', { key }));
  await expect.element(bell(0)).toBeVisible();
  expect(card.query()).toBeNull();
});

test('a ready update is listed also when the service is away, and read by looking at it', async () => {
  bridge.getOrvaneNotices = () => Promise.reject(new Error('fetch failed'));
  bridge.getReadyOrvaneVersion = async () => '2.0.1';
  await renderScreen(center('lin'));
  // The one unread item is the update, as the activities could not be fetched.
  await bell(1).click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('暂时无法刷新活动通知。');
  await expect.element(page.getByText('Orvane 2.0.1 已就绪')).toBeVisible();
  await page.getByRole('button', { name: '查看更新' }).click();
  await expect.element(bell(0)).toBeVisible();
});

test('notices that cannot be shown are dropped, long ones cut', () => {
  const kept = sanitizeNotices([
    null,
    notice('a', { body: '长'.repeat(4_000), auto: 'yes' }),
    notice('a'),
    notice('b', { title: ' ' }),
    notice('c', { action: 'update' }),
  ]);
  // Only the first a is left: null, the repeated id, the blank title and the action 'update' are
  // all dropped. Its body is cut from 4000 to 3000 characters, and an auto that is not a boolean
  // becomes false.
  expect(kept).toMatchObject([{ id: 'activity:a', body: '长'.repeat(3_000), auto: false }]);
});
