import type { ContentBlock } from '@agentclientprotocol/sdk';
import { isCloudProvider } from '../../../shared/cloudModels.ts';
import { endStoredFullAccess, verifyComposerAccess } from '../decisions/accessMode.ts';
import { getAcpClient } from '../connection/acpConnection.ts';
import {
  getAgentAnswer,
  getCreditsExhaustedInfo,
  getProviderErrorMessage,
  isTurnFailedError,
} from '../connection/agentErrors.ts';
import { appEvents, sendAppEvent } from '../appEvents.ts';
import { acpChatSessionActions, acpChatSessionStore } from './chatSessionStore.ts';
import { followLostTurn } from './lostTurn.ts';
import type { AcpChatSessionSnapshot } from './snapshot.ts';
import { refreshCloudModelContext } from '../providers/cloudModelContext.ts';
import { cancelSessionElicitations } from '../decisions/elicitations.ts';
import {
  createNotice,
  createUserMessage,
  getPendingConfirmationIds,
  getTextAndImages,
  type Message,
  type MessageImage,
} from '../message.ts';
import { cancelAppPermissions, cancelSessionPermissions } from '../decisions/permissions.ts';
import { getPendingModelSwitch } from './modelSwitches.ts';
import { isBusy } from './promptAttempts.ts';
import type { NimbrelExtension } from '../records/extensions.ts';
import {
  acpForkSession,
  acpLoadSession,
  acpNewSession,
  acpTruncateConversation,
  isSessionLoading,
  toSessionRecord,
  type NewSessionOptions,
  type Session,
} from '../session/sessions.ts';

const CANCELLATION_PENDING = 'Cannot submit while prompt cancellation is pending';

export type SubmitOutcome =
  | { readonly status: 'completed' }
  | {
      readonly status: 'failed';
      readonly message?: string | undefined;
      /** The agent has the message; it was the answer that broke off. */
      readonly hasArrived?: boolean;
    };

export interface SubmitCallbacks {
  /** Asked only for a session the store does not know. */
  readonly getCurrentSnapshot: () => AcpChatSessionSnapshot | undefined;
  /** Called at most once for each message, and never for one that was stopped. */
  readonly onFinish: (outcome: SubmitOutcome) => void;
  /** Gets a changed message before anything is done with it. */
  readonly onEdited?: (message: Message) => void;
  /** The agent has the message and begins with its answer. */
  readonly onArrived?: () => void;
  /** Gets the messages that the conversation shows and the agent never got, whatever the reason. */
  readonly onUnsent?: (messages: readonly Message[]) => void;
}

export interface KnowledgeMatch {
  /** The text to send, with what was found in place of the request. */
  readonly lookUp: (isCurrent: () => boolean) => Promise<string>;
}

type MatchKnowledgeRequest = (text: string, sessionId: string) => KnowledgeMatch | undefined;

let matchKnowledgeRequest: MatchKnowledgeRequest = () => undefined;

/** Says who completes the messages that ask for a knowledge lookup; others go out as they are. */
export function serveKnowledgeRequests(match: MatchKnowledgeRequest): void {
  matchKnowledgeRequest = match;
}

/** `earlier` is what the model has read in this chat before: the recipe and the user's messages. */
type SpellOut = (text: string, earlier: readonly string[]) => Promise<string>;

let spellOutReferences: SpellOut = async (text) => text;

/**
 * Says who puts the texts in place of the short references that only the maker's cloud can read.
 * Whoever fails holds the message back.
 */
export function serveCloudReferences(spellOut: SpellOut): void {
  spellOutReferences = spellOut;
}

function toPromptContent(message: Message): ContentBlock[] {
  return message.content.flatMap((part): ContentBlock[] => {
    if (part.type === 'text') return part.text.trim() ? [{ type: 'text', text: part.text }] : [];
    if (part.type !== 'image') return [];
    const { type, data, mimeType, _meta, annotations } = part;
    return [{ type, data, mimeType, ...(_meta && { _meta }), ...(annotations && { annotations }) }];
  });
}

async function cancelPrompt(sessionId: string): Promise<void> {
  const { connection } = await getAcpClient();
  await connection.agent.notify('session/cancel', { sessionId });
}

