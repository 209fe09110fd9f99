import { createHmac, randomBytes } from 'node:crypto';
import { connect } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { coreBridge } from '../config/coreBridges.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { type JsonObject, messageOf } from '../contracts.ts';

const BUSY_PAUSE_MS = 50;
const LONGEST_BUSY_PAUSE_MS = 1_000;
const REGISTER_LIMIT_MS = 120_000;
/** How a bridge that serves all the connections it can turns one more away. */
const BUSY_CODES = new Set<unknown>(['EAGAIN', 'EBUSY', 'ECONNRESET', 'EPIPE']);

export const channelsBridge = (): string => coreBridge('ORVANE_CHANNELS_BRIDGE');

/** The core may have done what it was asked; nobody knows. */
export class LostAnswerError extends Error {
  override readonly name = 'LostAnswerError';
}

/**
 * One connection: the core's nonce, the proven request, the answer. Null when the bridge was too
 * busy to hear the request, which then has done nothing.
 */
async function exchange(
  bridge: string,
  payload: string,
  signal: AbortSignal,
): Promise<string | null> {
  const [path = '', secret = ''] = bridge.split('|');
  const socket = connect({ path, signal }).setEncoding('utf8');
  let received = '';
  let isSent = false;
  try {
    for await (const piece of socket as AsyncIterable<string>) {
      received += piece;
      if (isSent || !received.endsWith('\n')) continue;
      const proof = createHmac('sha256', secret).update(received.trim() + payload);
      socket.write(`${JSON.stringify({ proof: proof.digest('hex'), payload })}\n`);
      [received, isSent] = ['', true];
    }
  } catch (error) {
    signal.throwIfAborted();
    if (isSent) return '';
    if (isObject(error) && BUSY_CODES.has(error['code'])) return null;
    throw new Error('无法连接 Orvane，请重新启动应用。', { cause: error });
  }
  return isSent ? received : null;
}

function readAnswer(text: string): JsonObject {
  try {
    const answer: unknown = JSON.parse(text);
    if (isObject(answer)) return answer;
  } catch {
    // The core drops a request that is too long or takes too long without a word.
  }
  throw new LostAnswerError('没有收到 Orvane 的应答。');
}

/** `bridge` is its address and its secret, joined by "|". The core's refusal is thrown. */
export async function askBridge(bridge: string, request: unknown, signal: AbortSignal) {
  const payload = JSON.stringify(request);
  for (let pauseMs = BUSY_PAUSE_MS; ; pauseMs = Math.min(pauseMs * 2, LONGEST_BUSY_PAUSE_MS)) {
    const text = await exchange(bridge, payload, signal);
    if (text !== null) {
      const answer = readAnswer(text);
      if (typeof answer['error'] === 'string') throw new Error(answer['error']);
      return answer;
    }
    await sleep(pauseMs, undefined, { signal });
  }
}

/** Waits for an answer no longer than the extension's record allows. */
export async function withinLimit<T>(
  limitSeconds: number,
  stopped: AbortSignal,
  ask: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const limit = AbortSignal.timeout(limitSeconds * 1_000);
  try {
    return await ask(AbortSignal.any([stopped, limit]));
  } catch (error) {
    if (stopped.aborted) throw new LostAnswerError('已停止，没有执行完。', { cause: error });
    throw limit.aborted ? new LostAnswerError(`${limitSeconds} 秒内没有应答。`) : error;
  }
}

/** The core remembers only so many ids: a new one for each chat would push out those in use. */
const freeIds: string[] = [];

/**
 * A session's way to the tools of the core. It registers at once, and again with each message of the
 * user, which binds it to the account that is signed in then; nobody waits for that before the first
 * request.
 */
export class BridgeClient {
  readonly #bridge: string;
  #id: string | undefined;
  #registered: Promise<string> | undefined;

  constructor(bridge: string) {
    this.#bridge = bridge;
    this.#register().catch(() => undefined);
  }

  #register(): Promise<string> {
    if (this.#registered) return this.#registered;
    const client = (this.#id ??= freeIds.pop() ?? randomBytes(24).toString('hex'));
    const limit = AbortSignal.timeout(REGISTER_LIMIT_MS);
    const registered = askBridge(this.#bridge, { client, method: 'register' }, limit).then(
      () => client,
      (error: unknown) => {
        if (this.#registered === registered) this.#registered = undefined;
        // What was to follow has not been asked yet.
        throw new Error(messageOf(error), { cause: error });
      },
    );
    this.#registered = registered;
    return registered;
  }

  async request(method: string, args: JsonObject, signal: AbortSignal): Promise<unknown> {
    const client = await this.#register();
    return (await askBridge(this.#bridge, { client, method, args }, signal))['result'];
  }

  /** Binds it to the account that is signed in by now. */
  renew(): void {
    this.#registered = undefined;
    this.#register().catch(() => undefined);
  }

  /** A later request registers anew. */
  release(): Promise<void> {
    if (this.#id) freeIds.push(this.#id);
    this.#id = undefined;
    this.#registered = undefined;
    return Promise.resolve();
  }
}
