/*
 * Reads the agent's untyped `_meta` fields into typed values for chunks, tool calls, tool results
 * and session updates. The readers go through readAgentMeta, which picks out the agent's own
 * object, and then test the runtime type of what they take. A field of the wrong type mostly
 * counts as absent instead of raising an error. Only toolNotificationFromUpdate looks directly
 * into `_meta`, and readToolMessage then builds its message by kind. No state changes here, so the
 * readers can be called in any order.
 */
import type { ToolCallUpdate } from '@agentclientprotocol/sdk';
import { isObject } from '../../shared/jsonObject.ts';
import type { ToolNotification } from './conversation/snapshot.ts';
import type {
  JsonObject,
  MessageInference,
  OutputTokenLimitKind,
  ToolResultMeta,
} from './message.ts';

export interface WithMeta {
  readonly _meta?: JsonObject | null | undefined;
}

/** What a chunk or tool call says about the message it belongs to. */
export interface ChunkMeta {
  readonly created?: number | undefined;
  readonly messageId?: string | undefined;
  readonly steer?: true | undefined;
  readonly foreign?: true | undefined;
  readonly outputTokenLimitReached?: true | undefined;
  readonly outputTokenLimitKind?: OutputTokenLimitKind | undefined;
  readonly fallbackContent?: true | undefined;
  readonly operationLogs?: readonly string[] | undefined;
  readonly inference?: MessageInference | undefined;
}

