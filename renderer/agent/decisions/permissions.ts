import type {
  PermissionOptionKind,
  RequestPermissionRequest,
  RequestPermissionResponse,
} from '@agentclientprotocol/sdk';
import { createStore } from '../../lib/store.ts';
import { isAsk } from './askOnly.ts';
import { isAppCall, readToolCallNames } from '../agentMeta.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { acpPermissionUserInputRequestId } from '../conversation/agentUpdates.ts';
import { acpChatSessionActions, acpChatSessionStore } from '../conversation/chatSessionStore.ts';
import { getToolRequests } from '../message.ts';
import type { PendingPermissionRequest } from '../conversation/sessionUpdates.ts';

/** `allow_session` also answers the same operation for the rest of the session. */
export type PermissionDecision =
  | 'allow_once'
  | 'always_allow'
  | 'allow_session'
  | 'deny_once'
  | 'always_deny'
  | 'cancel';

const optionKinds: Record<PermissionDecision, PermissionOptionKind | undefined> = {
  allow_once: 'allow_once',
  always_allow: 'allow_always',
  allow_session: 'allow_once',
  deny_once: 'reject_once',
  always_deny: 'reject_always',
  cancel: undefined,
};

interface PendingPermission extends PendingPermissionRequest {
  /** The operation, when it can be allowed for the whole session. */
  readonly scope: string | undefined;
  readonly answer: (outcome: RequestPermissionResponse) => void;
}

const pending = new Map<string, PendingPermission>();
const allowedScopes = new Map<string, Set<string>>();
/** Apps that were refused a call ask nothing more until the user turns to them. */
const refusedApps = new Set<string>();
const version = createStore(0);

/** Raised with every change of what is pending, so that a card draws its buttons anew. */
export const getPermissionRequestsVersion = version.get;
export const subscribePermissionRequests = version.subscribe;

const keyOf = (sessionId: string, toolCallId: string) => `${sessionId}\0${toolCallId}`;

/** Waits for the user's decision; the card is shown by the chat of the session. */
export function handlePermissionRequest(
  request: RequestPermissionRequest,
  signal?: AbortSignal,
): Promise<RequestPermissionResponse> {
  const { sessionId } = request;
  const cancelling = acpChatSessionStore.getSnapshot(sessionId)?.pendingCancelPromptAttemptId;
  if (isAsk(sessionId) || cancelling || refusedApps.has(appOf(request) ?? ''))
    return Promise.resolve(outcomeOf(request, 'cancel'));

  const key = keyOf(sessionId, request.toolCall.toolCallId);
  const replaced = pending.get(key);
  replaced?.answer(outcomeOf(replaced.request, 'cancel'));
  const scope = permissionScopeOf(request);
  if (!replaced && scope && allowedScopes.get(sessionId)?.has(scope)) {
    return Promise.resolve(outcomeOf(request, 'allow_once'));
  }

  const { promise, resolve } = Promise.withResolvers<RequestPermissionResponse>();
  const generation = crypto.randomUUID();
  const entry = { generation, request, scope, answer: resolve };
  pending.set(key, entry);
  acpChatSessionActions.applyPermissionRequest({ generation, request });
  notify();
  // A card whose answer can reach nobody must not stay.
  signal?.addEventListener('abort', () => withdraw(entry));
  return promise;
}

/** False when the request was answered, cancelled or replaced meanwhile. */
export function answerPermissionRequest(
  sessionId: string,
  toolCallId: string,
  generation: string,
  decision: PermissionDecision,
): boolean {
  const entry = findPending(sessionId, toolCallId, generation);
  if (!entry) return false;
  if (decision === 'allow_session') {
    if (!entry.scope || isAsk(sessionId)) return false;
    const scopes = allowedScopes.get(sessionId) ?? new Set();
    allowedScopes.set(sessionId, scopes.add(entry.scope));
  }
  pending.delete(keyOf(sessionId, toolCallId));
  notify();
  // The question would stay behind as the last message of a turn that it has nothing to do with.
  if (isAppCall(entry.request.toolCall)) {
    acpChatSessionActions.cancelPermissionRequest(sessionId, toolCallId, generation);
    if (decision.startsWith('deny')) silenceApp(entry);
  }
  acpChatSessionActions.resolveUserInputRequest(
    sessionId,
    acpPermissionUserInputRequestId(toolCallId),
  );
  entry.answer(outcomeOf(entry.request, decision));
  return true;
}

/** Ends every open question of the session and forgets what was allowed for it. */
export function cancelSessionPermissions(sessionId: string): void {
  allowedScopes.delete(sessionId);
  for (const entry of pending.values()) {
    if (entry.request.sessionId === sessionId) withdraw(entry);
  }
}

