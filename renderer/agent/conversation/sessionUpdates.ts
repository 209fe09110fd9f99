/*
 * Folds a stream of agent updates for one session into a list of messages and answers each update
 * with the changes it caused. The list is immutable: a change swaps in a new one, and lookup
 * tables beside it give the positions of a message id, the tool calls already answered and the
 * open cards. Appending and replacing in place keep those tables valid, while removing or moving
 * messages shifts positions and so rebuilds them. Chunks, thoughts and tool calls first look for
 * the message they continue and begin a new one otherwise. Fields of a tool call are gathered
 * across its updates until a final status turns them into a response part.
 */
import type {
  ContentChunk,
  RequestPermissionRequest,
  SessionInfoUpdate,
  SessionNotification,
  ToolCall,
  ToolCallUpdate,
} from '@agentclientprotocol/sdk';
import {
  isStoppedCall,
  readChunkMeta,
  readSessionInfoMeta,
  readSubagentName,
  readToolCallNames,
  readToolResultMeta,
  toolNotificationFromUpdate,
  type ChunkMeta,
} from '../agentMeta.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import type { TokenState, ToolNotification } from './snapshot.ts';
import {
  createLocalId,
  createNotice,
  isElicitationPart,
  isToolConfirmationPart,
  nowInSeconds,
  type JsonObject,
  type Message,
  type MessageContent,
  type MessageInference,
  type MessageMetadata,
  type ToolPartMetadata,
  type ToolResponseMetadata,
} from '../message.ts';
import type { NimbrelSessionNotification, StatusRecord } from '../records/notifications.ts';
import { SharedList } from './sharedList.ts';
import { toMessagePart, toToolResultContent } from './updateContent.ts';

/** What an update changes, for the store to take over. */
export type AdapterResult =
  | { readonly type: 'messages'; readonly messages: SharedList<Message> }
  | { readonly type: 'tokenState'; readonly tokenState: Partial<TokenState> }
  | { readonly type: 'progressMessage'; readonly message: string }
  | {
      readonly type: 'sessionInfo';
      readonly name?: string | undefined;
      /** Null: no turn runs any more. Absent: nothing said. */
      readonly activeRunId?: string | null | undefined;
    }
  /** The agent has taken a message that was sent into the running turn. */
  | { readonly type: 'localSteerConfirmed'; readonly messageId: string }
  | { readonly type: 'notification'; readonly notification: ToolNotification };

export interface PendingPermissionRequest {
  /** New for every request, also for the same tool call. */
  readonly generation: string;
  readonly request: RequestPermissionRequest;
}

/**
 * The id serves as the message id, as the key of the card and as the handle by which a later
 * status finds it.
 */
export interface PendingElicitation {
  readonly id: string;
  readonly sessionId: string;
  readonly request: { readonly message: string; readonly requestedSchema?: unknown };
  readonly requester?: string | undefined;
}

/** The fields of a tool call as its updates have set them so far. */
type ToolCallState = Partial<Omit<ToolCallUpdate, '_meta'>>;

/**
 * Card messages hold this very object as their metadata, so metadata must be replaced by a copy
 * and never changed in place.
 */
const VISIBLE: MessageMetadata = { userVisible: true, agentVisible: true };

/**
 * Turns the agent's updates of one session into its conversation. Each update replaces only the
 * message it touches and finds it without a search, however long the conversation is.
 */
export class MessageAdapter {
  #messages: SharedList<Message>;
  /** Where the messages of an id stand, in order. */
  #positions = new Map<string, number[]>();
  /**
   * Ids of tool calls that have a response part, so that a repeated final update adds no second
   * one.
   */
  #answeredCalls = new Set<string>();
  /** Tool calls and information requests that have a card. */
  #cards = new Set<string>();
  /**
   * An entry lives from the first news of a call to its final status. It cannot be rebuilt from
   * the messages.
   */
  readonly #toolCalls = new Map<string, ToolCallState>();
  /** What the agent has sent so far of messages sent into a running turn, by message id. */
  readonly #steerTexts: Map<string, string>;

  constructor(messages: SharedList<Message>, steerTexts: ReadonlyMap<string, string>) {
    this.#messages = messages;
    // Copied because entries are added and cleared here, which must not reach the map of the
    // caller.
    this.#steerTexts = new Map(steerTexts);
    // Reads the messages, so it has to come after they are set.
    this.#index();
  }