/** Adds a message to the running turn; the agent refuses when another one runs by now. */
export async function sendSteer(
  sessionId: string,
  message: Message,
  expectedRunId: string,
): Promise<{ runId: string; messageId: string }> {
  await verifyComposerAccess(sessionId);
  const { nimbrel } = await getAcpClient();
  const prompt = toPromptContent(
    await makeReadable(message, acpChatSessionStore.getSnapshot(sessionId)),
  );
  const { foreign } = message.metadata;
  const _meta = foreign && { _meta: { foreign } };
  return nimbrel.sessionSteer_unstable({ sessionId, expectedRunId, prompt, ..._meta });
}

/**
 * The store's own snapshot comes first: a screen shows a streamed answer some milliseconds late,
 * and writing back what it shows would lose the newest words.
 */
function latestSnapshot(sessionId: string, { getCurrentSnapshot }: SubmitCallbacks) {
  return acpChatSessionStore.getSnapshot(sessionId) ?? getCurrentSnapshot();
}

function assertNoCancellation(sessionId: string): void {
  if (acpChatSessionStore.getSnapshot(sessionId)?.pendingCancelPromptAttemptId) {
    throw new Error(CANCELLATION_PENDING);
  }
}

/** Sends a message that the conversation shows already. */
async function submitMessage(
  sessionId: string,
  message: Message,
  callbacks: SubmitCallbacks,
): Promise<void> {
  assertNoCancellation(sessionId);
  if (acpChatSessionStore.getSnapshot(sessionId)?.activePromptAttemptId) {
    callbacks.onUnsent?.([message]);
    return;
  }
  const attemptId = crypto.randomUUID();
  // Even a switch of the model comes later: a second message must find the session busy.
  acpChatSessionActions.startPromptAttempt(sessionId, attemptId);
  const endWatch = watchForRun(sessionId, () => {
    callbacks.onArrived?.();
    sendAppEvent(appEvents.TURN_BEGUN, { sessionId });
  });
  const outcome = await runAttempt(sessionId, attemptId, message, callbacks);
  const hasArrived = endWatch() || outcome.status === 'completed';
  const unsent = [
    ...(hasArrived ? [] : [message]),
    // Nobody will confirm these any more.
    ...acpChatSessionActions.getPendingSteers(sessionId),
  ];
  // A cancelled attempt ends here; its owner is the one who knows that the agent has stopped.
  const wasCancelled = acpChatSessionActions.clearPromptCancellation(sessionId, attemptId);
  const isLost =
    outcome.status === 'unknown' && acpChatSessionActions.leaveAttemptToAgent(sessionId, attemptId);
  const isOver =
    !wasCancelled && acpChatSessionActions.finishPromptAttemptIfCurrent(sessionId, attemptId);
  if (unsent.length > 0) callbacks.onUnsent?.(unsent);
  const end = isLost ? await followLostTurn(sessionId, message.id, load) : isOver && outcome;
  if (!end || end.status === 'unknown') return;
  callbacks.onFinish(end.status === 'failed' ? { hasArrived, ...end } : end);
}

/** The agent keeps a message before it begins to run; the returned function tells whether it did. */
function watchForRun(sessionId: string, onBegun: () => void): () => boolean {
  let hasBegun = false;
  const stop = acpChatSessionStore.subscribe(sessionId, ({ activeRunId }) => {
    if (hasBegun || activeRunId === null) return;
    hasBegun = true;
    onBegun();
  });
  return () => {
    stop();
    return hasBegun;
  };
}

