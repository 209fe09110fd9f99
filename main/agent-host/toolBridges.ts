import { randomBytes } from 'node:crypto';
import { chmodSync, mkdtempSync } from 'node:fs';
import { createServer, type Server, type Socket } from 'node:net';
import { app } from 'electron';
import { rmSync } from '../../agent-server/config/busyFiles.ts';
import { accountRevision } from '../cloud/accountSwitch.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { mainLog } from '../lib/log.ts';
import { isProven, makeNonce } from './bridgeProof.ts';
import { serveChannelsBridge } from './channelRequests.ts';
import { runAccountTool } from './knowledge/accountTools.ts';
import { searchKnowledge } from './knowledge/knowledgeCentre.ts';
import { knowledgeRequestHandler, type KnowledgeTools } from './knowledgeRequests.ts';
import { readVideo } from './videoAttachments.ts';

/**
 * The agent server's way back into the core: a local socket on which every connection carries one
 * request, proven with the bridge's secret.
 *
 *     core  → <nonce>\n
 *     agent → {"proof": HMAC-SHA256(secret, nonce + payload), "payload": "<JSON text>"}\n
 *     core  → <JSON answer>, end of connection
 *
 * Whatever is wrong with a request before it is proven ends the connection without a word.
 */
export type BridgeKind = 'knowledge' | 'channels';
/** `gaveUp` aborts when the agent server no longer waits for the answer. */
export type BridgeHandler = (request: unknown, gaveUp: AbortSignal) => Promise<unknown>;

const MOST_CONNECTIONS = 12;
const SMALL_REQUEST = 8_192;
const LONG_WORK_MS = 280_000;

const limits = {
  knowledge: { idleMs: 35_000, lineLength: 220_000 },
  channels: { idleMs: 155_000, lineLength: 80_000 },
};

const runningServers = new Set<Server>();

interface BridgeAddress {
  address: string;
  cleanUp: () => void;
}

function bridgeAddress(kind: BridgeKind): BridgeAddress {
  if (process.platform === 'win32') {
    const name = `orvane-${kind}-${randomBytes(24).toString('hex')}`;
    return { address: `\\\\.\\pipe\\${name}`, cleanUp: () => {} };
  }
  // The system's own folder for temporary files has a path too long for a socket on macOS.
  const folder = mkdtempSync(`/tmp/orvane-${kind}-`);
  const address = `${folder}/bridge.sock`;
  const cleanUp = () => ignoreFailure(() => rmSync(folder, { recursive: true }));
  try {
    chmodSync(folder, 0o700);
  } catch (error) {
    cleanUp();
    throw error;
  }
  return { address, cleanUp };
}

function ignoreFailure(work: () => void): void {
  try {
    work();
  } catch {
    // Already gone.
  }
}

/** Answers the bridge value for the agent server: address and secret, joined by "|". */
export async function startBridgeServer(kind: BridgeKind, handler: BridgeHandler): Promise<string> {
  const secret = randomBytes(32).toString('hex');
  const { address, cleanUp } = bridgeAddress(kind);
  // A client that closes its side after the request still gets its answer.
  const server = createServer({ allowHalfOpen: true }, (socket) =>
    serveConnection(socket, kind, secret, handler),
  );
  server.maxConnections = MOST_CONNECTIONS;
  try {
    await listen(server, address);
  } catch (error) {
    cleanUp();
    throw error;
  }
  runningServers.add(server);
  process.once('exit', cleanUp);
  server.once('close', () => {
    runningServers.delete(server);
    process.off('exit', cleanUp);
    cleanUp();
  });
  server.unref();
  return `${address}|${secret}`;
}

function listen(server: Server, address: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(address, () => {
      server.off('error', reject);
      server.on('error', (error) => mainLog.warn('Orvane tool bridge failed:', error));
      resolve();
    });
  });
}

