/**
 * The accounts of the current space and which of them a chat is about. The panel that shows them is
 * installed for each space on this computer; without it nothing is read.
 */
import { useEffect, useSyncExternalStore } from 'react';
import { type AccountState, accountState } from '../../account/panel/accountState.ts';
import { appEvents, listenAppEvent, sendAppEvent } from '../../agent/appEvents.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';
import { scopeOf } from '../../team/teamScope.ts';
import { loadAccountDirectory, type OpsDirectory, type OpsSpace } from './accountDirectory.ts';
import { buildReferenceAccountPrompt, isUsableAccount, type OpsAccountRow } from './opsAccounts.ts';
import { removeText, storeText } from '../../lib/localTexts.ts';

export interface OpsStoreState {
  /** Null when nobody is signed in or the space that pays is blocked, undefined until that is known. */
  readonly space: OpsSpace | null | undefined;
  readonly installed: boolean;
  readonly loading: boolean;
  readonly directory?: OpsDirectory;
  /** The account that each chat is about, as it was last known, by the chat's session. */
  readonly targets: ReadonlyMap<string, OpsAccountRow>;
  /** Why the space is not known, or the panel could not be installed. */
  readonly error?: string | undefined;
}

const INSTALLED_KEY = 'orvane:ops-panel:v1:';
const REFRESH_MS = 60_000;
const OPEN_LIMIT_MS = 30_000;

const empty = { loading: false, targets: new Map<string, OpsAccountRow>() };
const state = createStore<OpsStoreState>({ ...empty, space: undefined, installed: false });
const change = (part: Partial<OpsStoreState>) => state.set({ ...state.get(), ...part });
/** Whatever changes the space or the panel drops the answers under way. */
const ask = latestOnly();

function findSpace({ profile, expired }: AccountState): OpsSpace | null | undefined {
  if (profile === undefined && !expired) return undefined;
  const scope = scopeOf(profile);
  if (!profile || !scope) return null;
  const teamId = profile.billing?.teamId ?? null;
  const name = teamId === null ? '个人空间' : (profile.billing?.name ?? '');
  return { username: profile.username, teamId, key: scope.scope, name };
}

function isInstalledFor(space: OpsSpace | null | undefined): boolean {
  if (!space) return false;
  try {
    return localStorage.getItem(INSTALLED_KEY + space.key) === '1';
  } catch {
    return false;
  }
}

/** The panels that show the accounts. */
let viewers = 0;

/**
 * One lost answer must not leave a chat without its account, or the agent might take another one: it
 * goes only when its own area was read and no longer has it.
 */
function keepTargets(
  targets: OpsStoreState['targets'],
  { accounts, errors }: OpsDirectory,
): OpsStoreState['targets'] {
  const kept = [...targets].flatMap(([sessionId, known]): [string, OpsAccountRow][] => {
    const row = accounts.find(({ key }) => key === known.key);
    if (row && isUsableAccount(row)) return [[sessionId, row]];
    const isUnknown = row?.status === '待核验' && errors.includes('启用状态');
    return isUnknown ? [[sessionId, known]] : [];
  });
  return new Map(kept);
}

/** Reads the accounts anew if anybody needs them. Those on the screen stay until then. */
export async function refreshOpsStore(): Promise<void> {
  const { space, installed, targets, directory: former } = state.get();
  if (!space || !installed || (viewers === 0 && targets.size === 0)) return;
  const isLatest = ask();
  change({ loading: true, error: undefined });
  const directory = await loadAccountDirectory(space, former?.read);
  if (!isLatest()) return;
  change({ loading: false, directory, targets: keepTargets(state.get().targets, directory) });
}

const nameOf = ({ space, installed }: Pick<OpsStoreState, 'space' | 'installed'>): string =>
  JSON.stringify([space?.username, space?.key, installed]);

/** Nothing of a former space or account stays. */
function followSpace(): void {
  const account = accountState.get();
  const space = findSpace(account);
  const installed = isInstalledFor(space);
  const isUnreadable = account.profile === undefined && account.expired;
  const error = isUnreadable ? '暂时无法确认当前空间，请刷新。' : undefined;
  const former = state.get();
  if (nameOf({ space, installed }) !== nameOf(former)) {
    ask();
    state.set({ ...empty, space, installed, error });
    void refreshOpsStore();
  } else if (JSON.stringify(space) !== JSON.stringify(former.space) || (error && !former.error)) {
    change({ space, error });
  }
}

