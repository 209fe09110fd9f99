/*
 * Turns messages, tool calls and session counters into the updates that windows receive. Each
 * builder only returns an object; sending it is left to the caller, and nothing is remembered
 * between calls. Replaying a stored message goes through the same builders, chosen by the type of
 * each part, so a reloaded conversation has the same shape as the updates built singly. Tool
 * updates are tied together by the call id, chunks by the message id.
 */
import type { JsonObject, ToolNotification } from '../contracts.ts';
import {
  isMeantFor,
  isShown,
  type Message,
  type MessagePart,
  type MessageUsage,
  type Notice,
} from './messages.ts';
import type { Session } from './sessionStore.ts';
import { translate } from '../texts/translate.ts';

/** What a window is told about a session: an update of the protocol, or one of the agent's own. */
export interface Update {
  /**
   * Set on status messages, message usage and session usage; absent on the updates that belong to
   * the protocol.
   */
  own?: boolean;
  update: { sessionUpdate: string } & JsonObject;
}

type ToolCallPart = Extract<MessagePart, { type: 'tool_call' }>;
type ToolResultPart = Extract<MessagePart, { type: 'tool_result' }>;
/**
 * Without the parts, a chunk can be built from a message whose content is not complete yet.
 */
type MessageHead = Omit<Message, 'parts'>;

/** The marks travel with each chunk: one without them would clear those of the chunk before. */
function chunkMeta({ id, created, metadata }: MessageHead): JsonObject {
  const { steer, foreign, inference } = metadata;
  const { outputTokenLimitReached, outputTokenLimitKind, fallbackContent } = metadata;
  // A mark that is not set is left out instead of being sent as false. The kind of token limit
  // travels only when the limit was reached.
  return {
    messageId: id,
    created,
    ...(steer && { steer }),
    ...(foreign && { foreign }),
    ...(inference && { inference }),
    ...(outputTokenLimitReached && { outputTokenLimitReached, outputTokenLimitKind }),
    ...(fallbackContent && { fallbackContent }),
  };
}

function chunk(sessionUpdate: string, message: MessageHead, content: JsonObject): Update {
  return {
    update: {
      sessionUpdate,
      messageId: message.id,
      content,
      _meta: { nimbrel: chunkMeta(message) },
    },
  };
}

/**
 * Every role other than user counts as the agent, so the result is either user_message_chunk or
 * agent_message_chunk.
 */
export function messageChunk(message: MessageHead, content: JsonObject): Update {
  return chunk(`${message.role === 'user' ? 'user' : 'agent'}_message_chunk`, message, content);
}

export function thoughtChunk(message: MessageHead, text: string): Update {
  return chunk('agent_thought_chunk', message, { type: 'text', text });
}

/** What names a tool call in its updates and in the question whether it may run. */
export function toolCallRecord(message: MessageHead, call: ToolCallPart): JsonObject {
  // The status is pending even for a call replayed from storage; the update made from its result,
  // with the same toolCallId, moves it on.
  return {
    toolCallId: call.id,
    title: call.title,
    kind: call.kind,
    status: 'pending',
    rawInput: call.input,
    _meta: {
      nimbrel: {
        ...chunkMeta(message),
        toolCall: { toolName: call.name, extensionName: call.extension },
      },
    },
  };
}

export function toolCallUpdate(message: MessageHead, call: ToolCallPart): Update {
  return { update: { sessionUpdate: 'tool_call', ...toolCallRecord(message, call) } };
}

/**
 * Needs no message, since the call id alone finds the call. Without a notification it just reports
 * that the call is running. The notification lies directly in _meta, not under nimbrel.
 */
export function toolProgress(callId: string, notification?: ToolNotification): Update {
  return {
    update: {
      sessionUpdate: 'tool_call_update',
      toolCallId: callId,
      status: 'in_progress',
      ...(notification && { _meta: { toolNotification: notification } }),
    },
  };
}