  get messages(): SharedList<Message> {
    return this.#messages;
  }

  getMessages(): readonly Message[] {
    return this.#messages.toArray();
  }

  getStreamedSteerMessageIds(): Set<string> {
    return new Set(this.#steerTexts.keys());
  }

  hasMessage(id: string): boolean {
    return this.#positions.has(id);
  }

  apply({ update }: SessionNotification): AdapterResult[] {
    switch (update.sessionUpdate) {
      case 'user_message_chunk':
        return this.#addMessageChunk('user', update);
      case 'agent_message_chunk':
        return this.#addMessageChunk('assistant', update);
      case 'agent_thought_chunk':
        return this.#addThought(update);
      case 'tool_call':
        return this.#startToolCall(update);
      case 'tool_call_update':
        return this.#updateToolCall(update);
      case 'session_info_update':
        // The start of a replay empties the conversation, and nothing else in that update is read.
        if (readSessionInfoMeta(update).startsReplay) return this.#startAgain();
        return readSessionInfo(update);
      default:
        return [];
    }
  }

  applyNimbrel({ sessionId, update }: NimbrelSessionNotification): AdapterResult[] {
    switch (update.sessionUpdate) {
      case 'usage_update': {
        const { accumulatedInputTokens, accumulatedOutputTokens, accumulatedCost } = update;
        // The total in use comes from the agent, while the accumulated total is added up here:
        // 1200 input and 300 output tokens give 1500. The cost key is left out when the agent
        // names no cost.
        const tokenState = {
          totalTokens: update.used,
          contextLimit: update.contextLimit,
          accumulatedInputTokens,
          accumulatedOutputTokens,
          accumulatedTotalTokens: accumulatedInputTokens + accumulatedOutputTokens,
          ...(accumulatedCost !== undefined && { accumulatedCost }),
        };
        return [{ type: 'tokenState', tokenState }];
      }
      case 'status_message':
        // Progress is passed on without touching the conversation. Other statuses become a notice
        // message in it.
        return update.status.type === 'progress'
          ? [{ type: 'progressMessage', message: update.status.message }]
          : this.#addNotice(sessionId, update.status);
      case 'message_usage': {
        const position = this.#findUsageTarget(update.messageId);
        // A failed search gives -1, for which the list answers undefined; it does not count from
        // the end as an array's `at` does.
        const message = this.#messages.at(position);
        if (!message) return [];
        const metadata = { ...message.metadata, usage: update.usage };
        return this.#replace(position, { ...message, metadata });
      }
      default:
        return [];
    }
  }

  /** Shows the card of a request in place of an older one for the same tool call. */
  applyPermissionRequest({ generation, request }: PendingPermissionRequest): AdapterResult[] {
    const { toolCall } = request;
    const id = toolCall.toolCallId;
    // Without a generation, cards of this call go whatever request they came from. The check
    // spares a walk through all messages for a call that has no card.
    if (this.#cards.has(id)) this.#removeConfirmations(id);
    // Must follow the removal, which rebuilds the card table from the remaining messages and would
    // lose the id again.
    this.#cards.add(id);
    // The first text block among the content items becomes the prompt; diffs and other items are
    // passed over.
    const prompt = toolCall.content
      ?.filter((item) => item.type === 'content')
      .find(({ content }) => content.type === 'text')?.content;
    const subagent = readSubagentName(request);
    // The name falls back from the one in the metadata to the title and then to the call id, so
    // the card has one in any case. Input that is not an object is shown as no arguments.
    const data = {
      actionType: 'toolConfirmation' as const,
      generation,
      id,
      toolName: readToolCallNames(toolCall).toolName ?? toolCall.title ?? id,
      arguments: isObject(toolCall.rawInput) ? toolCall.rawInput : {},
      ...(prompt?.type === 'text' && { prompt: prompt.text }),
      ...(subagent && { subagent }),
    };
    return this.#append({
      id: `acp_permission_${id}`,
      role: 'assistant',
      created: nowInSeconds(),
      content: [{ type: 'actionRequired', data }],
      metadata: VISIBLE,
    });
  }

