import type { SignInSummary } from '../../../shared/account.ts';
import { desktopBridge } from '../../agent/bridge.ts';

const POLL_STEP_MS = 2_500;

export type QrState =
  | { phase: 'loading' }
  | { phase: 'pending' | 'scanned'; image: string }
  | { phase: 'configuring' }
  | { phase: 'error'; message: string };

/**
 * Shows a code and waits until the phone has confirmed it. The returned function ends the attempt;
 * nothing is shown after that, but an account that the core has taken by then is still reported:
 * the agent would otherwise go on paying with the former one's key.
 */
export function followWeChatSignIn(
  show: (state: QrState) => void,
  onAuthorized: (account: SignInSummary) => Promise<void>,
): () => void {
  let active = true;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function stop(): void {
    if (!active) return;
    active = false;
    clearTimeout(timer);
    void desktopBridge.orvaneWeChatCancel().catch(() => undefined);
  }

  function fail(message: string): void {
    if (!active) return;
    stop();
    show({ phase: 'error', message });
  }

  async function poll(image: string, expiresAt: number): Promise<void> {
    if (Date.now() >= expiresAt) return fail('二维码已过期');
    const attempt = await desktopBridge.orvaneWeChatPoll(true);
    if (attempt.status === 'authorized') {
      if (active) show({ phase: 'configuring' });
      return onAuthorized(attempt.account);
    }
    if (!active) return;
    switch (attempt.status) {
      case 'unlinked':
        return fail('暂时无法注册，请刷新二维码后重试');
      case 'expired':
        return fail('二维码已过期');
      case 'failed':
        return fail('微信登录未成功，请刷新后重试');
      default:
        show({ phase: attempt.status, image });
        pollLater(image, expiresAt);
    }
  }

  function pollLater(image: string, expiresAt: number): void {
    const delay = Math.min(POLL_STEP_MS, Math.max(0, expiresAt - Date.now()));
    timer = setTimeout(() => {
      poll(image, expiresAt).catch(() => fail('登录未完成，请检查网络后重试'));
    }, delay);
  }

  show({ phase: 'loading' });
  desktopBridge.orvaneWeChatStart().then(
    ({ image, expiresAt }) => {
      if (!active) return;
      show({ phase: 'pending', image });
      pollLater(image, expiresAt);
    },
    () => fail('暂时无法加载二维码，请稍后重试或使用密码登录'),
  );
  return stop;
}