function serveConnection(
  socket: Socket,
  kind: BridgeKind,
  secret: string,
  handler: BridgeHandler,
): void {
  const nonce = makeNonce();
  const hangUp = () => socket.destroy();
  let line = '';
  const receive = (piece: string) => {
    line += piece;
    if (line.length > limits[kind].lineLength) return void hangUp();
    if (!line.endsWith('\n')) return;
    const request = openFrame(line, nonce, secret);
    if (!request || !admit(socket, kind, line, request.value)) return void hangUp();
    const gaveUp = new AbortController();
    const giveUp = () => gaveUp.abort();
    // Reading on is how the end is noticed.
    socket.off('data', receive).off('end', hangUp).resume();
    socket.once('end', giveUp).once('close', giveUp);
    void answer(socket, handler(request.value, gaveUp.signal));
  };
  socket.setEncoding('utf8');
  socket.setTimeout(limits[kind].idleMs, hangUp);
  socket.on('error', hangUp);
  socket.on('end', hangUp);
  socket.on('data', receive);
  socket.write(`${nonce}\n`);
}

/** The request inside a frame, or null when the frame is malformed or not proven. */
function openFrame(line: string, nonce: string, secret: string): { value: unknown } | null {
  const frame = parseJson(line)?.value;
  if (!isObject(frame)) return null;
  const { proof, payload } = frame;
  if (typeof payload !== 'string') return null;
  return isProven(proof, secret, nonce, payload) ? parseJson(payload) : null;
}

function parseJson(text: string): { value: unknown } | null {
  try {
    return { value: JSON.parse(text) };
  } catch {
    return null;
  }
}

/** Only document edits may be large on the knowledge bridge, and some of its tools take long. */
function admit(socket: Socket, kind: BridgeKind, line: string, request: unknown): boolean {
  if (kind !== 'knowledge') return true;
  const method = isObject(request) ? request['method'] : null;
  const edits = method === 'enterprise_knowledge_edit';
  if (edits || method === 'video_read') socket.setTimeout(LONG_WORK_MS);
  return edits || line.length <= SMALL_REQUEST;
}

async function answer(socket: Socket, work: Promise<unknown>): Promise<void> {
  const reply = await work.catch((error: unknown) => {
    const message = error instanceof Error ? error.message : '';
    return { error: message || '检索失败。' };
  });
  socket.end(JSON.stringify(reply));
}

const knowledgeTools: KnowledgeTools = {
  search: searchKnowledge,
  video: readVideo,
  revision: accountRevision,
  request: runAccountTool,
};

export function serveKnowledgeBridge(tools: KnowledgeTools): Promise<string> {
  return startBridgeServer('knowledge', knowledgeRequestHandler(tools));
}

const startedBridges = new Map<BridgeKind, Promise<string>>();

/** One start for the whole run; a failed one is forgotten, so that the next window tries again. */
function startOnce(kind: BridgeKind, name: string, start: () => Promise<string>): Promise<string> {
  const isReleasedHere = process.platform === 'win32' || process.platform === 'darwin';
  if (!isReleasedHere && app.isPackaged) return Promise.resolve('');
  const started = startedBridges.get(kind);
  if (started) return started;
  const starting = start().catch((error: unknown) => {
    startedBridges.delete(kind);
    mainLog.warn(`Orvane ${name} bridge could not start`, error);
    return '';
  });
  startedBridges.set(kind, starting);
  return starting;
}

/** The value for `ORVANE_KNOWLEDGE_BRIDGE`; empty where there is no bridge. */
export function startKnowledgeBridge(): Promise<string> {
  return startOnce('knowledge', 'knowledge', () => serveKnowledgeBridge(knowledgeTools));
}

/** The value for `ORVANE_CHANNELS_BRIDGE`; empty where there is no bridge. */
export function startChannelsBridge(): Promise<string> {
  return startOnce('channels', 'channel', () =>
    startBridgeServer('channels', serveChannelsBridge()),
  );
}

export function closeBridgeServers(): void {
  for (const server of runningServers) server.close();
}
