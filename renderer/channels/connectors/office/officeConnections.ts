import { useEffect, useMemo } from 'react';
import { appEvents, listenAppEvent } from '../../../agent/appEvents.ts';
import { z } from '../../../agent/records/zod.ts';
import { latestOnly } from '../../../lib/latestOnly.ts';
import { createStore, useStore } from '../../../lib/store.ts';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { notifyChannelAccountsChanged } from '../connectors.ts';

const READ_MS = 60_000;
const READ_WHILE_CONNECTING_MS = 1_500;

const connectionStates = z.record(
  z.string(),
  z.object({
    state: z.enum(['connecting', 'error', 'expired', 'connected', 'disconnected']),
    message: z.string().optional(),
    /** Present while the user is asked to agree on a page of Tencent Docs. */
    canConfirmAuthorization: z.boolean().optional(),
  }),
);

/** The state of each provider; one may be missing. */
export type OfficeConnectionStates = z.infer<typeof connectionStates>;

/** The answer of every office operation. */
export const parseOfficeStates = (answer: unknown): OfficeConnectionStates =>
  connectionStates.parse(answer);

const isAnyConnecting = (states: OfficeConnectionStates): boolean =>
  Object.values(states).some(({ state }) => state === 'connecting');

/** The office connections of one user. Without `request` it is idle. */
export function createOfficeConnections(request: WorkbenchRequester | undefined) {
  const states = createStore<OfficeConnectionStates>({});
  /** True until the first reading has ended, whether it went well or not. */
  const isLoading = createStore(true);
  const ask = latestOnly();
  let timer: ReturnType<typeof setInterval> | undefined;

  async function refresh(): Promise<void> {
    if (!request) return;
    const isLatest = ask();
    try {
      const answer = parseOfficeStates(await request('officeStatus'));
      if (isLatest()) setStates(answer);
    } catch {
      // What was known stays until the next reading.
    }
    isLoading.set(false);
  }

  function readRegularly(): void {
    clearInterval(timer);
    const pause = isAnyConnecting(states.get()) ? READ_WHILE_CONNECTING_MS : READ_MS;
    timer = setInterval(() => void refresh(), pause);
    void refresh();
  }

  /** Takes what an action answered. An older reading that is under way no longer counts. */
  function setStates(next: OfficeConnectionStates): void {
    ask();
    const wasConnecting = isAnyConnecting(states.get());
    states.set(next);
    if (timer === undefined || isAnyConnecting(next) === wasConnecting) return;
    readRegularly();
    // A login ends without an action of this window.
    if (wasConnecting) notifyChannelAccountsChanged();
  }

  return {
    states,
    isLoading,
    setStates,
    /** The returned function ends it. */
    open(): () => void {
      if (!request) return () => {};
      const stopListening = listenAppEvent(appEvents.CHANNEL_ACCOUNT_CHANGED, () => void refresh());
      readRegularly();
      return () => {
        clearInterval(timer);
        timer = undefined;
        stopListening();
        ask();
      };
    },
  };
}

export interface OfficeConnections {
  /** Nothing is known yet. */
  readonly loading: boolean;
  readonly states: OfficeConnectionStates;
  readonly setStates: (states: OfficeConnectionStates) => void;
}

/** `request` must keep its identity. */
export function useOfficeConnections(request: WorkbenchRequester | undefined): OfficeConnections {
  const connections = useMemo(() => createOfficeConnections(request), [request]);
  useEffect(() => connections.open(), [connections]);
  return {
    loading: useStore(connections.isLoading),
    states: useStore(connections.states),
    setStates: connections.setStates,
  };
}
