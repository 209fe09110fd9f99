/*
 * Follows one WeChat binding from fetching the code to reading the bound account. `start` loads
 * the code and sets its expiry, `waitForScan` and `poll` alternate until the scan is confirmed,
 * and `confirm` completes the binding and hands over the account. Errors from these steps meet in
 * `fail`, which ends the attempt before showing them. The shared abort signal and the two timers
 * keep late answers from being reported.
 */
import type { WeChatAttempt, WeChatBindingState } from '../../../shared/account.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { failureText, requestProfile } from '../requests.ts';
import type { AccountDetails } from './accountDetails.ts';

const POLL_STEP_MS = 2_000;
const UNCONFIRMED = '无法读取绑定结果，请重新打开账号设置核对。';

export type BindingView =
  | { phase: 'loading' | 'confirming' }
  | { phase: 'pending' | 'scanned'; image: string }
  | { phase: 'error'; message: string };

interface BindingAttempt {
  username: string;
  /** The account is bound already; the scan only brings its avatar and nickname anew. */
  sync: boolean;
  show: (view: BindingView) => void;
  onBound: (details: AccountDetails) => void;
}

/**
 * Shows a code and binds the WeChat identity that scans it. The returned function ends the attempt;
 * nothing is reported after that.
 */
export function followWeChatBinding({ username, sync, show, onBound }: BindingAttempt): () => void {
  const ended = new AbortController();
  let pollTimer: ReturnType<typeof setTimeout> | undefined;
  let expiryTimer: ReturnType<typeof setTimeout> | undefined;

  function end(): void {
    ended.abort();
    clearTimeout(pollTimer);
    clearTimeout(expiryTimer);
  }

  function fail(error: unknown): void {
    // The first failure wins. This also swallows the abort error that `ask` throws once the
    // attempt has ended.
    if (ended.signal.aborted) return;
    end();
    show({ phase: 'error', message: failureText(error, '连接失败，请重试') });
  }

  async function ask<Result>(operation: string, noResult = '未收到绑定结果，请重试') {
    const result = await requestProfile<Result>(username, operation, {}, noResult);
    // An answer may arrive after the end. Throwing here stops the step that waited for it, before
    // it shows a view or sets a timer.
    ended.signal.throwIfAborted();
    return result;
  }

  async function start(): Promise<void> {
    const { image, expiresAt } = await ask<WeChatAttempt>(sync ? 'bind-sync' : 'bind-start');
    if (!image || !expiresAt) throw new Error('二维码加载失败');
    const expire = () => fail(new Error('二维码已过期'));
    // A code that is already past its time gets a delay of 0 and not a negative one.
    expiryTimer = setTimeout(expire, Math.max(0, expiresAt - Date.now()));
    waitForScan('pending', image);
  }

  function waitForScan(phase: 'pending' | 'scanned', image: string): void {
    show({ phase, image });
    // The next poll is set after the previous answer has been handled, so polls do not overlap
    // however slow the service is.
    pollTimer = setTimeout(() => void poll(image).catch(fail), POLL_STEP_MS);
  }

  async function poll(image: string): Promise<void> {
    const { status } = await ask<WeChatBindingState>('bind-poll');
    if (status === 'expired') throw new Error('二维码已失效');
    if (status === 'conflict') {
      throw new Error(sync ? '请使用此账号已绑定的微信扫码。' : '该微信或账号已绑定，请核对账号。');
    }
    if (status === 'confirm') return confirm();
    // A status not handled above counts as pending, and polling goes on.
    waitForScan(status === 'scanned' ? status : 'pending', image);
  }

  async function confirm(): Promise<void> {
    // The scan is done, so the code's expiry must no longer break off the confirmation.
    clearTimeout(expiryTimer);
    show({ phase: 'confirming' });
    const { status, updated } = await ask<WeChatBindingState>('bind-confirm');
    if (status !== 'bound') throw new Error('绑定已失效，请重新扫码。');
    // The account is read anew, and must be the same one and marked as bound, before success is
    // reported.
    const details = await ask<AccountDetails>('get', UNCONFIRMED);
    if (details.username !== username || !details.wechatBound) throw new Error(UNCONFIRMED);
    if (sync && !updated) throw new Error('微信未返回头像或昵称，请重新扫码并授权。');
    onBound(details);
  }

  show({ phase: 'loading' });
  start().catch(fail);
  return () => {
    // Ends first, so that nothing is shown from here on. The cancellation then goes straight to
    // the bridge, since `ask` would throw after the abort; its own failure is ignored.
    end();
    void desktopBridge.orvaneProfile(username, 'bind-cancel', {}).catch(() => undefined);
  };
}
