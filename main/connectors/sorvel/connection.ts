/**
 * The one connection to a Sorvel site. It belongs to an account of ours, is kept sealed on this
 * computer, and serves the agent over a local pipe until another one takes its place.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { hash, randomBytes } from 'node:crypto';
import type { SorvelInfo } from '../../../shared/account.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { SerialQueue } from '../../lib/serialQueue.ts';
import { confirmWithin } from '../confirmWithin.ts';
import { readPausedConnectors } from '../connectorPreferences.ts';
import { chooseModelOption } from './chooserWindow.ts';
import { type SorvelClientHooks, SorvelError } from './contracts.ts';
import { SorvelMcpClient } from './mcpClient.ts';
import { openSorvelPipe, type SorvelPipe } from './pipe.ts';
import { runLegacySorvelTool } from './restTools.ts';
import { defaultSorvelSite, normalizeSorvelSite } from './sites.ts';
import {
  connectionStoreName,
  deleteSorvelStore,
  readSorvelOrders,
  readSorvelStore,
  requireSorvelStorage,
  runsSorvel,
  writeSorvelStore,
} from './stores.ts';

export interface SorvelBinding {
  key: string;
  site: string;
  /** Names the pipe and proves what is asked over it. */
  secret: string;
  owner: string;
}

/** Compared by identity: the same key connected again is another connection. */
export interface SorvelConnection {
  binding: SorvelBinding;
  mcp: SorvelMcpClient;
}

interface OpenConnection extends SorvelConnection {
  pipe: SorvelPipe;
}

const BINDING = 'sorvel-binding';
const CONSENT_MS = 120_000;

interface Caller {
  /** Nothing is sent or answered once it fails. */
  isLive?: () => boolean;
  /** Withdraws what the user is asked. What has been sent by then is still recorded. */
  gaveUp?: AbortSignal;
}

let live: OpenConnection | undefined;
let generation = 0;
const queue = new SerialQueue();
const callScope = new AsyncLocalStorage<Caller>();
const closeListeners = new Set<() => void>();

export const currentSorvelConnection = (): SorvelConnection | undefined => live;

/** Counts what ends the work that began before: each connect, disconnect and sign-in. */
export const sorvelGeneration = (): number => generation;

/** All that opens a connection or changes its files runs here, one after the other. */
export const runSorvelSerially = <T>(job: () => T | Promise<T>): Promise<T> => queue.add(job);

/** The connection serves `work` only as long as `isLive` holds. */
export const withinSorvelCall = <T>(isLive: () => boolean, work: () => T): T =>
  callScope.run({ isLive }, work);

/** Listeners drop what they have kept of a connection. */
export const onSorvelClosed = (listener: () => void): void => void closeListeners.add(listener);

export async function isSorvelPaused(owner: string): Promise<boolean> {
  return (await readPausedConnectors(owner)).includes('sorvel');
}

async function approve(owner: string, message: string, detail: string): Promise<boolean> {
  const consent = { title: 'Orvane · Sorvel', message, detail, agree: '确认提交' };
  const agreed = await confirmWithin(consent, callScope.getStore()?.gaveUp, CONSENT_MS);
  return agreed && !(await isSorvelPaused(owner));
}

/** With `verifiesNow` the site must accept the key. */
async function openConnection(
  binding: SorvelBinding,
  isActive: () => boolean,
  verifiesNow: boolean,
): Promise<OpenConnection> {
  const { key, site, owner, secret } = binding;
  const isLive = () => live?.binding === binding;
  let isOpening = verifiesNow;
  const hooksFor = (store: string): SorvelClientHooks => ({
    chooseVideo: (request) => chooseModelOption(request, callScope.getStore()?.gaveUp),
    active: () => (isOpening ? isActive() : isLive() && (callScope.getStore()?.isLive?.() ?? true)),
    isWanted: () => !callScope.getStore()?.gaveUp?.aborted,
    save: (records) => writeSorvelStore(store, records),
    approve: (message, detail) => approve(owner, message, detail),
  });
  const restStore = `sorvel-orders-${hash('sha256', key)}`;
  const runRestTool = runLegacySorvelTool(
    key,
    await readSorvelOrders(restStore),
    hooksFor(restStore),
  );
  const mcpStore = connectionStoreName('sorvel-mcp', binding);
  const mcp = new SorvelMcpClient(site, key, await readSorvelOrders(mcpStore), hooksFor(mcpStore));
  try {
    if (verifiesNow) await mcp.catalog();
  } finally {
    isOpening = false;
    // A changed account is the reason, whatever else went wrong.
    assertSameAccount(isActive);
  }
  const callTool = async (name: string, args: unknown): Promise<string> => {
    if (name === '__mcp_catalog' || name.startsWith('sorvel_')) return mcp.invoke(name, args);
    if (site !== defaultSorvelSite) {
      throw new SorvelError('请新建Sorvel会话，使用当前站点的工具。');
    }
    if (!isObject(args)) throw new SorvelError('Sorvel工具参数无效。');
    return runRestTool(name, args);
  };
  const pipe = await openSorvelPipe(secret, {
    isLive,
    isPaused: () => isSorvelPaused(owner),
    callTool: (name, args, gaveUp) => callScope.run({ gaveUp }, () => callTool(name, args)),
  });
  return { binding, mcp, pipe };
}