function text(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/**
 * Only the type is tested, so zero, negative numbers and fractions pass as they are.
 */
function number(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined;
}

/**
 * A flag is either true or absent: false, 1 and 'true' all give undefined, since the comparison
 * yields false and `false || undefined` is undefined.
 */
function flag(value: unknown): true | undefined {
  return value === true || undefined;
}

/** The agent's own fields, which it keeps under a name of its own. */
function readAgentMeta(holder: WithMeta): JsonObject | undefined {
  const meta = holder._meta?.['nimbrel'];
  return isObject(meta) ? meta : undefined;
}

/** A call that an MCP app makes: it is no step of the conversation. */
export function isAppCall(holder: WithMeta): boolean {
  return readAgentMeta(holder)?.['isAppCall'] === true;
}

/**
 * One object is shared by all holders without agent fields, so nobody may write to it.
 */
const NO_META: ChunkMeta = {};

export function readChunkMeta(holder: WithMeta): ChunkMeta {
  const meta = readAgentMeta(holder);
  if (!meta) return NO_META;
  // Entries that are not strings are dropped one by one: ['a', 1, 'b'] becomes ['a', 'b']. An
  // empty list stays a list and does not become undefined.
  const logs = meta['operationLogs'];
  // Each key is present here even when its value is undefined, so spreading this result over
  // another object would overwrite that object's values.
  return {
    created: number(meta['created']),
    messageId: text(meta['messageId']),
    steer: flag(meta['steer']),
    foreign: flag(meta['foreign']),
    outputTokenLimitReached: flag(meta['outputTokenLimitReached']),
    outputTokenLimitKind: readLimitKind(meta['outputTokenLimitKind']),
    fallbackContent: flag(meta['fallbackContent']),
    operationLogs: Array.isArray(logs)
      ? logs.filter((line): line is string => typeof line === 'string')
      : undefined,
    inference: readInference(meta['inference']),
  };
}

/**
 * An unknown kind reads as absent, while outputTokenLimitReached is read separately and can still
 * be true.
 */
function readLimitKind(value: unknown): OutputTokenLimitKind | undefined {
  return value === 'partial' || value === 'empty' || value === 'reasoning' ? value : undefined;
}

function readInference(value: unknown): MessageInference | undefined {
  if (!isObject(value)) return undefined;
  const provider = text(value['provider']);
  const requestedModel = text(value['requestedModel']);
  // Without both of these the whole inference is dropped; a missing resolvedModel alone is
  // tolerated.
  if (provider === undefined || requestedModel === undefined) return undefined;
  return { provider, requestedModel, resolvedModel: text(value['resolvedModel']) };
}

export interface ToolCallNames {
  readonly toolName?: string;
  readonly extensionName?: string;
}

export function readToolCallNames(holder: WithMeta): ToolCallNames {
  const names = readAgentMeta(holder)?.['toolCall'];
  if (!isObject(names)) return {};
  const toolName = text(names['toolName']);
  const extensionName = text(names['extensionName']);
  // A missing name leaves its key out altogether, because spreading `false` adds nothing. Unlike
  // ChunkMeta, this type does not list undefined among the values of its fields.
  return {
    ...(toolName !== undefined && { toolName }),
    ...(extensionName !== undefined && { extensionName }),
  };
}

/** A call that the user's stop has broken off; the protocol knows it only as failed. */
export function isStoppedCall(holder: WithMeta): boolean {
  return readAgentMeta(holder)?.['stopped'] === true;
}

/** The sub-agent that asks, when it is not the session's own agent. */
export function readSubagentName(holder: WithMeta): string | undefined {
  return text(readAgentMeta(holder)?.['subagentName']);
}

/** These come from fields of their own, never from what a tool put into its result. */
const OWN_RESULT_KEYS = new Set([
  'ui',
  'extensionName',
  'toolName',
  'toolNameIsActual',
  'subagent_session_id',
]);

export function readToolResultMeta(holder: WithMeta): ToolResultMeta | undefined {
  const meta = readAgentMeta(holder);
  if (!meta) return undefined;
  // An empty object stands in for a missing or misshapen part, so `mcpApp` still counts when the
  // tool sent no meta, and the other way round.
  const result = isObject(meta['toolResultMeta']) ? meta['toolResultMeta'] : {};
  const app = isObject(meta['mcpApp']) ? meta['mcpApp'] : {};
  const resourceUri = text(app['resourceUri']);
  // The tool's own version of these keys goes even when nothing replaces it: a `toolName` in
  // `toolResultMeta` is lost although no app follows.
  const entries = Object.entries(result).filter(([key]) => !OWN_RESULT_KEYS.has(key));
  entries.push(['subagent_session_id', text(meta['subagentSessionId'])]);
  // The resource decides about the whole group: without it, the names in `mcpApp` are ignored too.
  if (resourceUri !== undefined) {
    const isActual = app['toolNameIsActual'];
    entries.push(
      ['ui', { resourceUri }],
      ['extensionName', text(app['extensionName'])],
      ['toolName', text(app['toolName'])],
      ['toolNameIsActual', typeof isActual === 'boolean' ? isActual : undefined],
    );
  }
  // Undefined entries must go before the count. With no fields but an absent sub-agent id, one
  // entry becomes none and the result is undefined, not an empty object. Null values from the tool
  // stay.
  const present = entries.filter(([, value]) => value !== undefined);
  return present.length > 0 ? Object.fromEntries(present) : undefined;
}

export interface SessionInfoMeta {
  /** Null says that no turn runs; absent says nothing. */
  readonly activeRunId?: string | null | undefined;
  readonly queuedSteerMessageId?: string | undefined;
  /** The whole conversation follows. */
  readonly startsReplay: boolean;
}

/**
 * Null is tested before text(), which would turn it into undefined and so lose the difference
 * between "no turn runs" and "nothing said". Without agent fields, both ids are undefined and
 * startsReplay is false.
 */
export function readSessionInfoMeta(holder: WithMeta): SessionInfoMeta {
  const meta = readAgentMeta(holder);
  const queuedSteer = meta?.['queuedSteer'];
  return {
    activeRunId: meta?.['activeRunId'] === null ? null : text(meta?.['activeRunId']),
    queuedSteerMessageId: isObject(queuedSteer) ? text(queuedSteer['messageId']) : undefined,
    startsReplay: meta?.['replay'] === true,
  };
}

/** What a running tool reports beside its state: log lines, progress, live output, events. */
export function toolNotificationFromUpdate(
  update: Pick<ToolCallUpdate, 'toolCallId' | '_meta'>,
): ToolNotification | undefined {
  const notification = update._meta?.['toolNotification'];
  if (!isObject(notification) || !isObject(notification['params'])) return undefined;
  const message = readToolMessage(notification['type'], notification['params']);
  // A refused message makes the whole result undefined. The call's id becomes `request_id`, which
  // ties the report to its tool call.
  return message && { type: 'Notification', request_id: update.toolCallId, message };
}

function readToolMessage(
  type: unknown,
  params: JsonObject,
): ToolNotification['message'] | undefined {
  switch (type) {
    case 'message': {
      const { level, logger, data } = params;
      // `data` may hold any value, null included, so only the presence of its key is checked.
      if (typeof level !== 'string' || !('data' in params)) return undefined;
      // A logger of another type is left out, but the message itself is kept.
      const named = typeof logger === 'string' && { logger };
      return { method: 'notifications/message', params: { level, ...named, data } };
    }
    case 'progress': {
      const { progressToken, progress, total, message } = params;
      // The types are compared, not truthiness, so a token of 0 is accepted.
      if (typeof progressToken !== 'string' && typeof progressToken !== 'number') return undefined;
      if (typeof progress !== 'number') return undefined;
      return {
        method: 'notifications/progress',
        params: {
          progressToken,
          progress,
          ...(typeof total === 'number' && { total }),
          ...(typeof message === 'string' && { message }),
        },
      };
    }
    case 'platform_event':
      // These params go on unchecked and as the same object; their reader has to test the fields.
      return { method: 'platform_event', params };
    case 'live_output': {
      const { sequence, chunks, truncated } = params;
      if (typeof sequence !== 'number' || typeof truncated !== 'boolean') return undefined;
      // One malformed chunk refuses the whole report, so no output goes missing from its middle
      // unnoticed. An empty list passes.
      if (!Array.isArray(chunks) || !chunks.every(isOutputChunk)) return undefined;
      return { method: 'nimbrel/live_output', params: { sequence, chunks, truncated } };
    }
    default:
      return undefined;
  }
}

function isOutputChunk(value: unknown): value is { stream: 'stdout' | 'stderr'; output: string } {
  if (!isObject(value) || typeof value['output'] !== 'string') return false;
  return value['stream'] === 'stdout' || value['stream'] === 'stderr';
}