/** Ends a tool call. Title and kind are repeated for windows that joined after its start. */
export function toolEnd(message: MessageHead, result: ToolResultPart): Update {
  // Only entries of type content can be withheld from the user; entries of other types pass
  // unchecked.
  const content = result.content.filter(
    (entry) => entry.type !== 'content' || isMeantFor('user', entry.content),
  );
  // A stopped call still ends as completed or failed, and stopped is an extra mark beside that.
  // For an app, the tool name is cut out of the full name by length: the extension's name plus two
  // separator characters. With extension orvane-search, the name orvane-search__web_fetch loses 15
  // characters and leaves web_fetch. The prefix itself is not checked.
  return {
    update: {
      sessionUpdate: 'tool_call_update',
      toolCallId: result.callId,
      title: result.title,
      kind: result.kind,
      status: result.failed ? 'failed' : 'completed',
      content,
      ...(result.structured && { rawOutput: result.structured }),
      _meta: {
        nimbrel: {
          messageId: message.id,
          created: message.created,
          toolCall: { toolName: result.name, extensionName: result.extension },
          ...(result.stopped && { stopped: true }),
          ...(result.meta && { toolResultMeta: result.meta }),
          ...(result.subagentId && { subagentSessionId: result.subagentId }),
          ...(result.appResource && {
            mcpApp: {
              resourceUri: result.appResource,
              extensionName: result.extension,
              toolName: result.name.slice(result.extension.length + 2),
              toolNameIsActual: true,
            },
          }),
        },
      },
    },
  };
}

/**
 * Callers pass the text untranslated, as translation happens here.
 */
export function statusMessage(type: 'notice' | 'progress', text: string): Update {
  const status = { type, message: translate(text) };
  return { own: true, update: { sessionUpdate: 'status_message', status } };
}

/**
 * Has the same shape as a status message, so a window handles both alike; the two extra fields
 * appear only when the notice carries them.
 */
export function noticeUpdate({ type, text, creditsExhausted, failure }: Notice): Update {
  const status = {
    type,
    message: translate(text),
    ...(creditsExhausted && { creditsExhausted }),
    ...(failure && { failure }),
  };
  return { own: true, update: { sessionUpdate: 'status_message', status } };
}

export function messageUsage(messageId: string, usage: MessageUsage): Update {
  return { own: true, update: { sessionUpdate: 'message_usage', messageId, usage } };
}

/**
 * The cost is compared with undefined, so a cost of 0 is still sent.
 */
export function sessionUsage(session: Session): Update {
  return {
    own: true,
    update: {
      sessionUpdate: 'usage_update',
      used: session.usedTokens,
      contextLimit: session.contextLimit,
      accumulatedInputTokens: session.inputTokens,
      accumulatedOutputTokens: session.outputTokens,
      ...(session.cost !== undefined && { accumulatedCost: session.cost }),
    },
  };
}

/**
 * A null id is sent as such, which tells a window that no run is active. This update, the replay
 * mark and the title share one sessionUpdate name, so a receiver must look at which field is
 * present.
 */
export function activeRun(activeRunId: string | null): Update {
  return { update: { sessionUpdate: 'session_info_update', _meta: { nimbrel: { activeRunId } } } };
}

/** The whole conversation follows: what a window heard before of the running turn comes again. */
export function replayStart(): Update {
  return { update: { sessionUpdate: 'session_info_update', _meta: { nimbrel: { replay: true } } } };
}

export function titleUpdate(title: string): Update {
  return { update: { sessionUpdate: 'session_info_update', title } };
}

/**
 * There is no default case: under strict null checks, a new part type without a case here fails to
 * compile. Text and image parts are passed on whole as the content.
 */
function partUpdate(message: Message, part: MessagePart): Update {
  switch (part.type) {
    case 'text':
    case 'image':
      return messageChunk(message, part);
    case 'thinking':
      return thoughtChunk(message, part.text);
    case 'tool_call':
      return toolCallUpdate(message, part);
    case 'tool_result':
      return toolEnd(message, part);
    case 'notice':
      return noticeUpdate(part);
  }
}

/** A stored message as a window that loads the session gets it; nothing for a hidden one. */
export function replayUpdates(message: Message): Update[] {
  // A hidden message does not report its usage either.
  if (!message.metadata.userVisible) return [];
  // Parts keep their stored order, so a call that is stored before its result is also announced
  // before it ends.
  const updates = message.parts.filter(isShown).map((part) => partUpdate(message, part));
  const { usage } = message.metadata;
  // Usage comes last, after the chunks of its message. Shown text, a tool call and usage give
  // three updates: the chunk, tool_call, message_usage. A visible message with no part to show
  // still reports its usage.
  return usage ? [...updates, messageUsage(message.id, usage)] : updates;
}
