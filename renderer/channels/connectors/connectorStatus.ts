/*
 * Gathers the state of each connector from several independent services into one status and lays
 * the account's pauses over it. A refresh reads the profile first, then asks all sources at once
 * and merges each answer as it arrives, so a slow or failing service holds up no other. States and
 * pauses are kept apart and combined only when shown, which lets either change alone. `latestOnly`
 * guards each round of reading: a newer round, or the end, makes late answers count for nothing.
 * The two hooks tie these followers to the life of a component.
 */
import { useEffect, useState } from 'react';
import { type ChannelPlatform, loadChannelAccounts } from '../../../shared/channelAccounts.ts';
import type { ConnectorId } from '../../../shared/connectorCatalog.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { z } from '../../agent/records/zod.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createWorkbenchRequester, type WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { parsePausedConnectors } from './connectors.ts';

/** `paused`: connected, but the account keeps it from the agent. */
export type ConnectorState = 'connected' | 'expired' | 'paused';

/** A connector without a state is not connected. */
export type ConnectorStatus = Readonly<Partial<Record<ConnectorId, ConnectorState | undefined>>>;

const officeStates = z.record(z.string(), z.object({ state: z.string() }));
const archiveState = z.object({ configured: z.boolean().optional() });

/** What each service knows of its connectors. One that cannot answer changes nothing. */
const sources: readonly ((request: WorkbenchRequester) => Promise<ConnectorStatus>)[] = [
  async (request) => {
    const providers = officeStates.parse(await request('officeStatus'));
    // The order of the states decides, not that of the names: with `kdocs` expired and `wps365`
    // connected the result is connected. Other states, such as connecting, give undefined.
    const best = (...names: string[]) =>
      (['connected', 'expired'] as const).find((state) =>
        names.some((name) => providers[name]?.state === state),
      );
    // Connectors without a state stay in the result as undefined keys, because merging them is
    // what clears a state shown earlier.
    return {
      feishu: best('feishu'),
      'tencent-docs': best('tencent-docs'),
      wps: best('kdocs', 'wps365'),
    };
  },
  async (request) => {
    const { accounts, incomplete } = await loadChannelAccounts(request);
    const stateOf = (platform: ChannelPlatform): ConnectorState | undefined => {
      const own = accounts.filter((account) => account.platform === platform);
      if (own.some(({ state }) => state === 'connected')) return 'connected';
      // A revoked account counts as expired here too.
      return own.length > 0 ? 'expired' : undefined;
    };
    const states = { 'wechat-publisher': stateOf('wechat'), 'wecom-documents': stateOf('wecom') };
    // Finding no account proves nothing while a source is silent. Then the key is left out and the
    // earlier state survives the merge; with complete answers the undefined stays in and clears
    // it.
    const isKnown = ([, state]: [string, unknown]) => state !== undefined || !incomplete;
    return Object.fromEntries(Object.entries(states).filter(isKnown));
  },
  async (request) => {
    const { configured } = archiveState.parse(await request('archiveStatus'));
    return { 'wecom-archive': configured ? 'connected' : undefined };
  },
  async () => ({ sorvel: (await desktopBridge.sorvelStatus()) ? 'connected' : undefined }),
];

function withPauses(status: ConnectorStatus, paused: readonly ConnectorId[]): ConnectorStatus {
  // An expired connector stays expired even if paused, so that the need to authorise again is not
  // hidden.
  const connected = paused.filter((id) => status[id] === 'connected');
  return { ...status, ...Object.fromEntries(connected.map((id) => [id, 'paused'])) };
}

/** Tells `show` what is paused, now and after every change. The returned function ends that. */
function followPausedConnectors(
  request: WorkbenchRequester,
  show: (paused: readonly ConnectorId[]) => void,
): () => void {
  const ask = latestOnly();
  const load = async () => {
    const isLatest = ask();
    const paused = parsePausedConnectors(await request('connectorPreferences'));
    if (isLatest()) show(paused);
  };
  // What cannot be read stays as it was.
  const tryLoad = () => void load().catch(() => undefined);
  // Listening starts before the first load, so a change during that load starts a newer one.
  const stopListening = listenAppEvent(appEvents.CONNECTOR_PREFERENCE_CHANGED, tryLoad);
  tryLoad();
  return () => {
    stopListening();
    ask();
  };
}

/** Tells `show` the account's states, now and after each change. Returns what ends that. */
export function followConnectorStatus(show: (status: ConnectorStatus) => void): () => void {
  const ask = latestOnly();
  let owner: string | undefined;
  let states: ConnectorStatus = {};
  let paused: readonly ConnectorId[] = [];
  let stopPaused = () => {};

  const update = (change: { states?: ConnectorStatus; paused?: readonly ConnectorId[] }) => {
    ({ states, paused } = { states, paused, ...change });
    show(withPauses(states, paused));
  };

  const readAll = (username: string, isLatest: () => boolean) => {
    const request = createWorkbenchRequester(username);
    stopPaused = followPausedConnectors(request, (ids) => update({ paused: ids }));
    for (const read of sources) {
      // `states` is read when the answer arrives, not when the question is asked. Sources that
      // finish one after another therefore add to each other's results.
      read(request).then(
        (part) => isLatest() && update({ states: { ...states, ...part } }),
        () => undefined,
      );
    }
  };

  const refresh = async () => {
    const isLatest = ask();
    try {
      const profile = await desktopBridge.orvaneGetProfile();
      if (!isLatest()) return;
      // The old follower of pauses asks in the name of the earlier account, so it has to end
      // before `readAll` starts the next. For an unchanged account the known states stay visible
      // meanwhile.
      stopPaused();
      // No state of one account is ever shown for another.
      if (profile?.username !== owner) update({ states: {}, paused: [] });
      owner = profile?.username;
      if (profile) readAll(profile.username, isLatest);
    } catch {
      // What was known stays until the next reading.
    }
  };

  const refreshNow = () => void refresh();
  window.addEventListener('focus', refreshNow);
  const stopListening = listenAppEvent(appEvents.CHANNEL_ACCOUNT_CHANGED, refreshNow);
  refreshNow();
  return () => {
    window.removeEventListener('focus', refreshNow);
    stopListening();
    stopPaused();
    ask();
  };
}

/**
 * One shared object keeps the identity of the empty status the same between renders.
 */
const nothingKnown: ConnectorStatus = {};

export function useConnectorStatus(enabled: boolean): ConnectorStatus {
  const [status, setStatus] = useState(nothingKnown);
  useEffect(() => (enabled ? followConnectorStatus(setStatus) : undefined), [enabled]);
  return enabled ? status : nothingKnown;
}

const nonePaused: readonly ConnectorId[] = [];

/** Empty without a request function, which must keep its identity. */
export function usePausedConnectors(
  request: WorkbenchRequester | undefined,
): readonly ConnectorId[] {
  // The list is stored with the request it came from. After a change of request the old list no
  // longer matches, and none are shown as paused until the new answer is in.
  const [last, setLast] = useState({ request, paused: nonePaused });
  useEffect(
    () => request && followPausedConnectors(request, (paused) => setLast({ request, paused })),
    [request],
  );
  return last.request === request ? last.paused : nonePaused;
}
