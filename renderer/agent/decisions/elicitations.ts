/*
 * Keeps the forms that an agent has asked the user to fill in, and answers each request once its
 * form is submitted, cancelled or timed out. A request becomes an entry in a shared map and a card
 * in the chat, and its promise stays open until the entry is closed. Closing removes the entry
 * first, so whichever of user, timer or abort comes later finds nothing and changes nothing.
 */
import type {
  CreateElicitationRequest,
  CreateElicitationResponse,
  ElicitationContentValue,
} from '@agentclientprotocol/sdk';
import { acpElicitationUserInputRequestId } from '../conversation/agentUpdates.ts';
import { acpChatSessionActions } from '../conversation/chatSessionStore.ts';
import { anyMap } from '../records/zod.ts';
import { type AgentQuestion, followQuestion } from '../session/sessions.ts';

/**
 * Five minutes, after which the agent gets a cancel.
 */
const FORM_LIMIT_MS = 300_000;

interface OpenForm extends AgentQuestion {
  readonly sessionId: string;
  readonly id: string;
  /** What is asked, to know the question again. */
  readonly question: string;
  readonly timer: ReturnType<typeof setTimeout>;
  readonly answer: (response: CreateElicitationResponse) => void;
}

const openForms = new Map<string, OpenForm>();

/**
 * The separator keeps pairs apart that would otherwise join to the same text, such as 'a' with
 * 'bc' and 'ab' with 'c'.
 */
const keyOf = (sessionId: string, id: string) => `${sessionId}\0${id}`;

/** Waits for the user to fill in a form; the card is shown by the chat of the session. */
export function handleElicitationRequest(
  params: CreateElicitationRequest,
  isManagedBackend = false,
  signal?: AbortSignal,
): Promise<CreateElicitationResponse> {
  // A request that is no form, or names no session, has no chat to show it and is cancelled at
  // once.
  if (params.mode !== 'form' || !('sessionId' in params) || typeof params.sessionId !== 'string') {
    return Promise.resolve({ action: 'cancel' });
  }
  const { sessionId } = params;
  const question = JSON.stringify([params.message, params.requestedSchema]);
  const lost = [...openForms.values()].find(
    (form) => form.isLost && form.sessionId === sessionId && form.question === question,
  );
  clearTimeout(lost?.timer);
  // Under its old id the form keeps what the user has filled in.
  const id = lost?.id ?? `acp_elicitation_${crypto.randomUUID()}`;
  const { promise, resolve } = Promise.withResolvers<CreateElicitationResponse>();
  const giveUp = () => {
    // A repeated question reuses the id, so the key alone does not tell whether this form is still
    // the open one.
    if (openForms.get(keyOf(sessionId, id)) !== form) return;
    close(sessionId, id, 'cancelled', { action: 'cancel' });
    resolveInput(sessionId, id);
  };
  const timer = setTimeout(giveUp, FORM_LIMIT_MS);
  const form: OpenForm = { sessionId, id, question, isLost: false, timer, answer: resolve };
  // The entry must exist before the card is shown, or a quick answer would find no form.
  openForms.set(keyOf(sessionId, id), form);
  followQuestion(sessionId, form, signal, giveUp);
  // Only our own agent server is believed about who is asking.
  const requester = isManagedBackend ? requesterOf(params) : undefined;
  acpChatSessionActions.applyElicitationRequest({ id, sessionId, request: params, requester });
  return promise;
}

/** False when the form was answered or cancelled meanwhile. */
export function submitElicitation(
  sessionId: string,
  id: string,
  content: Record<string, ElicitationContentValue>,
): boolean {
  // A lost form stays in the map, so that the same question asked again can take over its id.
  if (openForms.get(keyOf(sessionId, id))?.isLost) return false;
  if (!close(sessionId, id, 'submitted', { action: 'accept', content })) return false;
  resolveInput(sessionId, id);
  return true;
}

export function cancelSessionElicitations(sessionId: string): void {
  for (const form of openForms.values()) {
    if (form.sessionId === sessionId) {
      close(sessionId, form.id, 'cancelled', { action: 'cancel' });
    }
  }
}

function close(
  sessionId: string,
  id: string,
  status: 'submitted' | 'cancelled',
  response: CreateElicitationResponse,
): boolean {
  const form = openForms.get(keyOf(sessionId, id));
  if (!form) return false;
  openForms.delete(keyOf(sessionId, id));
  clearTimeout(form.timer);
  acpChatSessionActions.setElicitationStatus(sessionId, id, status);
  form.answer(response);
  return true;
}

function resolveInput(sessionId: string, id: string): void {
  acpChatSessionActions.resolveUserInputRequest(sessionId, acpElicitationUserInputRequestId(id));
}

function requesterOf({ _meta }: CreateElicitationRequest): string | undefined {
  // A missing or malformed record gives undefined instead of throwing, and a blank name counts as
  // none.
  const requester = anyMap.safeParse(_meta?.['nimbrel']).data?.['elicitationRequester'];
  return typeof requester === 'string' ? requester.trim() || undefined : undefined;
}
