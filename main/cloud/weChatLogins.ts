/*
 * Keeps one QR sign-in for each window, from loading the code to handing the service's answer to
 * the commit callback. `start` stores an attempt and returns the image with its expiry; the window
 * then calls `poll` until the status is final. Both hold on to the attempt object they began with,
 * whose abort signal tells them after a wait whether `#end` has run meanwhile.
 */
import type { SignInSummary, WeChatAttempt, WeChatAttemptState } from '../../shared/account.ts';
import {
  fetchWeChatQrImage,
  pollWeChatLogin,
  type SignInResult,
  startWeChatLogin,
} from './signIn.ts';

/**
 * Caps the `expiresIn` of the service: 900 still ends after 600 seconds, while 120 stays 120.
 */
const LONGEST_ATTEMPT_S = 600;

interface Attempt {
  deviceId: string;
  abort: AbortController;
  polling: boolean;
  /** Both are set once the code can be shown. */
  ticket?: string;
  expiresAt?: number;
  timer?: NodeJS.Timeout;
}

type Commit = (result: SignInResult, signal: AbortSignal) => Promise<SignInSummary>;

/** The QR sign-ins in progress, at most one for each window. */
export class WeChatLoginAttempts {
  readonly #attempts = new Map<number, Attempt>();
  readonly #commit: Commit;

  constructor(commit: Commit) {
    this.#commit = commit;
  }

  async start(windowId: number, deviceId: string): Promise<WeChatAttempt> {
    this.cancel(windowId);
    const attempt: Attempt = { deviceId, abort: new AbortController(), polling: false };
    this.#attempts.set(windowId, attempt);
    const { signal } = attempt.abort;
    try {
      const { ticket, qrUrl, expiresIn } = await startWeChatLogin(deviceId, signal);
      signal.throwIfAborted();
      const lifetimeMs = Math.min(expiresIn, LONGEST_ATTEMPT_S) * 1_000;
      const expiresAt = Date.now() + lifetimeMs;
      attempt.expiresAt = expiresAt;
      // Runs before the image is fetched, so loading counts towards the lifetime. If it fires
      // during the fetch, the aborted signal makes `start` reject.
      attempt.timer = setTimeout(() => this.#end(windowId, attempt), lifetimeMs);
      const image = await fetchWeChatQrImage(qrUrl, ticket, signal);
      signal.throwIfAborted();
      // Set last, because `poll` answers 'expired' as long as the ticket is missing.
      attempt.ticket = ticket;
      return { image, expiresAt };
    } catch (error) {
      this.#end(windowId, attempt);
      throw new Error('微信二维码加载失败', { cause: error });
    }
  }

  async poll(windowId: number, register: boolean): Promise<WeChatAttemptState> {
    const attempt = this.#attempts.get(windowId);
    if (!attempt?.ticket || !attempt.expiresAt) return { status: 'expired' };
    if (Date.now() >= attempt.expiresAt) {
      this.#end(windowId, attempt);
      return { status: 'expired' };
    }
    // A poll that overlaps a running one sends no second request for the same ticket.
    if (attempt.polling) return { status: 'pending' };
    attempt.polling = true;
    const { signal } = attempt.abort;
    try {
      const answer = await pollWeChatLogin(attempt.ticket, attempt.deviceId, signal, register);
      if (signal.aborted) return { status: 'expired' };
      if (typeof answer === 'string') {
        if (answer === 'expired') this.#end(windowId, attempt);
        return { status: answer };
      }
      // Otherwise the timer could abort the signal while the commit is still running.
      clearTimeout(attempt.timer);
      const account = await this.#commit(answer, signal);
      this.#end(windowId, attempt);
      return { status: 'authorized', account };
    } catch {
      // An abort makes the pending request reject too, and that is an ended attempt, not a failed
      // one.
      if (signal.aborted) return { status: 'expired' };
      this.#end(windowId, attempt);
      return { status: 'failed' };
    } finally {
      attempt.polling = false;
    }
  }

  cancel(windowId: number): void {
    const attempt = this.#attempts.get(windowId);
    if (attempt) this.#end(windowId, attempt);
  }

  cancelAll(): void {
    for (const windowId of this.#attempts.keys()) this.cancel(windowId);
  }

  /**
   * May run more than once for the same attempt: clearing, aborting and deleting again change
   * nothing.
   */
  #end(windowId: number, attempt: Attempt): void {
    clearTimeout(attempt.timer);
    attempt.abort.abort();
    // A newer attempt of the same window stays.
    if (this.#attempts.get(windowId) === attempt) this.#attempts.delete(windowId);
  }
}