/** Resolves when the agent has ended the turn, when nothing is to be sent or nobody can tell. */
async function runAttempt(
  sessionId: string,
  attemptId: string,
  message: Message,
  callbacks: SubmitCallbacks,
): Promise<SubmitOutcome | { readonly status: 'unknown' }> {
  let isSent = false;
  const isCurrent = () => acpChatSessionActions.isCurrentPromptAttempt(sessionId, attemptId);
  // To be asked after every wait: what is sent after a stop would run unseen.
  const assertCurrent = () => {
    if (!isCurrent()) throw new Error('The message was stopped before it was sent');
  };
  try {
    const modelSwitch = getPendingModelSwitch(sessionId);
    // Over a later connection the conversation is loaded anew, without this message.
    const { connection } = await getAcpClient();
    if ((await modelSwitch) === false)
      return { status: 'failed', message: '模型切换失败，本条消息未发送。' };
    assertCurrent();
    const provider = latestSnapshot(sessionId, callbacks)?.session?.provider_name;
    await refreshCloudModelContext(sessionId, provider);
    assertCurrent();
    const { foreign } = message.metadata;
    const _meta = { messageId: message.id, ...(foreign && { foreign }) };
    const readable = await makeReadable(message, latestSnapshot(sessionId, callbacks));
    assertCurrent();
    if (readable !== message) showCompleted(sessionId, readable);
    const prompt = toPromptContent(await addKnowledge(sessionId, readable, isCurrent));
    assertCurrent();
    await verifyComposerAccess(sessionId);
    assertCurrent();
    isSent = true;
    await connection.agent.request('session/prompt', { sessionId, prompt, _meta });
    return { status: 'completed' };
  } catch (error) {
    if (isSent && getAgentAnswer(error) === undefined) return { status: 'unknown' };
    // Our own agent tells this in the conversation, as it does any other reason.
    const credits = getCreditsExhaustedInfo(error);
    if (credits && isCurrent()) {
      const messages = latestSnapshot(sessionId, callbacks)?.messages ?? [];
      const notice = createNotice(crypto.randomUUID(), credits.message, credits);
      acpChatSessionActions.setMessages(sessionId, [...messages, notice]);
    }
    // The conversation tells the reason already.
    if (credits || isTurnFailedError(error)) return { status: 'failed' };
    return { status: 'failed', message: getProviderErrorMessage(error) };
  }
}

/** The message as the chat's model understands it. */
async function makeReadable(
  message: Message,
  snapshot: AcpChatSessionSnapshot | undefined,
): Promise<Message> {
  const { session, messages = [] } = snapshot ?? {};
  const index = message.content.findIndex((part) => part.type === 'text');
  const part = message.content[index];
  if (part?.type !== 'text' || isCloudProvider(session?.provider_name ?? '')) return message;
  const earlier = messages
    .filter(({ id, role }) => role === 'user' && id !== message.id)
    .map((sent) => getTextAndImages(sent).textContent);
  const text = await spellOutReferences(part.text, [
    session?.recipe?.instructions ?? '',
    ...earlier,
  ]);
  if (text === part.text) return message;
  return { ...message, content: message.content.with(index, { ...part, text }) };
}

async function addKnowledge(
  sessionId: string,
  message: Message,
  isCurrent: () => boolean,
): Promise<Message> {
  const index = message.content.findIndex((part) => part.type === 'text');
  const part = message.content[index];
  const match = part?.type === 'text' && matchKnowledgeRequest(part.text, sessionId);
  if (!match) return message;
  const stop = watchForStop(sessionId, isCurrent);
  const text = await Promise.race([match.lookUp(isCurrent), stop.seen]).finally(stop.end);
  if (text === undefined || !isCurrent()) return message;
  const completed = { ...message, content: message.content.with(index, { ...part, text }) };
  showCompleted(sessionId, completed);
  return completed;
}

/** However long a search goes on, nobody waits for it after a stop. */
function watchForStop(sessionId: string, isCurrent: () => boolean) {
  const { promise: seen, resolve } = Promise.withResolvers<undefined>();
  const end = acpChatSessionStore.subscribe(sessionId, () => {
    if (!isCurrent()) resolve(undefined);
  });
  return { seen, end };
}

/** The conversation shows what the agent keeps. */
function showCompleted(sessionId: string, completed: Message): void {
  const shown = acpChatSessionStore.getSnapshot(sessionId)?.messages;
  if (!completed.id || !shown) return;
  const messages = shown.map((known) => (known.id === completed.id ? completed : known));
  acpChatSessionActions.setMessages(sessionId, messages);
}

function cancelQuestions(sessionId: string): void {
  cancelSessionPermissions(sessionId);
  cancelSessionElicitations(sessionId);
}

