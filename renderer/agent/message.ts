import type { Annotations, ToolCallLocation } from '@agentclientprotocol/sdk';
import type { MessageUsage } from './records/sessions.ts';

export type JsonObject = { readonly [key: string]: unknown };

/** Passed through from the agent; `audience` says for whom an item is meant. */
export type ContentAnnotations = Annotations;

export interface TextPart {
  readonly type: 'text';
  readonly text: string;
  readonly _meta?: JsonObject | undefined;
  readonly annotations?: ContentAnnotations | undefined;
}

/** An image without its `type`: what callers hand in with a new message. */
export interface MessageImage {
  /** Base64 text of the bytes, without a data-URL prefix. */
  readonly data: string;
  readonly mimeType: string;
  readonly _meta?: JsonObject | undefined;
  readonly annotations?: ContentAnnotations | undefined;
}

export interface ImagePart extends MessageImage {
  readonly type: 'image';
}

export interface ThinkingPart {
  readonly type: 'thinking';
  readonly thinking: string;
  /** Empty for reasoning streamed by the agent. */
  readonly signature: string;
}

export interface ToolPartMetadata {
  readonly title?: string | undefined;
  /** The status as the agent last sent it, or `cancelled` for a call that a stop has ended. */
  readonly status?: string | undefined;
  readonly extensionName?: string | undefined;
  readonly kind?: string | undefined;
  readonly locations?: readonly ToolCallLocation[] | undefined;
}

export interface ToolResponseMetadata extends ToolPartMetadata {
  readonly rawOutput?: unknown;
  /** The tool call's protocol content as reported, diffs and terminals included. */
  readonly content?: readonly unknown[] | undefined;
}

export interface ToolCallValue {
  /** Usually `<extension>__<tool>`. */
  readonly name: string;
  readonly arguments: JsonObject;
}

export interface ToolRequestPart {
  readonly type: 'toolRequest';
  /** The tool call id. */
  readonly id: string;
  readonly toolCall:
    | { readonly status: 'success'; readonly value: ToolCallValue }
    /** A call that could not be read. Only records from elsewhere have it. */
    | ({ readonly status: 'error' } & Partial<ToolCallValue>);
  readonly metadata?: ToolPartMetadata | undefined;
  readonly _meta?: JsonObject | undefined;
}

interface ResourceContents {
  readonly uri: string;
  readonly mimeType?: string | undefined;
  readonly _meta?: JsonObject | undefined;
}

interface ToolResultItem {
  readonly _meta?: JsonObject | undefined;
  readonly annotations?: ContentAnnotations | undefined;
}

export type ToolResultContent =
  | (ToolResultItem & { readonly type: 'text'; readonly text: string })
  | (ToolResultItem & { readonly type: 'image'; readonly data: string; readonly mimeType: string })
  | (ToolResultItem & { readonly type: 'audio'; readonly data: string; readonly mimeType: string })
  | (ToolResultItem & {
      readonly type: 'resource_link';
      readonly uri: string;
      readonly name: string;
      readonly description?: string | undefined;
      readonly mimeType?: string | undefined;
      readonly size?: number | undefined;
      readonly title?: string | undefined;
    })
  | (ToolResultItem & {
      readonly type: 'resource';
      readonly resource:
        | (ResourceContents & { readonly text: string })
        | (ResourceContents & { readonly blob: string });
    });

export interface ToolResultMeta {
  readonly subagent_session_id?: string | undefined;
  /** Set when the result carries an MCP app, together with the three fields below. */
  readonly ui?: { readonly resourceUri: string } | undefined;
  readonly extensionName?: string | undefined;
  readonly toolName?: string | undefined;
  /** Whether `toolName` names the tool that actually ran. */
  readonly toolNameIsActual?: boolean | undefined;
  readonly [key: string]: unknown;
}

export interface ToolResultValue {
  readonly content: readonly ToolResultContent[];
  readonly isError: boolean;
  readonly _meta?: ToolResultMeta | undefined;
  /** The raw output, present whenever the agent reported one (also null). */
  readonly structuredContent?: unknown;
}

export interface ToolResponsePart {
  readonly type: 'toolResponse';
  readonly id: string;
  readonly toolResult:
    | { readonly status: 'success'; readonly value: ToolResultValue }
    /** Only records from elsewhere have this: the chat engine marks failures with `isError`. */
    | { readonly status: 'error' | 'cancelled'; readonly value?: undefined };
  readonly metadata?: ToolResponseMetadata | undefined;
}

export interface ToolConfirmationData {
  readonly actionType: 'toolConfirmation';
  /** Names one permission request; a newer one for the same tool call has another. */
  readonly generation: string;
  /** The tool call id. */
  readonly id: string;
  readonly toolName: string;
  readonly arguments: JsonObject;
  readonly prompt?: string | undefined;
  /** The name of the sub-agent that asks. */
  readonly subagent?: string | undefined;
}