function startWatching(): () => void {
  const refresh = () => void refreshOpsStore();
  const followStorage = ({ key }: StorageEvent) => {
    if (key === null || key.startsWith(INSTALLED_KEY)) followSpace();
  };
  const timer = setInterval(() => document.hidden || refresh(), REFRESH_MS);
  window.addEventListener('focus', refresh);
  window.addEventListener('storage', followStorage);
  const stops = [
    accountState.subscribe(followSpace),
    listenAppEvent(appEvents.BILLING_CHANGED, refresh),
    listenAppEvent(appEvents.CHANNEL_ACCOUNT_CHANGED, refresh),
    listenAppEvent(appEvents.CONNECTOR_PREFERENCE_CHANGED, refresh),
  ];
  followSpace();
  refresh();
  return () => {
    ask();
    change({ loading: false });
    clearInterval(timer);
    window.removeEventListener('focus', refresh);
    window.removeEventListener('storage', followStorage);
    stops.forEach((stop) => stop());
  };
}

const listeners = new Set<() => void>();
let stopWatching = () => {};

/** The state follows the world while somebody listens. Returns the function that ends it. */
export function subscribeOpsStore(listener: () => void): () => void {
  if (listeners.size === 0) stopWatching = startWatching();
  listeners.add(listener);
  const stop = state.subscribe(listener);
  return () => {
    stop();
    listeners.delete(listener);
    if (listeners.size === 0) stopWatching();
  };
}

export const useOpsStore = (): OpsStoreState => useSyncExternalStore(subscribeOpsStore, state.get);

/** The state for a panel that shows the accounts. */
export function useOpsDirectory(): OpsStoreState {
  useEffect(() => {
    viewers += 1;
    if (viewers === 1) void refreshOpsStore();
    return () => {
      viewers -= 1;
    };
  }, []);
  return useOpsStore();
}

export const useAccountPanelInstalled = (): boolean =>
  useSyncExternalStore(subscribeOpsStore, () => state.get().installed);

/** What the agent is told of the account that a chat is about; empty without one. */
export function readAccountPrompt(sessionId: string | null): string {
  const row = sessionId && state.get().targets.get(sessionId);
  return row ? buildReferenceAccountPrompt(row) : '';
}

const isCurrent = ({ key }: OpsSpace): boolean => state.get().space?.key === key;

/** The accounts stay authorised when their panel goes. */
export function setOpsPanelInstalled(space: OpsSpace, installed: boolean): void {
  if (!isCurrent(space)) return;
  try {
    if (installed) storeText(INSTALLED_KEY + space.key, '1');
    else removeText(INSTALLED_KEY + space.key);
  } catch {
    return change({ error: '无法保存面板设置，请检查本机存储。' });
  }
  openRequest = undefined;
  change({ error: undefined });
  followSpace();
}

/** Makes an account that can be used the one that a chat is about; without a key, none. */
export function setReferenceAccount(space: OpsSpace, sessionId: string, key?: string): void {
  const { installed, directory, targets } = state.get();
  if (!installed || !isCurrent(space) || !sessionId) return;
  const next = new Map(targets);
  if (key === undefined) {
    next.delete(sessionId);
  } else {
    const row = directory?.accounts.find((account) => account.key === key);
    if (!row || !isUsableAccount(row)) return;
    next.set(sessionId, row);
  }
  change({ targets: next });
}

interface OpenRequest {
  readonly sessionId: string;
  readonly spaceKey: string;
  readonly deadlineMs: number;
}

let openRequest: OpenRequest | undefined;

/** Asks the chat to show the panel, now or as soon as it is there. */
export function openAccountPanelFor({ key }: OpsSpace, sessionId: string): void {
  openRequest = { sessionId, spaceKey: key, deadlineMs: Date.now() + OPEN_LIMIT_MS };
  sendAppEvent(appEvents.ACCOUNT_PANEL_OPEN);
}

/** Whether the chat was asked to; true only once. */
export function consumeAccountPanelOpen(sessionId: string): boolean {
  const { installed, space } = state.get();
  if (!installed || openRequest?.sessionId !== sessionId) return false;
  if (openRequest.spaceKey !== space?.key || Date.now() > openRequest.deadlineMs) return false;
  openRequest = undefined;
  return true;
}