  /**
   * With a generation, only the card of that request is withdrawn. If request "b" has replaced "a"
   * for the same call, cancelling "a" removes nothing, returns no changes and leaves the tool
   * request's status alone.
   */
  cancelPermissionRequest(toolCallId: string, generation?: string): AdapterResult[] {
    if (!this.#cards.has(toolCallId)) return [];
    if (!this.#removeConfirmations(toolCallId, generation)) return [];
    // Reports the list even when no tool request matches, which is needed because the card has
    // already been taken out.
    return this.#changeParts((part) =>
      part.type === 'toolRequest' && part.id === toolCallId
        ? { ...part, metadata: { ...part.metadata, status: 'cancelled' } }
        : part,
    );
  }

  applyElicitationRequest({ id, request, requester }: PendingElicitation): AdapterResult[] {
    // A repeated request keeps the first card and its answer, and only reports the list as it
    // stands.
    if (this.#cards.has(id)) return this.#changed();
    this.#cards.add(id);
    const data = {
      actionType: 'elicitation' as const,
      id,
      message: request.message,
      requested_schema: isObject(request.requestedSchema) ? request.requestedSchema : {},
      ...(requester !== undefined && { requester }),
    };
    return this.#append({
      id,
      role: 'assistant',
      created: nowInSeconds(),
      content: [{ type: 'actionRequired', data }],
      metadata: VISIBLE,
    });
  }

  applyElicitationStatus(id: string, status: 'submitted' | 'cancelled'): AdapterResult[] {
    if (!this.#cards.has(id)) return [];
    // Both flags are set each time, so a later status fully overrides an earlier one. The card
    // itself stays in the conversation.
    const answer = { isSubmitted: status === 'submitted', isCancelled: status === 'cancelled' };
    return this.#changeParts((part) =>
      isElicitationPart(part) && part.data.id === id
        ? { ...part, data: { ...part.data, ...answer } }
        : part,
    );
  }

