import { useEffect, useMemo } from 'react';
import {
  type ChannelAccount,
  type ChannelAccounts,
  loadChannelAccounts,
} from '../../../shared/channelAccounts.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore, useStore } from '../../lib/store.ts';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { notifyChannelAccountsChanged } from './connectors.ts';

const RELOAD_MS = 90_000;
/** After this time an account is asked again whether it still works. */
const STALE_MS = 900_000;
const MOST_CHECKS = 3;

export const channelStateLabels: Readonly<Record<ChannelAccount['state'], string>> = {
  connected: '已连接',
  expired: '授权失效',
  revoked: '已撤销',
};

interface DirectoryState extends ChannelAccounts {
  readonly loading: boolean;
}

export interface ChannelDirectory extends DirectoryState {
  readonly reload: () => void;
}

function checkOf({ platform, authorization }: ChannelAccount): string {
  if (authorization === 'scan') return 'scanVerify';
  return platform === 'wechat' ? 'wechatVerify' : 'wecomVerify';
}

const statesOf = ({ accounts }: ChannelAccounts): string =>
  accounts.map(({ key, state }) => `${key} ${state}`).join('\n');

/** The channel accounts of one user, kept fresh while it is open. Without `request` it is idle. */
export function createChannelDirectory(request: WorkbenchRequester | undefined) {
  const state = createStore<DirectoryState>({ accounts: [], loading: true, incomplete: false });
  const ask = latestOnly();
  /** When each account was last asked, in milliseconds. */
  const asked = new Map<string, number>();

  function takeStale({ accounts }: ChannelAccounts): ChannelAccount[] {
    const now = Date.now();
    const isStale = ({ key, state: known, verified = 0 }: ChannelAccount) =>
      known === 'connected' && now - Math.max(verified * 1_000, asked.get(key) ?? 0) >= STALE_MS;
    const stale = accounts.filter(isStale).slice(0, MOST_CHECKS);
    stale.forEach(({ key }) => asked.set(key, now));
    return stale;
  }

  /** A newer load, or the end, gives up this one. */
  async function load(from: WorkbenchRequester): Promise<void> {
    const isLatest = ask();
    state.set({ ...state.get(), loading: true });
    const loaded = await loadChannelAccounts(from, state.get().accounts);
    if (!isLatest()) return;
    state.set({ ...loaded, loading: false });

    const stale = takeStale(loaded);
    for (const account of stale) {
      const { platform, account: id } = account;
      // The core has noted what it learned, so a failure needs no word here.
      await from(checkOf(account), { platform, account: id }).catch(() => undefined);
      if (!isLatest()) return;
    }
    if (stale.length === 0) return;
    const checked = await loadChannelAccounts(from, loaded.accounts);
    if (!isLatest()) return;
    state.set({ ...checked, loading: false });
    // Other screens still show as connected what has just turned out to have expired.
    if (!checked.incomplete && statesOf(checked) !== statesOf(loaded)) {
      notifyChannelAccountsChanged();
    }
  }

  const reload = () => {
    if (request) void load(request);
  };

  return {
    state,
    reload,
    /** The returned function ends it. */
    open(): () => void {
      if (!request) return () => {};
      const timer = setInterval(reload, RELOAD_MS);
      const stopListening = listenAppEvent(appEvents.CHANNEL_ACCOUNT_CHANGED, reload);
      reload();
      return () => {
        clearInterval(timer);
        stopListening();
        ask();
      };
    },
  };
}

/** `request` must keep its identity. */
export function useChannelAccounts(request: WorkbenchRequester | undefined): ChannelDirectory {
  const directory = useMemo(() => createChannelDirectory(request), [request]);
  useEffect(() => directory.open(), [directory]);
  return { ...useStore(directory.state), reload: directory.reload };
}
