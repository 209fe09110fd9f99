import { useSyncExternalStore } from 'react';
import type { ChatSessionState } from './sessionState.ts';
import type { AcpChatSessionSnapshot } from './snapshot.ts';
import { messageKey, type Message } from '../message.ts';
import { createMessageAdapter } from './sessionUpdates.ts';
import { SharedList } from './sharedList.ts';

/** Marks an attempt that no request of this window waits for: its turn ends when the agent says so. */
const RESTORED_PREFIX = 'restored:';
/** The agent began the turn by itself, as for a task that was spoken in a call. */
const AGENT_RUN_PREFIX = `${RESTORED_PREFIX}agent:`;
const RESUMED_RUN_PREFIX = 'resume_';

function isRestored(attemptId: string | null): boolean {
  return attemptId?.startsWith(RESTORED_PREFIX) ?? false;
}

export function isAgentRun(attemptId: string | null): boolean {
  return attemptId?.startsWith(AGENT_RUN_PREFIX) ?? false;
}

export function startAttempt(state: ChatSessionState, attemptId: string): void {
  dropUnconfirmedSteers(state);
  endAttempt(state);
  state.activePromptAttemptId = attemptId;
  state.lastRunActivityAt = Date.now();
  state.chatState = 'streaming';
  state.sessionLoadError = undefined;
  state.notifications = SharedList.of();
}

/** The attempt counts as over at once; what it was is kept in case the agent cannot be told. */
export function startCancellation(state: ChatSessionState, attemptId: string): void {
  const { activeRunId, chatState, pendingUserInputRequestIds } = state;
  endAttempt(state);
  state.pendingCancelPromptAttemptId = attemptId;
  state.promptCancellationRestoreState = { activeRunId, chatState, pendingUserInputRequestIds };
  dropUnconfirmedSteers(state);
  becomeIdle(state);
}

export function clearCancellation(state: ChatSessionState): void {
  state.pendingCancelPromptAttemptId = null;
  state.promptCancellationRestoreState = null;
}

/** Tells whether there was anything to restore. */
export function restoreCancelled(state: ChatSessionState, attemptId: string): boolean {
  const saved = state.promptCancellationRestoreState;
  if (state.pendingCancelPromptAttemptId !== attemptId || !saved) return false;
  clearCancellation(state);
  state.activePromptAttemptId = attemptId;
  state.activeRunId = saved.activeRunId;
  state.pendingUserInputRequestIds = saved.pendingUserInputRequestIds;
  state.chatState = saved.chatState;
  return true;
}

export function finishAttempt(state: ChatSessionState): void {
  endAttempt(state);
  dropUnconfirmedSteers(state);
  becomeIdle(state);
}

/** A conversation that is being loaded takes nothing until all of it is there. */
function becomeIdle(state: ChatSessionState): void {
  if (state.chatState !== 'loadingConversation') state.chatState = 'idle';
}

function endAttempt(state: ChatSessionState): void {
  state.activePromptAttemptId = null;
  state.activeRunId = null;
  clearCancellation(state);
  state.pendingUserInputRequestIds = new Set();
  state.progressMessage = undefined;
}

/** The agent says which turn runs in the session, or that none does. */
export function applyActiveRun(state: ChatSessionState, runId: string | null): void {
  if (runId === null) {
    state.activeRunId = null;
    // An attempt of this window ends with the answer to its request, not here.
    const wasFollowed = isRestored(state.activePromptAttemptId);
    if (!wasFollowed && !isRestored(state.pendingCancelPromptAttemptId)) return;
    endAttempt(state);
    if (wasFollowed) becomeIdle(state);
    return;
  }
  // The latest turn is this window's own from now on.
  if (state.session?.runs_elsewhere) state.session = { ...state.session, runs_elsewhere: false };
  if (state.pendingCancelPromptAttemptId !== null) return;
  state.activeRunId = runId;
  if (state.activePromptAttemptId !== null) return;
  const isResumed = runId.startsWith(RESUMED_RUN_PREFIX);
  state.activePromptAttemptId = (isResumed ? RESTORED_PREFIX : AGENT_RUN_PREFIX) + runId;
  state.lastRunActivityAt = Date.now();
  if (state.chatState === 'idle') state.chatState = 'streaming';
}

/** The request that waited for the turn has lost its connection; the turn may go on. */
export function leaveAttemptToAgent(state: ChatSessionState): void {
  state.activePromptAttemptId = RESTORED_PREFIX + state.activePromptAttemptId;
}

/** A load brings resumed turns again; an attempt of this window lives on. */
export function forgetRestoredAttempt(state: ChatSessionState): void {
  if (isRestored(state.activePromptAttemptId)) state.activePromptAttemptId = null;
}

/** Shows a message sent into the running turn before the agent has taken it. */
export function addLocalSteer(state: ChatSessionState, message: Message): void {
  const { id } = message;
  if (!id || state.adapter.hasMessage(id)) return;
  // The agent may have confirmed it before it was shown.
  const isConfirmed = state.preConfirmedSteerMessageIds.delete(id);
  if (!isConfirmed) state.pendingLocalSteerMessageIds.add(id);
  replaceMessages(state, state.messages.append(message));
}

export function confirmSteer(state: ChatSessionState, messageId: string): void {
  const wasPending = state.pendingLocalSteerMessageIds.delete(messageId);
  if (!wasPending) state.preConfirmedSteerMessageIds.add(messageId);
}

function dropUnconfirmedSteers(state: ChatSessionState): void {
  const dropped = state.pendingLocalSteerMessageIds;
  if (dropped.size === 0) return;
  state.pendingLocalSteerMessageIds = new Set();
  const kept = state.messages.toArray().filter(({ id }) => !id || !dropped.has(id));
  replaceMessages(state, SharedList.of(kept));
}

export function pruneSteers(state: ChatSessionState): void {
  for (const id of state.pendingLocalSteerMessageIds) {
    if (!state.adapter.hasMessage(id)) state.pendingLocalSteerMessageIds.delete(id);
  }
}

/** Later updates continue the given messages. */
export function replaceMessages(state: ChatSessionState, messages: SharedList<Message>): void {
  const streamed = state.adapter.getStreamedSteerMessageIds();
  const steerTexts = new Map<string, string>();
  if (streamed.size > 0) {
    for (const { id, metadata, content } of messages.toArray()) {
      const isConfirmed = id && streamed.has(id) && !state.pendingLocalSteerMessageIds.has(id);
      const [first] = content;
      if (isConfirmed && metadata.steer && first?.type === 'text') steerTexts.set(id, first.text);
    }
  }
  state.messages = messages;
  state.adapter = createMessageAdapter(messages, steerTexts);
  pruneSteers(state);
}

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
  /** Oldest first. */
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

export function isBusy(snapshot: AcpChatSessionSnapshot): boolean {
  return (
    snapshot.activePromptAttemptId !== null ||
    snapshot.activeRunId !== null ||
    snapshot.pendingCancelPromptAttemptId !== null ||
    snapshot.chatState !== 'idle'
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