export interface ElicitationData {
  readonly actionType: 'elicitation';
  readonly id: string;
  readonly message: string;
  readonly requested_schema: JsonObject;
  readonly requester?: string | undefined;
  readonly isSubmitted?: boolean | undefined;
  readonly isCancelled?: boolean | undefined;
}

export interface ActionRequiredPart<Data = ToolConfirmationData | ElicitationData> {
  readonly type: 'actionRequired';
  readonly data: Data;
}

export interface SystemNotificationPart {
  readonly type: 'systemNotification';
  readonly notificationType: 'inlineMessage' | 'creditsExhausted';
  readonly msg: string;
  /** Whose credits are used up, and where more can be bought; for `creditsExhausted` only. */
  readonly data?:
    | { readonly provider?: string; readonly top_up_url?: string; readonly isOfTeam?: boolean }
    | undefined;
  /** The turn ended without its answer; `model`: through the model or its provider. */
  readonly failure?: 'model' | 'other' | undefined;
}

/** An older form of a tool confirmation. It is read, never written. */
export interface ToolConfirmationRequestPart {
  readonly type: 'toolConfirmationRequest';
  readonly id: string;
  readonly toolName: string;
  readonly arguments: JsonObject;
  readonly prompt?: string | undefined;
}

export type MessageContent =
  | TextPart
  | ImagePart
  | ThinkingPart
  | ToolRequestPart
  | ToolResponsePart
  | ActionRequiredPart
  | SystemNotificationPart
  | ToolConfirmationRequestPart;

export interface MessageInference {
  readonly provider: string;
  readonly requestedModel: string;
  /** The model that answered, once the provider confirmed it. */
  readonly resolvedModel?: string | undefined;
}

/** `partial`: the answer may be cut; `empty`: nothing came; `reasoning`: it used the whole budget. */
export type OutputTokenLimitKind = 'partial' | 'empty' | 'reasoning';

export interface MessageMetadata {
  readonly userVisible: boolean;
  /** False for local notices. Later chunks never continue such a message. */
  readonly agentVisible: boolean;
  /** The message was sent into a running turn. */
  readonly steer?: true | undefined;
  /** Somebody else may have written it: in a link, a workflow, an app or the file of a chat. */
  readonly foreign?: true | undefined;
  readonly outputTokenLimitReached?: true | undefined;
  readonly outputTokenLimitKind?: OutputTokenLimitKind | undefined;
  /** The text stands in for model output; hidden when the token limit was reached too. */
  readonly fallbackContent?: true | undefined;
  readonly operationLogs?: readonly string[] | undefined;
  readonly inference?: MessageInference | undefined;
  readonly usage?: MessageUsage | undefined;
}

/**
 * One chat message. A message never changes: an update makes a new one that shares the parts it
 * left alone, so `===` tells a screen what to draw again.
 */
export interface Message {
  readonly id?: string | undefined;
  /** Tool results travel in `user` messages. */
  readonly role: 'user' | 'assistant';
  /** Whole Unix seconds. */
  readonly created: number;
  readonly content: readonly MessageContent[];
  readonly metadata: MessageMetadata;
}

export interface ToolConfirmation {
  /** Absent in a request of the older form. */
  readonly generation?: string | undefined;
  readonly id: string;
  readonly toolName: string;
  readonly arguments: JsonObject;
  readonly prompt?: string | undefined;
  /** The name of the sub-agent that asks. */
  readonly subagent?: string | undefined;
}

export function nowInSeconds(): number {
  return Math.floor(Date.now() / 1000);
}

/** An id has up to eight characters of 0-9 and a-z. */
export function createLocalId(): string {
  return Math.random().toString(36).slice(2, 10);
}

export function createUserMessage(
  text: string,
  images: readonly MessageImage[] = [],
  foreign?: true,
): Message {
  const textParts: TextPart[] = text.trim() ? [{ type: 'text', text }] : [];
  return {
    id: createLocalId(),
    role: 'user',
    created: nowInSeconds(),
    content: [
      ...textParts,
      ...images.map((image) => ({ type: 'image' as const, ...copyImage(image) })),
    ],
    metadata: { userVisible: true, agentVisible: true, ...(foreign && { foreign }) },
  };
}

/** A notice with `credits` says that none are left, and where more can be bought. */
export function createNotice(
  id: string,
  msg: string,
  credits?: {
    readonly provider?: string | null | undefined;
    readonly url?: string | null | undefined;
    readonly isOfTeam?: boolean | undefined;
  },
  failure?: SystemNotificationPart['failure'],
): Message {
  const { provider, url, isOfTeam } = credits ?? {};
  const data = {
    ...(provider && { provider }),
    ...(url && { top_up_url: url }),
    ...(isOfTeam && { isOfTeam }),
  };
  return {
    id,
    role: 'assistant',
    created: nowInSeconds(),
    content: [
      {
        type: 'systemNotification',
        notificationType: credits ? 'creditsExhausted' : 'inlineMessage',
        msg,
        ...(credits && { data }),
        ...(failure && { failure }),
      },
    ],
    metadata: { userVisible: true, agentVisible: false },
  };
}