  /**
   * Tool call fields and steer texts are cleared by hand because the index does not cover them.
   * Steer texts left behind would make replayed chunks extend old text instead of starting over.
   */
  #startAgain(): AdapterResult[] {
    this.#messages = SharedList.of();
    this.#toolCalls.clear();
    this.#steerTexts.clear();
    this.#index();
    return this.#changed();
  }

  /**
   * Rebuilds what can be derived from the messages, at a cost that grows with the conversation. It
   * is needed after every change that shifts positions.
   */
  #index(): void {
    this.#positions = new Map();
    this.#answeredCalls = new Set();
    this.#cards = new Set();
    for (const [position, message] of this.#messages.toArray().entries()) {
      this.#notePosition(message.id, position);
      for (const part of message.content) {
        if (part.type === 'toolResponse') this.#answeredCalls.add(part.id);
        else if (part.type === 'actionRequired') this.#cards.add(part.data.id);
      }
    }
  }

  /**
   * Messages of different roles may share an id, hence a list of positions. It stays ascending
   * because indexing runs from the front and later entries are made for the last message.
   */
  #notePosition(id: string | undefined, position: number): void {
    if (id === undefined) return;
    const positions = this.#positions.get(id);
    if (positions) positions.push(position);
    else this.#positions.set(id, [position]);
  }

  #changed(): AdapterResult[] {
    return [{ type: 'messages', messages: this.#messages }];
  }

  #append(message: Message): AdapterResult[] {
    // The length before appending is the position of the new message: with 5 messages it lands at
    // 5. Noted after the append, it would be one too high.
    this.#notePosition(message.id, this.#messages.length);
    this.#messages = this.#messages.append(message);
    return this.#changed();
  }

  /** The new message must have the id of the old one. */
  #replace(position: number, message: Message): AdapterResult[] {
    this.#messages = this.#messages.replace(position, message);
    return this.#changed();
  }

  /**
   * The agent takes a message into its turn only behind the results of the tools that ran meanwhile,
   * which belong to what stands above it.
   */
  #moveToEnd(position: number): void {
    const message = this.#messages.at(position);
    // Covers both an id that was not found, given as -1, and a message that is already last.
    if (!message || position === this.#messages.length - 1) return;
    this.#messages = SharedList.of([...this.#messages.toArray().toSpliced(position, 1), message]);
    // Messages behind the old place move up by one. Moving position 1 of 4 turns 2 and 3 into 1
    // and 2 and puts the message at 3.
    this.#index();
  }

  /** The first message of an id, by one of the two roles if given; -1 when there is none. */
  #find(id: string | null | undefined, role?: Message['role']): number {
    // An empty id counts as none.
    if (!id) return -1;
    const positions = this.#positions.get(id) ?? [];
    return positions.find((at) => !role || this.#messages.at(at)?.role === role) ?? -1;
  }

  /** The message that a chunk continues; -1 when the chunk begins a new one. */
  #findContinued(role: Message['role'], id: string | undefined, created?: number): number {
    // A known id wins wherever its message stands, so a late chunk still reaches a message that
    // others have followed.
    const known = this.#find(id, role);
    if (known >= 0) return known;
    const position = this.#messages.length - 1;
    const last = this.#messages.at(position);
    // Without a known id only the last message can be continued, and only by the same role and if
    // the agent sees it. Text thus does not run into a message hidden from the agent.
    if (last?.role !== role || last.metadata.agentVisible === false) return -1;
    // A chunk without an id joins the last message even when that one has an id. A chunk with a
    // new id does so only if the last message has none.
    if (id === undefined) return position;
    if (last.id) return -1;
    // The agent began this message without an id and names it now.
    this.#notePosition(id, position);
    // Here the message gains an id, which a replacement does not index; the position is therefore
    // noted separately just before.
    this.#replace(position, { ...last, id, created: created ?? last.created });
    return position;
  }

  #addMessageChunk(role: Message['role'], chunk: ContentChunk): AdapterResult[] {
    const part = toMessagePart(chunk.content);
    if (!part) return [];
    const meta = readChunkMeta(chunk);
    // An empty string falls through to the next source, which `??` would not allow.
    const id = chunk.messageId || meta.messageId || undefined;
    // True as long as no agent text is recorded for this id. Later chunks find the recorded text
    // and leave the message where it is.
    const isTaken = meta.steer && role === 'user' && id && !this.#steerTexts.has(id);
    if (isTaken) this.#moveToEnd(this.#find(id, role));
    // Has to follow the move, which changes positions.
    const position = this.#findContinued(role, id, meta.created);
    const message = this.#messages.at(position);
    if (!message) return this.#startMessage(role, id, part, meta);

    // The placeholder for an answer that never came is not needed behind one that did.
    const isLateFallback =
      meta.outputTokenLimitReached && meta.fallbackContent && message.content.length > 0;
    const metadata = continueMetadata(message, {
      ...meta,
      fallbackContent: isLateFallback ? undefined : meta.fallbackContent,
    });
    // If "Hello" has arrived and a placeholder follows with the token limit, the text stays
    // "Hello" and only the limit is recorded.
    const content = isLateFallback ? message.content : this.#addPart(message, part, meta);
    const results = this.#replace(position, { ...message, content, metadata });
    // The mark is not taken over from a chunk, so `metadata.steer` tells that the message carried
    // it before. A message begun by this very chunk returns earlier and confirms nothing, while
    // further chunks repeat the confirmation.
    if (meta.steer && role === 'user' && metadata.steer && message.id) {
      results.push({ type: 'localSteerConfirmed', messageId: message.id });
    }
    return results;
  }

  #startMessage(
    role: Message['role'],
    id: string | undefined,
    part: MessageContent,
    meta: ChunkMeta,
  ): AdapterResult[] {
    const { steer, foreign, outputTokenLimitReached, outputTokenLimitKind, fallbackContent } = meta;
    // Recording the first text lets the next chunk extend it, and keeps that chunk from moving the
    // message again.
    if (steer && role === 'user' && id && part.type === 'text') this.#steerTexts.set(id, part.text);
    const metadata = {
      ...VISIBLE,
      ...(steer && { steer }),
      ...(foreign && { foreign }),
      ...(outputTokenLimitReached && { outputTokenLimitReached }),
      ...(outputTokenLimitKind && { outputTokenLimitKind }),
      ...(fallbackContent && { fallbackContent }),
    };
    return this.#append(createMessage(role, id, meta, [part], metadata));
  }

  #addPart({ id, role, content, metadata }: Message, part: MessageContent, meta: ChunkMeta) {
    // Suppose the message shows "Use tabs" and nothing is recorded yet. The chunk "Use " replaces
    // the text with "Use ", and the chunk "tabs" then gives "Use tabs" rather than "Use tabsUse
    // tabs". Parts behind the first stay.
    if (part.type === 'text' && meta.steer && role === 'user' && metadata.steer) {
      if (content[0]?.type === 'text') {
        // The message may show what the user typed already: the agent's text takes its place.
        const text = ((id && this.#steerTexts.get(id)) ?? '') + part.text;
        if (id) this.#steerTexts.set(id, text);
        return content.with(0, { ...part, text });
      }
    }
    const last = content.at(-1);
    if (part.type === 'text' && last?.type === 'text') {
      // Streamed pieces grow one part: "Hel" and "lo" become "Hello". A part of another kind in
      // between starts a new text part.
      return content.with(-1, { ...last, text: last.text + part.text });
    }
    // An image equal in type and data to one already in the message is dropped, wherever that one
    // stands.
    return part.type === 'image' && content.some((known) => isSameImage(known, part))
      ? content
      : [...content, part];
  }

  #addThought(chunk: ContentChunk): AdapterResult[] {
    if (chunk.content.type !== 'text') return [];
    const { text } = chunk.content;
    const meta = readChunkMeta(chunk);
    const id = chunk.messageId || meta.messageId || undefined;
    const position = this.#continueAssistant(id, meta);
    const message = this.#messages.at(position);
    if (!message) return [];
    // Only a thought at the very end is extended. After text or a tool request, a new thinking
    // part begins, which keeps the order of events.
    const last = message.content.at(-1);
    const content =
      last?.type === 'thinking'
        ? message.content.with(-1, { ...last, thinking: last.thinking + text })
        : [...message.content, { type: 'thinking' as const, thinking: text, signature: '' }];
    // Passed on from the message because a missing value would clear it: a thought says nothing
    // about the placeholder.
    const { fallbackContent } = message.metadata;
    const metadata = continueMetadata(message, { ...meta, fallbackContent });
    return this.#replace(position, { ...message, content, metadata });
  }

  /** The assistant message that a thought or tool call belongs to, made when it is missing. */
  #continueAssistant(id: string | undefined, meta: ChunkMeta): number {
    const position = this.#findContinued('assistant', id, meta.created);
    if (position >= 0) return position;
    // The result can be dropped since the callers replace this message at once and report that
    // list.
    this.#append(createMessage('assistant', id, meta, [], VISIBLE));
    return this.#messages.length - 1;
  }

  #startToolCall(call: ToolCall): AdapterResult[] {
    // Done before anything else so that later updates, which may carry only a status, still find
    // the title, kind and input.
    this.#mergeToolCall(call);
    const meta = readChunkMeta(call);
    const position = this.#continueAssistant(meta.messageId || undefined, meta);
    const message = this.#messages.at(position);
    if (!message) return [];
    const { operationLogs, inference } = meta;
    // The message's own metadata stands in for the chunk's, which keeps the token limit and
    // placeholder fields. Only the logs and inference come from the call.
    const metadata = continueMetadata(message, { ...message.metadata, operationLogs, inference });
    // A call announced twice keeps its first request part, though its newer fields are still
    // merged for the response.
    const isKnown = message.content.some(
      (part) => part.type === 'toolRequest' && part.id === call.toolCallId,
    );
    const content = isKnown ? message.content : [...message.content, toToolRequest(call)];
    return this.#replace(position, { ...message, content, metadata });
  }

  /**
   * Absent fields leave earlier values alone, while null overwrites them. A call titled "Read
   * file" followed by an update with just the status "completed" yields both. `_meta` is kept out,
   * so it is read from each update on its own.
   */
  #mergeToolCall({ _meta, ...fields }: ToolCall | ToolCallUpdate): ToolCallState {
    const given = Object.entries(fields).filter(([, value]) => value !== undefined);
    const state = { ...this.#toolCalls.get(fields.toolCallId), ...Object.fromEntries(given) };
    this.#toolCalls.set(fields.toolCallId, state);
    return state;
  }

  #updateToolCall(update: ToolCallUpdate): AdapterResult[] {
    const id = update.toolCallId;
    const state = this.#mergeToolCall(update);
    // The merged status decides, so an update that names none goes by the last one known. Until
    // the call ends, the conversation does not change and at most a notification goes out.
    if (state.status !== 'completed' && state.status !== 'failed') {
      const notification = toolNotificationFromUpdate(update);
      return notification ? [{ type: 'notification', notification }] : [];
    }
    // The fields are no longer needed once the call has ended; the local `state` still holds them
    // for the response.
    this.#toolCalls.delete(id);
    if (this.#answeredCalls.has(id)) return this.#changed();
    this.#answeredCalls.add(id);
    const part = toToolResponse(id, state, update);
    const meta = readChunkMeta(update);
    // Results that share a message id are gathered in one user message. Without an id, or for the
    // first of them, a new message is made.
    const position = this.#find(meta.messageId, 'user');
    const message = this.#messages.at(position);
    if (message)
      return this.#replace(position, { ...message, content: [...message.content, part] });
    const messageId = meta.messageId || undefined;
    // Only the time is handed on, so logs in the update do not enter the message.
    const { created } = meta;
    return this.#append(createMessage('user', messageId, { created }, [part], VISIBLE));
  }

  #addNotice(sessionId: string, status: StatusRecord): AdapterResult[] {
    const { message, creditsExhausted, failure } = status;
    // The local id is added because two notices may fall within the same millisecond.
    const id = `acp_status_${sessionId}_${Date.now()}_${createLocalId()}`;
    return this.#append(createNotice(id, message, creditsExhausted, failure));
  }

  #findUsageTarget(id: string | null | undefined): number {
    const known = this.#find(id);
    if (known >= 0) return known;
    // Without a known id, usage goes to the latest assistant message with an answer. Messages that
    // hold nothing but cards or notices are skipped.
    for (let position = this.#messages.length - 1; position >= 0; position--) {
      const message = this.#messages.at(position);
      if (message?.role === 'assistant' && message.content.some(isAnswerPart)) return position;
    }
    return -1;
  }

  /** Tells whether it removed any. */
  #removeConfirmations(toolCallId: string, generation?: string): boolean {
    let removed = false;
    const kept = this.#messages.toArray().flatMap((message) => {
      const content = message.content.filter(
        (part) =>
          !isToolConfirmationPart(part) ||
          part.data.id !== toolCallId ||
          (generation !== undefined && part.data.generation !== generation),
      );
      // Untouched messages stay the same objects. One that loses its last part is dropped
      // entirely, which shifts those behind it.
      if (content.length === message.content.length) return [message];
      removed = true;
      return content.length > 0 ? [{ ...message, content }] : [];
    });
    if (!removed) return false;
    this.#messages = SharedList.of(kept);
    this.#index();
    return true;
  }

  /**
   * `change` must return the same object for a part it leaves alone, since identity decides
   * whether a message is replaced. Positions hold during the walk because nothing is added or
   * removed.
   */
  #changeParts(change: (part: MessageContent) => MessageContent): AdapterResult[] {
    for (const [position, message] of this.#messages.toArray().entries()) {
      const content = message.content.map(change);
      if (content.some((part, index) => part !== message.content[index])) {
        this.#replace(position, { ...message, content });
      }
    }
    return this.#changed();
  }
}

