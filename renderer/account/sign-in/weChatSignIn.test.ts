/*
 * Drives `followWeChatSignIn` with fake timers and a stubbed bridge through attempts that fail and
 * one that is closed midway. Running all timers plays the whole chain of polls, and `Date.now()`
 * moves along with them.
 */
import { bridge } from '../../../tests/window.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { WeChatAttemptState } from '../../../shared/account.ts';
import { followWeChatSignIn, type QrState } from './weChatSignIn.ts';

const account = { username: 'lin', apiKey: '', apiUrl: '', models: [] };

// With 6 s to live, a pending code is polled at 2.5 s and 5 s; the third timer is cut to 1 s and
// finds the code expired before it polls. An authorized answer fails here because the callback
// rejects.
test.each<[WeChatAttemptState, string, number]>([
  [{ status: 'pending' }, '二维码已过期', 2],
  [{ status: 'unlinked' }, '暂时无法注册，请刷新二维码后重试', 1],
  [{ status: 'failed' }, '微信登录未成功，请刷新后重试', 1],
  [{ status: 'authorized', account }, '登录未完成，请检查网络后重试', 1],
])('a code that comes to nothing after %j says so and is given up', async (answer, text, polls) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  bridge.orvaneWeChatStart = async () => ({ image: 'code', expiresAt: Date.now() + 6_000 });
  bridge.orvaneWeChatPoll = vi.fn(async () => answer);
  bridge.orvaneWeChatCancel = vi.fn(async () => undefined);
  const shown: QrState[] = [];
  followWeChatSignIn(
    (state) => shown.push(state),
    () => Promise.reject(new Error('The agent is away.')),
  );
  await vi.runAllTimersAsync();
  expect(shown.at(-1)).toEqual({ phase: 'error', message: text });
  expect(bridge.orvaneWeChatPoll).toHaveBeenCalledTimes(polls);
  expect(bridge.orvaneWeChatCancel).toHaveBeenCalledOnce();
});

test('an account that the core has taken reaches the agent although the dialog has closed', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  bridge.orvaneWeChatStart = async () => ({ image: 'code', expiresAt: Date.now() + 6_000 });
  bridge.orvaneWeChatCancel = async () => undefined;
  bridge.orvaneWeChatPoll = async () => {
    // Closing in the middle of the poll makes the attempt inactive before its answer arrives.
    // `close` is already assigned, since the first poll comes from a timer.
    close();
    return { status: 'authorized', account };
  };
  const register = vi.fn(async () => undefined);
  const close = followWeChatSignIn(() => {}, register);
  await vi.runAllTimersAsync();
  expect(register.mock.calls).toEqual([[account]]);
});
