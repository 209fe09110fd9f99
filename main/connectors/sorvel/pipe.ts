import { hash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Socket } from 'node:net';
import { sorvelPipePath } from '../../../shared/sorvel.ts';
import { isProven, makeNonce } from '../../agent-host/bridgeProof.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { mainLog } from '../../lib/log.ts';
import { SorvelError } from './contracts.ts';

const MOST_CONNECTIONS = 12;
const IDLE_MS = 530_000;
const LONGEST_REQUEST = 1_052_672;

/** The first word that a refusal has tells the agent what kind of refusal it is. */
const reasons: readonly (readonly [RegExp, string])[] = [
  [/取消/, 'cancelled'],
  [/暂停/, 'paused'],
  [/显卡|算力/, 'gpu'],
  [/驱动|工作流|数字人/, 'human'],
  [/余额不足/, 'balance'],
  [/报价|计价/, 'quote'],
  [/选模|视频|分辨率/, 'video'],
  [/过期/, 'expired'],
];

interface PipeTools {
  /** Once it fails, nobody gets an answer any more. */
  isLive: () => boolean;
  isPaused: () => Promise<boolean>;
  /** `gaveUp` aborts when the agent no longer waits. */
  callTool: (name: string, args: unknown, gaveUp: AbortSignal) => Promise<string>;
}

export interface SorvelPipe {
  /** Takes no further connections. */
  close: () => void;
}

/**
 * Serves the agent's calls, one for each connection. The frame is that of the tool bridges, but a
 * request that cannot be read is answered with an error.
 */
export async function openSorvelPipe(secret: string, tools: PipeTools): Promise<SorvelPipe> {
  const server = createServer({ allowHalfOpen: true }, (socket) => serve(socket, secret, tools));
  server.maxConnections = MOST_CONNECTIONS;
  server.listen(sorvelPipePath(hash('sha256', secret), process.platform));
  await once(server, 'listening');
  server.on('error', (error) => mainLog.warn('The Sorvel pipe failed:', error));
  server.unref();
  return { close: () => void server.close() };
}

function serve(socket: Socket, secret: string, tools: PipeTools): void {
  const nonce = makeNonce();
  const hangUp = () => void socket.destroy();
  let received = '';
  const receive = (piece: string) => {
    received += piece;
    if (received.length > LONGEST_REQUEST) return hangUp();
    if (!received.includes('\n')) return;
    const gaveUp = new AbortController();
    const giveUp = () => gaveUp.abort();
    // Reading on is how the end is noticed.
    socket.off('data', receive).off('end', hangUp).resume();
    socket.once('end', giveUp).once('close', giveUp);
    void answer(received, { secret, nonce }, tools, gaveUp.signal).then((reply) => {
      if (reply) socket.end(JSON.stringify(reply));
      else hangUp();
    });
  };
  socket.setEncoding('utf8');
  socket.setTimeout(IDLE_MS, hangUp);
  socket.on('error', hangUp);
  socket.on('end', hangUp);
  socket.on('data', receive);
  socket.write(`${nonce}\n`);
}

/** Answers nothing when the request is not proven, or the connection has ended. */
async function answer(
  request: string,
  { secret, nonce }: { secret: string; nonce: string },
  { isLive, isPaused, callTool }: PipeTools,
  gaveUp: AbortSignal,
): Promise<object | undefined> {
  try {
    const { proof, payload } = readRecord(request);
    if (typeof payload !== 'string' || !isProven(proof, secret, nonce, payload)) return undefined;
    if (!isLive()) return undefined;
    const { name, args } = readRecord(payload);
    if (await isPaused()) throw new SorvelError('Sorvel已暂停，请在连接器菜单中打开开关。');
    if (!isLive()) return undefined;
    const result = await callTool(String(name), args, gaveUp);
    return isLive() ? { result } : undefined;
  } catch (error) {
    if (!(error instanceof SorvelError)) return { error: 'Sorvel连接异常，请核对任务状态。' };
    const reason = reasons.find(([words]) => words.test(error.message))?.[1];
    return { error: error.message, reason };
  }
}

function readRecord(text: string) {
  const value: unknown = JSON.parse(text);
  if (!isObject(value)) throw new SyntaxError('A request must be an object.');
  return value;
}