export function createMessageAdapter(
  messages: readonly Message[] | SharedList<Message> = [],
  steerTexts: ReadonlyMap<string, string> = new Map(),
): MessageAdapter {
  // An existing shared list is used as it is, which is fine because it never changes.
  const list = messages instanceof SharedList ? messages : SharedList.of(messages);
  return new MessageAdapter(list, steerTexts);
}

function createMessage(
  role: Message['role'],
  id: string | undefined,
  { created, operationLogs, inference }: ChunkMeta,
  content: MessageContent[],
  metadata: MessageMetadata,
): Message {
  // Logs and inference override those in the given metadata, and inference is kept for assistant
  // messages only. A missing time becomes the current one, in seconds.
  return {
    ...(id && { id }),
    role,
    created: created ?? nowInSeconds(),
    content,
    metadata: {
      ...metadata,
      ...(operationLogs && { operationLogs }),
      ...(inference && role === 'assistant' && { inference }),
    },
  };
}

/** Keeps the same record when the chunk says nothing new. */
function continueMetadata({ role, metadata }: Message, meta: ChunkMeta): MessageMetadata {
  // Absence means two things here: a chunk without limit or placeholder fields clears them, while
  // one without logs or inference keeps the known ones. For a user message the inference is never
  // taken from the chunk.
  const inference = role === 'assistant' ? meta.inference : undefined;
  const next = {
    outputTokenLimitReached: meta.outputTokenLimitReached,
    outputTokenLimitKind: meta.outputTokenLimitKind,
    fallbackContent: meta.fallbackContent,
    operationLogs: meta.operationLogs ?? metadata.operationLogs,
    inference: isSameInference(inference, metadata.inference) ? metadata.inference : inference,
  };
  // Compares by identity, so an equal but newly built log record still counts as a change.
  const isSame =
    next.outputTokenLimitReached === metadata.outputTokenLimitReached &&
    next.outputTokenLimitKind === metadata.outputTokenLimitKind &&
    next.fallbackContent === metadata.fallbackContent &&
    next.operationLogs === metadata.operationLogs &&
    next.inference === metadata.inference;
  return isSame ? metadata : { ...metadata, ...next };
}