function assertSameAccount(isActive: () => boolean): void {
  if (!isActive()) throw new Error('账号已切换，请重新连接');
}

/** Puts the connection in the place of the former one. */
async function activate(
  binding: SorvelBinding,
  isActive: () => boolean,
  stores: boolean,
): Promise<void> {
  const opened = await openConnection(binding, isActive, stores);
  try {
    assertSameAccount(isActive);
    if (stores) {
      await writeSorvelStore(BINDING, binding);
      if (!isActive()) await deleteSorvelStore(BINDING);
      assertSameAccount(isActive);
    }
    closeConnection();
    live = opened;
  } catch (error) {
    opened.pipe.close();
    throw error;
  }
}

/** Calls in progress get no answer any more. */
function closeConnection(): void {
  live?.pipe.close();
  live = undefined;
  for (const listener of closeListeners) listener();
}

/** Answers the secret with which the agent reaches the connection. */
export async function connectSorvel(
  apiKey: unknown,
  owner: string,
  site?: unknown,
  isActive: () => boolean = () => true,
): Promise<string> {
  requireSorvelStorage();
  if (!owner || typeof apiKey !== 'string' || !/^[!-~]{12,500}$/.test(apiKey)) {
    throw new Error('请填写有效的Sorvel API Key');
  }
  const origin = normalizeSorvelSite(site);
  const own = ++generation;
  const secret = randomBytes(32).toString('hex');
  const binding = { key: apiKey, site: origin, secret, owner };
  await runSorvelSerially(() => activate(binding, () => own === generation && isActive(), true));
  return secret;
}

function isBinding(value: unknown): value is SorvelBinding {
  if (!isObject(value)) return false;
  return ['key', 'site', 'secret', 'owner'].every((name) => typeof value[name] === 'string');
}

/** Whether the owner's connection is live, opened again from its file when needed. */
export async function restoreSorvelBinding(owner: string): Promise<boolean> {
  if (!runsSorvel()) return false;
  const own = generation;
  return runSorvelSerially(async () => {
    if (own !== generation) return false;
    if (!live) {
      const stored = await readSorvelStore(BINDING);
      if (!isBinding(stored) || stored.owner !== owner) return false;
      const binding = { ...stored, site: normalizeSorvelSite(stored.site) };
      const isCurrent = () => own === generation;
      await activate(binding, isCurrent, false).catch((error: unknown) => {
        // Overtaken by a sign-in or a new connection, which is no failure of this one.
        if (isCurrent()) throw error;
      });
    }
    return live?.binding.owner === owner;
  });
}

export async function getSorvelInfo(owner: string): Promise<SorvelInfo> {
  const isConnected = await restoreSorvelBinding(owner);
  const mcp = live?.mcp;
  if (!isConnected || !mcp) throw new Error('请先连接Sorvel。');
  const { brand, tools } = await mcp.catalog();
  if (live?.mcp !== mcp) throw new Error('连接状态已变化，请重试');
  return { site: mcp.site, brand, toolCount: tools.length };
}

/** What was ordered stays on record. */
export async function disconnectSorvel(): Promise<void> {
  generation += 1;
  closeConnection();
  await runSorvelSerially(() => deleteSorvelStore(BINDING));
}

/** Leaves nothing of another account's connection to the one that signs in. */
export async function dropForeignSorvelBinding(owner: string): Promise<void> {
  if (!runsSorvel()) return;
  generation += 1;
  if (live && live.binding.owner !== owner) closeConnection();
  await runSorvelSerially(async () => {
    // A record that nobody can read, such as that of another computer, must not keep anybody out.
    const stored = await readSorvelStore(BINDING).catch(() => null);
    if (stored === undefined || (isBinding(stored) && stored.owner === owner)) return;
    await deleteSorvelStore(BINDING);
  });
}
