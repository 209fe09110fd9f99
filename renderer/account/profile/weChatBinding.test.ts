/*
 * Plays WeChat bindings that fail at different steps and checks that the last thing shown is the
 * matching error. Fake timers run the polls and the expiry without waiting.
 */
import { bridge } from '../../../tests/window.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type BindingView, followWeChatBinding } from './weChatBinding.ts';

/**
 * The answers of a scan that succeeds; rows spread them and then override one step.
 */
const confirmed = { 'bind-poll': { status: 'confirm' }, 'bind-confirm': { status: 'bound' } };

test.each<[string, Record<string, object>]>([
  ['二维码已过期', { 'bind-poll': { status: 'scanned' } }],
  ['二维码加载失败', { 'bind-sync': { status: 'expired' } }],
  ['未收到绑定结果，请重试', {}],
  ['请使用此账号已绑定的微信扫码。', { 'bind-poll': { status: 'conflict' } }],
  ['绑定已失效，请重新扫码。', { ...confirmed, 'bind-confirm': { status: 'expired' } }],
  [
    '无法读取绑定结果，请重新打开账号设置核对。',
    { ...confirmed, get: { username: 'wang', wechatBound: true } },
  ],
  [
    '微信未返回头像或昵称，请重新扫码并授权。',
    { ...confirmed, get: { username: 'lin', wechatBound: true } },
  ],
])('a scan that comes to nothing says "%s" and asks no more', async (message, given) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Polls fall at 2 and 4 seconds, so a code that stays "scanned" expires at 5 seconds, before a
  // third poll.
  const code = { image: 'code', expiresAt: Date.now() + 5_000 };
  // An operation with no entry here answers undefined, which gives the "no result" message.
  const answers: Record<string, object> = { 'bind-sync': code, ...given };
  bridge.orvaneProfile = async (_username, operation) => ({ result: answers[operation] });
  const shown: (BindingView | 'bound')[] = [];
  followWeChatBinding({
    username: 'lin',
    sync: true,
    show: (view) => shown.push(view),
    onBound: () => shown.push('bound'),
  });
  // Runs until no timer is left, so the attempt must have stopped polling for this to finish.
  await vi.runAllTimersAsync();
  expect(shown.at(-1)).toEqual({ phase: 'error', message });
});