/** From now on each session asks again about what was allowed for the rest of it. */
export const forgetAllowedOperations = (): void => allowedScopes.clear();

/** Ends the questions about calls of the session's apps, which need no turn. */
export function cancelAppPermissions(sessionId: string): void {
  for (const entry of pending.values()) {
    if (entry.request.sessionId === sessionId) silenceApp(entry);
  }
}

const keyOfApp = (sessionId: string, extensionName = '') => `${sessionId} ${extensionName}`;

/** The app that makes the call, if one does. */
function appOf({ sessionId, toolCall }: RequestPermissionRequest): string | undefined {
  if (!isAppCall(toolCall)) return undefined;
  return keyOfApp(sessionId, readToolCallNames(toolCall).extensionName);
}

/** The page of a refused app could ask without end, until somebody gives in. */
function silenceApp({ request }: PendingPermission): void {
  const app = appOf(request);
  if (app === undefined) return;
  refusedApps.add(app);
  for (const entry of pending.values()) if (appOf(entry.request) === app) withdraw(entry);
}

export const isAppSilenced = (sessionId: string, extensionName: string): boolean =>
  refusedApps.has(keyOfApp(sessionId, extensionName));

export function letAppAsk(sessionId: string, extensionName: string): void {
  refusedApps.delete(keyOfApp(sessionId, extensionName));
}

function withdraw(entry: PendingPermission): void {
  const { request, generation, answer } = entry;
  const { sessionId, toolCall } = request;
  const key = keyOf(sessionId, toolCall.toolCallId);
  if (pending.get(key) !== entry) return;
  pending.delete(key);
  notify();
  acpChatSessionActions.cancelPermissionRequest(sessionId, toolCall.toolCallId, generation);
  // The turn goes on when it was answered elsewhere.
  acpChatSessionActions.resolveUserInputRequest(
    sessionId,
    acpPermissionUserInputRequestId(toolCall.toolCallId),
  );
  answer(outcomeOf(request, 'cancel'));
}

export interface PermissionRequestOptions {
  readonly options: RequestPermissionRequest['options'];
  /** The same operation can be allowed for the rest of the session. */
  readonly allowSession: boolean;
}

export function getPermissionRequestOptions(
  sessionId: string,
  toolCallId: string,
  generation: string,
): PermissionRequestOptions | undefined {
  const entry = findPending(sessionId, toolCallId, generation);
  return entry && { options: entry.request.options, allowSession: entry.scope !== undefined };
}

function findPending(sessionId: string, toolCallId: string, generation: string) {
  const entry = pending.get(keyOf(sessionId, toolCallId));
  return entry?.generation === generation ? entry : undefined;
}

function notify(): void {
  version.set(version.get() + 1);
}

function outcomeOf(
  { options }: RequestPermissionRequest,
  decision: PermissionDecision,
): RequestPermissionResponse {
  const option = options.find(({ kind }) => kind === optionKinds[decision]);
  return {
    outcome: option ? { outcome: 'selected', optionId: option.optionId } : { outcome: 'cancelled' },
  };
}

/** Equal texts mean the same tool with the same arguments in the same folder. */
function permissionScopeOf(request: RequestPermissionRequest): string | undefined {
  const { sessionId, toolCall, options } = request;
  const { content, rawInput, kind, locations } = toolCall;
  const offers = (wanted: PermissionOptionKind) => options.some((option) => option.kind === wanted);
  // Content is a warning about this one call.
  if (content?.length || !isFilledRecord(rawInput)) return undefined;
  if (!offers('allow_once') || !offers('allow_always')) return undefined;
  const identity = toolIdentityOf(request);
  if (!identity.toolName) return undefined;
  const folder = acpChatSessionStore.getSnapshot(sessionId)?.session?.working_dir;
  const { toolName, extensionName } = identity;
  return JSON.stringify([folder, { toolName, extensionName }, kind, locations, rawInput]);
}

const isFilledRecord = (value: unknown) => isObject(value) && Object.keys(value).length > 0;

function toolIdentityOf({ sessionId, toolCall }: RequestPermissionRequest) {
  const names = readToolCallNames(toolCall);
  if (names.toolName) return names;
  const messages = acpChatSessionStore.getSnapshot(sessionId)?.messages ?? [];
  const requests = messages.flatMap(getToolRequests).filter(({ id }) => id === toolCall.toolCallId);
  const [only] = requests;
  return requests.length === 1 && only?._meta ? readToolCallNames(only) : {};
}