function isSameInference(next: MessageInference | undefined, known?: MessageInference): boolean {
  // A chunk that names no inference counts as the same, so the known record is kept.
  if (!next) return true;
  return (
    next.provider === known?.provider &&
    next.requestedModel === known.requestedModel &&
    next.resolvedModel === known.resolvedModel
  );
}

function isSameImage(
  known: MessageContent,
  { data, mimeType }: { data: string; mimeType: string },
) {
  return known.type === 'image' && known.mimeType === mimeType && known.data === data;
}

function isAnswerPart(part: MessageContent): boolean {
  // Thoughts, tool requests and tool responses count as an answer too, not only text.
  return part.type !== 'actionRequired' && part.type !== 'systemNotification';
}

function readSessionInfo(update: SessionInfoUpdate): AdapterResult[] {
  const { activeRunId, queuedSteerMessageId } = readSessionInfoMeta(update);
  const results: AdapterResult[] = [];
  // The title counts only when not empty, but a run id of null must pass because it says that the
  // turn has ended. An update with neither yields no session info.
  if (update.title || activeRunId !== undefined) {
    const name = update.title || undefined;
    results.push({
      type: 'sessionInfo',
      ...(name && { name }),
      ...(activeRunId !== undefined && { activeRunId }),
    });
  }
  if (queuedSteerMessageId !== undefined) {
    results.push({ type: 'localSteerConfirmed', messageId: queuedSteerMessageId });
  }
  return results;
}