/** Tells why a turn has no answer. */
export const isFailure = ({ content }: Message): boolean =>
  content.some(
    (part) =>
      part.type === 'systemNotification' &&
      (part.failure !== undefined || part.notificationType === 'creditsExhausted'),
  );

export function getMessageImages(message: Message): MessageImage[] {
  return message.content.filter((part) => part.type === 'image').map(copyImage);
}

function copyImage({ data, mimeType, _meta, annotations }: MessageImage): MessageImage {
  return { data, mimeType, ...(_meta && { _meta }), ...(annotations && { annotations }) };
}

/** Markers that some models leave in their text around a tool call, with what lies between. */
const TOOL_CALL_SPANS = [
  ['<|tool_calls_section_begin|>', '<|tool_calls_section_end|>'],
  ['<|tool_call_begin|>', '<|tool_call_end|>'],
  ['<|tool_call_argument_begin|>', '<|tool_call_argument_end|>'],
] as const;

function withoutSpans(text: string, begin: string, end: string): string {
  let kept = '';
  let position = 0;
  for (;;) {
    const start = text.indexOf(begin, position);
    const stop = start < 0 ? -1 : text.indexOf(end, start + begin.length);
    if (stop < 0) return position === 0 ? text : kept + text.slice(position);
    kept += text.slice(position, start);
    position = stop + end.length;
  }
}

export function getTextAndImages(message: Message): { textContent: string; imagePaths: string[] } {
  let textContent = '';
  const imagePaths: string[] = [];
  for (const part of message.content) {
    if (part.type === 'text') textContent += part.text;
    else if (part.type === 'image') imagePaths.push(`data:${part.mimeType};base64,${part.data}`);
  }
  if (message.role === 'assistant') {
    for (const [begin, end] of TOOL_CALL_SPANS) textContent = withoutSpans(textContent, begin, end);
    textContent = textContent.trim();
  }
  return { textContent, imagePaths };
}

export function getThinkingText(message: Message): string | null {
  const texts = message.content.flatMap((part) =>
    part.type === 'thinking' ? [part.thinking] : [],
  );
  return texts.join('') || null;
}

/** Whether the user wrote this: results of tools are user messages too. */
export function startsTurn({ role, content, metadata }: Message): boolean {
  return (
    role === 'user' &&
    metadata.userVisible &&
    content.some(({ type }) => type === 'text' || type === 'image')
  );
}

export function getToolRequests(message: Message): ToolRequestPart[] {
  return message.content.filter((part) => part.type === 'toolRequest');
}

const NO_ARGUMENTS: JsonObject = {};

/** The called tool; nothing for a call that could not be read. */
export function calledTool({
  toolCall,
}: ToolRequestPart): { name: string; arguments: JsonObject } | undefined {
  const { name, arguments: args = NO_ARGUMENTS } =
    toolCall.status === 'success' ? toolCall.value : toolCall;
  return name ? { name, arguments: args } : undefined;
}

export function getToolResponses(message: Message): ToolResponsePart[] {
  return message.content.filter((part) => part.type === 'toolResponse');
}

export function isToolConfirmationPart(
  part: MessageContent,
): part is ActionRequiredPart<ToolConfirmationData> {
  return part.type === 'actionRequired' && part.data.actionType === 'toolConfirmation';
}

export function isElicitationPart(
  part: MessageContent,
): part is ActionRequiredPart<ElicitationData> {
  return part.type === 'actionRequired' && part.data.actionType === 'elicitation';
}

export function getToolConfirmationPart(
  message: Message,
): ActionRequiredPart<ToolConfirmationData> | undefined {
  return message.content.find(isToolConfirmationPart);
}

export function getToolConfirmation(message: Message): ToolConfirmation | undefined {
  const older = message.content.find((part) => part.type === 'toolConfirmationRequest');
  if (older) {
    const { id, toolName, arguments: args, prompt } = older;
    return { id, toolName, arguments: args, prompt };
  }
  const data = getToolConfirmationPart(message)?.data;
  if (!data) return undefined;
  const { generation, id, toolName, arguments: args, prompt, subagent } = data;
  return { generation, id, toolName, arguments: args, prompt, subagent };
}

/** The tool calls that still wait for an approval: those without a response anywhere. */
export function getPendingConfirmationIds(messages: readonly Message[]): Set<string> {
  const pending = new Set<string>();
  for (const message of messages) {
    const confirmation = getToolConfirmation(message);
    if (confirmation) pending.add(confirmation.id);
  }
  if (pending.size === 0) return pending;
  for (const message of messages) {
    for (const part of message.content) if (part.type === 'toolResponse') pending.delete(part.id);
  }
  return pending;
}

export function getElicitationPart(
  message: Message,
): ActionRequiredPart<ElicitationData> | undefined {
  return message.content.find(isElicitationPart);
}

/** The list key of a message, and the anchor of a model change. */
export function messageKey(message: Message, index: number): string {
  return message.id || `${index}:${message.created}`;
}