/** The session is idle at once; it takes a new message when the agent has ended the turn. */
function stop(sessionId: string): void {
  const snapshot = acpChatSessionStore.getSnapshot(sessionId);
  if (!snapshot?.activePromptAttemptId) {
    // Without a question it is what a page has started that is to end.
    if (snapshot?.chatState === 'idle') void cancelPrompt(sessionId).catch(() => undefined);
    cancelAppPermissions(sessionId);
    if (snapshot?.chatState !== 'loadingConversation') {
      acpChatSessionActions.setChatState(sessionId, 'idle');
    }
    return;
  }
  acpChatSessionActions.startPromptCancellation(sessionId, snapshot.activePromptAttemptId);
  cancelPrompt(sessionId).catch((error: unknown) => {
    console.warn('Failed to cancel ACP prompt:', error);
  });
  // The stop goes first, or the agent would take a question that is given up for a failed step.
  setTimeout(() => cancelQuestions(sessionId));
}

/** A changed text that does not reach the agent goes back to the user, whatever the reason. */
async function updateMessage(
  sessionId: string,
  messageId: string,
  text: string,
  mode: 'fork' | 'edit',
  images: readonly MessageImage[],
  callbacks: SubmitCallbacks,
): Promise<void> {
  const snapshot = latestSnapshot(sessionId, callbacks);
  const message = snapshot?.messages.find(({ id }) => id === messageId);
  const foreign = message?.metadata.foreign;
  const edited = createUserMessage(text, images, foreign);
  callbacks.onEdited?.(edited);
  try {
    assertNoCancellation(sessionId);
    if (!snapshot || !message) {
      throw new Error(`Message with id ${messageId} not found in current messages`);
    }
    if (mode === 'fork') {
      const newSessionId = await acpForkSession(sessionId, message);
      sendAppEvent(appEvents.SESSION_FORKED, {
        newSessionId,
        shouldStartAgent: true,
        editedMessage: text,
        editedImages: images,
        foreign,
      });
    } else if (await cutForEdit(sessionId, snapshot, message)) {
      const kept = latestSnapshot(sessionId, callbacks)?.messages ?? [];
      acpChatSessionActions.setMessages(sessionId, [...kept, edited]);
      await submitMessage(sessionId, edited, callbacks);
    } else {
      callbacks.onUnsent?.([edited]);
    }
  } catch (error) {
    callbacks.onUnsent?.([edited]);
    throw error;
  }
}

/**
 * Takes back the message `from` and all that follows. False when the session is at work, or when
 * the user stopped the edit meanwhile.
 */
async function cutForEdit(
  sessionId: string,
  { chatState, activePromptAttemptId: attemptId, messages }: AcpChatSessionSnapshot,
  from: Message,
): Promise<boolean> {
  // A turn that waits for an approval can be given up; one that works cannot be edited.
  const isWaiting = chatState === 'waitingForUserInput' && getPendingConfirmationIds(messages).size;
  const givenUp = isWaiting ? attemptId : null;
  if (chatState !== 'idle' && !givenUp) return false;
  const isWanted = () => acpChatSessionStore.getSnapshot(sessionId)?.chatState === 'thinking';
  try {
    if (givenUp) await cancelForEdit(sessionId, givenUp);
    else acpChatSessionActions.setChatState(sessionId, 'thinking');
    if (!isWanted()) return false;
    await acpTruncateConversation(sessionId, from);
    const shown = acpChatSessionStore.getSnapshot(sessionId)?.messages ?? [];
    const place = shown.findIndex(({ id }) => id === from.id);
    if (place >= 0) acpChatSessionActions.setMessages(sessionId, shown.slice(0, place));
    return isWanted();
  } catch (error) {
    if (isWanted()) acpChatSessionActions.setChatState(sessionId, 'idle');
    throw error;
  }
}

