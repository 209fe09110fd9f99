/*
 * Checks when the indicator changes from its plain status line to the report of a stall, when it
 * offers the stop button, and how the messages of a turn decide the kind of stall.
 */
import { flushSync } from 'react-dom';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { assistant, call, step, user } from '../../tests/messages.ts';
import { renderScreen } from '../../tests/screen.tsx';
import type { ChatState } from '../agent/conversation/snapshot.ts';
import { classifyStall } from './stall.ts';
import { StallIndicator } from './StallIndicator.tsx';

afterEach(() => void vi.useRealTimers());

test('half a minute without a sign of life is told, until the next sign', async () => {
  // Date has to move along with the timers, because the idle time is computed from it and not from
  // the number of ticks.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const onStop = vi.fn();
  // Each call takes the present moment as the last activity, so each rerender with it starts the
  // count anew.
  const line = (chatState: ChatState) => (
    <StallIndicator
      chatState={chatState}
      messages={[]}
      lastActivityAt={Date.now()}
      onStop={onStop}
    />
  );
  const { container, rerender } = await renderScreen(line('waitingForUserInput'));
  const after = (seconds: number) => {
    // Without flushSync the state set by the timers might not be in the DOM yet when the text is
    // read.
    flushSync(() => vi.advanceTimersByTime(seconds * 1_000));
    return container.textContent;
  };
  // Waiting for the user never counts as a stall, not even after five minutes.
  expect(after(300)).toBe('Orvane is waiting…');
  await rerender(line('streaming'));
  expect(after(29)).toBe('Orvane is working on it…');
  await rerender(line('thinking'));
  expect(after(29)).toBe('Orvane is thinking…');
  // 29 and 1 make the 30 seconds at which the stall begins; the 95 below bring it to 125, shown as
  // 2 minutes 5 seconds.
  expect(after(1)).toContain('等待模型返回内容 已 30 秒 无新进展');
  expect(after(95)).toContain('已 2 分 5 秒 无新进展');
  vi.useRealTimers();
  await page.getByRole('button', { name: '停止本轮' }).click();
  expect(onStop).toHaveBeenCalledOnce();
});

test('a wait that the provider asked for can be ended at once', async () => {
  const onStop = vi.fn();
  // The activity is recent, so the button found below comes from the progress text and not from a
  // stall.
  const since = Date.now();
  const line = (message: string) => (
    <StallIndicator
      {...{ message, onStop }}
      chatState="thinking"
      messages={[]}
      lastActivityAt={since}
    />
  );
  const { rerender } = await renderScreen(line('模型服务要求稍后再问，40 秒后自动继续…'));
  await page.getByRole('button', { name: '停止本轮' }).click();
  await rerender(line('The provider asks to wait; going on in 35 s…'));
  await page.getByRole('button', { name: '停止本轮' }).click();
  expect(onStop).toHaveBeenCalledTimes(2);
  // An ordinary progress text takes the button away again.
  await rerender(line('Reading'));
  await expect.element(page.getByRole('button', { name: '停止本轮' })).not.toBeInTheDocument();
});

test('a stall is laid to what the present turn waits for', () => {
  // In the first turn this open call outweighs the step after it. In the last turn both lie before
  // the user's message and no longer count.
  const open = assistant(call('open', 'shell'));
  const turns = [
    [user('Go'), open, ...step('read')],
    [user('Go'), ...step('read')],
    [open, ...step('read'), user('Go')],
  ];
  expect(turns.map(classifyStall)).toEqual(['tool', 'afterTool', 'model']);
});
