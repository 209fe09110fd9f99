/*
 * Works out what the messages around each message mean for its row: whether its time is hidden,
 * which model answered before, and how its tool calls stand. `buildMessageRowContexts` first
 * collects chains, models, questions and request ids from the whole list, then walks it backwards
 * to pair calls with their responses. The result has one context for each message, in the same
 * order, so callers can look it up by index. Nothing is kept between calls.
 */
import {
  getPendingConfirmationIds,
  getTextAndImages,
  getToolConfirmation,
  getToolConfirmationPart,
  getToolRequests,
  getToolResponses,
  type Message,
  type ToolConfirmation,
  type ToolResponsePart,
} from '../../agent/message.ts';
import type { DelegationParse } from '../../agent/activity/delegations.ts';
import type { ToolCallState } from '../steps/toolStepGroups.ts';

export interface RowModelInfo {
  /** The model that answered, else the one that was asked. */
  readonly id: string;
  /**
   * Stays beside `id` because models are compared by it when either side is unconfirmed.
   */
  readonly requestedModel: string;
  readonly confirmed: boolean;
}

/** What the messages around a message mean for its row. */
export interface MessageRowContext {
  /**
   * True within a chain except for its last message, which shows the time for all.
   */
  readonly hideTimestamp: boolean;
  readonly isInToolCallChain: boolean;
  /** Only for messages that name their model. */
  readonly previousModel: RowModelInfo | null;
  /** One for each tool call of the message, in their order. */
  readonly toolStates: readonly ToolCallState[];
  /** The question of the message stands in the step that it is about. */
  readonly toolConfirmationShownInline: boolean;
}

const hasText = (message: Message): boolean => getTextAndImages(message).textContent.trim() !== '';

/** Runs of messages that only call tools; each holds the indexes of at least two messages. */
export function findToolCallChains(messages: readonly Message[]): number[][] {
  const chains: number[][] = [];
  let chain: number[] = [];
  // Ends the current run, dropping it if it has fewer than two messages, and begins the next with
  // the given indexes.
  const startAnew = (...indexes: number[]) => {
    if (chain.length > 1) chains.push(chain);
    chain = indexes;
  };
  for (const [index, message] of messages.entries()) {
    const hasRequests = message.content.some(({ type }) => type === 'toolRequest');
    if (hasRequests) {
      // Text opens a new run: with bare calls at 0 and 2 and text beside the call at 1, the result
      // is [[1, 2]].
      if (hasText(message)) startAnew(index);
      else chain.push(index);
    } else if (!message.content.some(({ type }) => type === 'toolResponse')) {
      // A message with tool responses does not get here, so calls at 0 and 2 with a result at 1
      // still form one run.
      startAnew();
    }
  }
  startAnew();
  return chains;
}

export function messageModelInfo({ role, metadata }: Message): RowModelInfo | null {
  const { inference, userVisible } = metadata;
  if (role !== 'assistant' || !userVisible || !inference) return null;
  const { requestedModel, resolvedModel } = inference;
  return { id: resolvedModel || requestedModel, requestedModel, confirmed: Boolean(resolvedModel) };
}

export function isSameModel(one: RowModelInfo, other: RowModelInfo): boolean {
  return one.confirmed && other.confirmed
    ? one.id === other.id
    : one.requestedModel === other.requestedModel;
}

function previousModels(messages: readonly Message[]): (RowModelInfo | null)[] {
  let tracked: RowModelInfo | null = null;
  return messages.map((message) => {
    const model = messageModelInfo(message);
    if (!model) return null;
    const previous = tracked;
    // An unconfirmed answer must not replace a confirmed one for the same request. If "auto"
    // resolves to A, then stays unresolved, then resolves to B, the third is still compared with A
    // and the change is seen.
    const isLessCertain =
      tracked?.confirmed && !model.confirmed && tracked.requestedModel === model.requestedModel;
    if (!isLessCertain) tracked = model;
    return previous;
  });
}

type IsActive = (confirmation: ToolConfirmation) => boolean;

/** The question of each tool call; one that still waits wins over those answered before. */
function collectConfirmations(
  messages: readonly Message[],
  isActive: IsActive | undefined,
): Map<string, ToolConfirmation> {
  const confirmations = new Map<string, ToolConfirmation>();
  for (const message of messages) {
    const confirmation = getToolConfirmation(message);
    // The first question for an id stays unless a later one is active.
    if (confirmation && (!confirmations.has(confirmation.id) || isActive?.(confirmation))) {
      confirmations.set(confirmation.id, confirmation);
    }
  }
  return confirmations;
}

export function buildMessageRowContexts(
  messages: readonly Message[],
  isConfirmationActive?: IsActive,
  jobs?: DelegationParse['byRequest'],
): MessageRowContext[] {
  const chains = findToolCallChains(messages);
  const chained = new Set(chains.flat());
  const withTime = new Set(chains.map((chain) => chain.at(-1)));
  const models = previousModels(messages);
  const confirmations = collectConfirmations(messages, isConfirmationActive);
  const pending = getPendingConfirmationIds(messages);
  const isPending = (id: string) => {
    // Without a callback the messages alone decide; with one, the collected question must also be
    // active.
    if (!pending.has(id) || !isConfirmationActive) return pending.has(id);
    const confirmation = confirmations.get(id);
    return confirmation !== undefined && isConfirmationActive(confirmation);
  };
  // Gathered from all messages, since a question may stand in another message than its call.
  const requestIds = new Set(
    messages.flatMap((message) => getToolRequests(message).map(({ id }) => id)),
  );

  const responses = new Map<string, { index: number; response: ToolResponsePart }>();
  const contexts: MessageRowContext[] = [];
  // This goes from the end: a response belongs to a request in an earlier message.
  for (let index = messages.length - 1; index >= 0; index--) {
    const message = messages[index]!;
    // Runs before this message's own responses are stored, so a call is paired only with responses
    // from later messages.
    const toolStates = getToolRequests(message).map(({ id, metadata }): ToolCallState => {
      const response = responses.get(id)?.response;
      const waits = isPending(id);
      const job = jobs?.get(id);
      return {
        requestId: id,
        response,
        confirmation: confirmations.get(id),
        isPending: waits,
        ...(job && { job }),
        ...(metadata?.status === 'cancelled' && !response && !waits && { cancelled: true }),
      };
    });
    for (const response of getToolResponses(message)) {
      const known = responses.get(response.id);
      // Walking backwards, the response from the latest message wins; within one message the last
      // one does.
      if (!known || known.index === index) responses.set(response.id, { index, response });
    }
    const question = getToolConfirmationPart(message);
    contexts.push({
      hideTimestamp: chained.has(index) && !withTime.has(index),
      isInToolCallChain: chained.has(index),
      previousModel: models[index] ?? null,
      toolStates,
      toolConfirmationShownInline: question !== undefined && requestIds.has(question.data.id),
    });
  }
  // The contexts were pushed from last to first.
  return contexts.reverse();
}
