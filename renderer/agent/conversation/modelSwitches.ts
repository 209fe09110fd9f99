import { useSyncExternalStore } from 'react';
import { messageKey } from '../message.ts';
import { isBusy } from './promptAttempts.ts';
import type { AcpChatSessionSnapshot } from './snapshot.ts';

const MODEL_CHANGE_LIMIT = 200;

export interface ModelSwitchRequest {
  readonly target: { readonly name: string; readonly provider: string };
  /** Brings a thinking effort, which may be new also for the model in use. */
  readonly changesEffort?: boolean;
  /** Switches the session's model; false when that failed. */
  readonly apply: () => Promise<boolean>;
}

export interface ModelChange {
  /** The `messageKey` of the last visible message before the change. */
  readonly after: string;
  readonly from: string;
  readonly to: string;
  /** The change waited for a turn to end, so the conversation marks its place. */
  readonly show: boolean;
}

export interface ModelSwitchState {
  /** Resolves to whether the switch succeeded. */
  readonly applying?: Promise<boolean> | undefined;
  /** The oldest comes first. */
  readonly changes: readonly ModelChange[];
  /** Waiting for the session to become idle, or being applied. */
  readonly pending?: ModelSwitchRequest | undefined;
}

const modelSwitches = new Map<string, ModelSwitchState>();
const switchListeners = new Set<() => void>();

function setModelSwitch(sessionId: string, state: ModelSwitchState | undefined): void {
  if (state) modelSwitches.set(sessionId, state);
  else if (!modelSwitches.delete(sessionId)) return;
  for (const listener of switchListeners) listener();
}

export function forgetModelSwitch(sessionId: string): void {
  setModelSwitch(sessionId, undefined);
}

export function getModelSwitchState(sessionId: string): ModelSwitchState | undefined {
  return modelSwitches.get(sessionId);
}

/** A message must wait for it, or it would go to the old model. */
export function getPendingModelSwitch(sessionId: string): Promise<boolean> | undefined {
  return modelSwitches.get(sessionId)?.applying;
}

function subscribeModelSwitches(listener: () => void): () => void {
  switchListeners.add(listener);
  return () => switchListeners.delete(listener);
}

export function useModelSwitchState(sessionId: string | undefined): ModelSwitchState | undefined {
  return useSyncExternalStore(subscribeModelSwitches, () =>
    sessionId === undefined ? undefined : modelSwitches.get(sessionId),
  );
}

/**
 * Switches at once when the session is idle, else when its turn has ended. Only a switch that was
 * applied at once and succeeded answers true.
 */
export async function requestModelSwitch(
  sessionId: string,
  snapshot: AcpChatSessionSnapshot,
  request: ModelSwitchRequest,
): Promise<boolean> {
  const current = modelSwitches.get(sessionId);
  if (current?.applying) return false;
  if (!isBusy(snapshot)) return applyModelSwitch(sessionId, snapshot, request, false);
  const { session } = snapshot;
  const isInUse =
    !request.changesEffort &&
    session?.model_config?.model_name === request.target.name &&
    session.provider_name === request.target.provider;
  const changes = current?.changes ?? [];
  setModelSwitch(sessionId, isInUse ? { changes } : { changes, pending: request });
  return false;
}

/** Called with every new snapshot of a session. */
export function applyDeferredModelSwitch(
  sessionId: string,
  snapshot: AcpChatSessionSnapshot,
): void {
  const state = modelSwitches.get(sessionId);
  if (!state?.pending || state.applying || isBusy(snapshot)) return;
  void applyModelSwitch(sessionId, snapshot, state.pending, true);
}

function applyModelSwitch(
  sessionId: string,
  snapshot: AcpChatSessionSnapshot,
  request: ModelSwitchRequest,
  show: boolean,
): Promise<boolean> {
  const changes = modelSwitches.get(sessionId)?.changes ?? [];
  const change = describeChange(snapshot, request.target.name, show);
  const isCurrent = (): boolean => modelSwitches.get(sessionId)?.applying === applying;
  const run = async (): Promise<boolean> => {
    // The caller may be in the middle of telling others about the snapshot.
    await Promise.resolve();
    const succeeded = isCurrent() && (await succeeds(request));
    if (!isCurrent()) return false;
    const isRecorded = succeeded && change;
    setModelSwitch(sessionId, { changes: isRecorded ? addChange(changes, change) : changes });
    return succeeded;
  };
  const applying = run();
  setModelSwitch(sessionId, { applying, changes, pending: request });
  return applying;
}

async function succeeds(request: ModelSwitchRequest): Promise<boolean> {
  try {
    return await request.apply();
  } catch {
    return false;
  }
}

function describeChange(
  { messages, session }: AcpChatSessionSnapshot,
  to: string,
  show: boolean,
): ModelChange | undefined {
  const index = messages.findLastIndex((message) => message.metadata.userVisible);
  const anchor = messages[index];
  if (!anchor) return undefined;
  const from = session?.model_config?.model_name || anchor.metadata.inference?.requestedModel;
  return from && from !== to ? { after: messageKey(anchor, index), from, to, show } : undefined;
}

function addChange(changes: readonly ModelChange[], change: ModelChange): ModelChange[] {
  const last = changes.at(-1);
  // Trying several models between two messages leaves one entry.
  const kept = last?.after === change.after && !last.show ? changes.slice(0, -1) : changes;
  return [...kept, change].slice(-MODEL_CHANGE_LIMIT);
}