function toToolRequest(call: ToolCall): MessageContent {
  const { toolName, extensionName } = readToolCallNames(call);
  const metadata = toPartMetadata(call, extensionName);
  const args: JsonObject = isObject(call.rawInput) ? call.rawInput : {};
  // The status of `toolCall` is fixed; how far the call has come stands in the part's metadata.
  return {
    type: 'toolRequest',
    id: call.toolCallId,
    toolCall: { status: 'success', value: { name: toolName ?? call.title, arguments: args } },
    ...(Object.keys(metadata).length > 0 && { metadata }),
    ...(call._meta && { _meta: call._meta }),
  };
}

function toPartMetadata(call: ToolCallState, extensionName: string | undefined): ToolPartMetadata {
  // Null and empty values are left out, so a key that is present has a usable value.
  const { title, status, kind, locations } = call;
  return {
    ...(title && { title }),
    ...(status && { status }),
    ...(extensionName && { extensionName }),
    ...(kind && { kind }),
    ...(locations && { locations }),
  };
}

function toToolResponse(id: string, state: ToolCallState, update: ToolCallUpdate): MessageContent {
  const { rawOutput } = state;
  // Only undefined means no output, so results such as null, 0 or false are kept.
  const hasOutput = rawOutput !== undefined;
  // Later spreads win: a stopped call with the status "failed" shows as "cancelled" here, while
  // `isError` below stays true. Title, kind and locations come from the merged state, the
  // extension name from the final update alone.
  const metadata: ToolResponseMetadata = {
    ...toPartMetadata(state, readToolCallNames(update).extensionName),
    ...(isStoppedCall(update) && { status: 'cancelled' }),
    ...(hasOutput && { rawOutput }),
    ...(state.content && { content: state.content }),
  };
  const _meta = readToolResultMeta(update);
  // `toolResult.status` is "success" even for a failed call; the failure is told by `isError`.
  return {
    type: 'toolResponse',
    id,
    toolResult: {
      status: 'success',
      value: {
        content: toToolResultContent(state),
        isError: state.status === 'failed',
        ...(_meta && { _meta }),
        ...(hasOutput && { structuredContent: rawOutput }),
      },
    },
    ...(Object.keys(metadata).length > 0 && { metadata }),
  };
}