/** Unlike a stop, this must know that the agent was told: the edit cuts its conversation. */
async function cancelForEdit(sessionId: string, attemptId: string): Promise<void> {
  if (!acpChatSessionActions.startPromptCancellation(sessionId, attemptId)) {
    throw new Error('Cannot update message while prompt is active');
  }
  // A message that waits for an idle session must not come before the edited one.
  acpChatSessionActions.setChatState(sessionId, 'thinking');
  const hasStopped = acpChatSessionActions.waitForPromptCancellation(sessionId, attemptId);
  try {
    await cancelPrompt(sessionId);
  } catch (error) {
    acpChatSessionActions.restorePromptCancellation(sessionId, attemptId);
    throw new Error('Cannot update message because the active prompt could not be cancelled', {
      cause: error,
    });
  }
  cancelQuestions(sessionId);
  await hasStopped;
}

interface LoadOptions {
  readonly onSessionLoaded?: (() => void) | undefined;
}

async function loadSession(sessionId: string, options: LoadOptions = {}): Promise<void> {
  const snapshot = acpChatSessionStore.getSnapshot(sessionId);
  if (!snapshot?.session || snapshot.sessionLoadError) {
    await load(sessionId, options);
    const loaded = acpChatSessionStore.getSnapshot(sessionId)?.session;
    if (loaded) await endStoredFullAccess(loaded);
    return;
  }
  sendAppEvent(appEvents.SESSION_EXTENSIONS_LOADED, { sessionId });
  options.onSessionLoaded?.();
}

/** The agent sends the conversation as session updates while the load runs. */
async function load(sessionId: string, { onSessionLoaded }: LoadOptions = {}): Promise<void> {
  if (!isSessionLoading(sessionId)) acpChatSessionActions.startSessionLoad(sessionId);
  try {
    const { sessionInfo, meta } = await acpLoadSession(sessionId);
    sendAppEvent(appEvents.SESSION_EXTENSIONS_LOADED, {
      sessionId,
      results: meta.extensionResults,
    });
    acpChatSessionActions.finishSessionLoad(sessionId, toSessionRecord(sessionInfo, meta));
  } catch (error) {
    console.error('Failed to load ACP session:', error);
    acpChatSessionActions.failSessionLoad(sessionId, getProviderErrorMessage(error));
    return;
  }
  onSessionLoaded?.();
}

/** The agent may tell of a run's end later than the window does, so that does not count. */
function isWorking(sessionId: string): boolean {
  const snapshot = acpChatSessionStore.getSnapshot(sessionId);
  return snapshot !== undefined && isBusy({ ...snapshot, activeRunId: null });
}

/** Acts when this window has ended what it does in the session now. */
function afterWork(sessionId: string, act: () => void): void {
  const stop = acpChatSessionStore.subscribe(sessionId, () => {
    if (isWorking(sessionId)) return;
    stop();
    act();
  });
}

/** Sessions that have changed in another window while this one worked on them. */
const behind = new Set<string>();

/** Loads what has changed in another window, as soon as this one does nothing in the session. */
function catchUp(sessionId: string): void {
  if (!isWorking(sessionId)) {
    if (acpChatSessionStore.getSnapshot(sessionId)?.session) void load(sessionId);
    return;
  }
  if (behind.has(sessionId)) return;
  behind.add(sessionId);
  afterWork(sessionId, () => {
    behind.delete(sessionId);
    // Screens must see that the work has ended; a message that waited for it may go first.
    setTimeout(() => catchUp(sessionId));
  });
}

async function createSession(
  workingDir: string,
  extensions?: readonly NimbrelExtension[],
  options?: NewSessionOptions,
): Promise<Session> {
  const { sessionId, sessionInfo, meta } = await acpNewSession(workingDir, extensions, options);
  const session = toSessionRecord(sessionInfo, meta);
  sendAppEvent(appEvents.SESSION_EXTENSIONS_LOADED, { sessionId, results: meta.extensionResults });
  acpChatSessionActions.finishSessionLoad(sessionId, session);
  return session;
}

/** The one way by which screens act on an agent session. */
export const acpChatController = {
  createSession,
  loadSession,
  /** Loads again, as after the connection was lost. */
  restoreSession: (sessionId: string) => load(sessionId),
  isWorking,
  afterWork,
  catchUp,
  submitMessage,
  stop,
  updateMessage,
};
