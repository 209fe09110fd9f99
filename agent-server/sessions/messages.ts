import { isObject } from '../../shared/jsonObject.ts';
import type { JsonObject, ModelToolCall, ModelUsage, Thinking, ToolContent } from '../contracts.ts';

/** A tool call and its result carry what a window needs to draw the step without asking again. */
export interface ToolStep {
  /** The full listed name, `<extension>__<tool>`. */
  name: string;
  extension: string;
  title: string;
  kind: string;
}

export type MessagePart =
  | { type: 'text'; text: string }
  | {
      type: 'image';
      data: string;
      mimeType: string;
      /** Where the user's file lies, which is mostly larger than what was sent. */
      _meta?: { path: string } | undefined;
    }
  | Thinking
  | (ModelToolCall & ToolStep)
  | ({
      type: 'tool_result';
      callId: string;
      content: ToolContent[];
      failed: boolean;
      notRun?: true;
      /** The call failed only because the user refused it or stopped the turn. */
      stopped?: true;
      structured?: JsonObject;
      /** What the model reads in the place of the texts: they are too long for it. */
      forModel?: string;
      meta?: JsonObject;
      /** The page that shows this result. */
      appResource?: string;
      /** The session of the sub-agent that the call has started. */
      subagentId?: string;
      /** What the model reads of the call and its result once they are old. */
      summary?: string;
    } & ToolStep)
  | Notice;

/** A line for the user that no model sees. */
export interface Notice {
  type: 'notice';
  text: string;
  /** The credits of this provider are used up; `url` is where more can be bought, unless an enterprise pays. */
  creditsExhausted?: { provider?: string; url?: string; isOfTeam?: true };
  /** The turn ended without its answer; `model`: through the model or its provider. */
  failure?: 'model' | 'other';
}

export interface MessageUsage extends Partial<ModelUsage> {
  requestId?: string;
  totalTokens?: number;
  elapsedMs?: number;
  timeToFirstTokenMs?: number;
  /** What it cost in dollars, by list prices. */
  cost?: number;
  costSource?: 'estimated';
  isCompaction: boolean;
}

export interface MessageMetadata {
  userVisible: boolean;
  agentVisible: boolean;
  steer?: true;
  /** Somebody else may have written it: in a link, a workflow, an app or the file of a chat. */
  foreign?: true;
  outputTokenLimitReached?: true;
  outputTokenLimitKind?: 'partial' | 'empty' | 'reasoning';
  fallbackContent?: true;
  /** This message sums up the conversation up to the one of this id, in its place for the model. */
  summaryUpTo?: string;
  inference?: { provider: string; requestedModel: string; resolvedModel?: string };
  usage?: MessageUsage;
}

export interface Message {
  id: string;
  /** Tool results stand in `user` messages. */
  role: 'user' | 'assistant';
  /** Whole Unix seconds: some programs cut conversations by them. */
  created: number;
  parts: MessagePart[];
  metadata: MessageMetadata;
}

export const VISIBLE: Readonly<MessageMetadata> = { userVisible: true, agentVisible: true };

export function nowInSeconds(): number {
  return Math.floor(Date.now() / 1000);
}

/** What a tool said. Changes of files stand beside it for the user. */
export function contentsOf(result: readonly ToolContent[]): JsonObject[] {
  return result.flatMap((entry) => (entry.type === 'content' ? [entry.content] : []));
}

/** Some results carry parts for the user or the model alone. */
export function isMeantFor(reader: Message['role'], { annotations }: JsonObject): boolean {
  const audience = isObject(annotations) ? annotations['audience'] : undefined;
  return !Array.isArray(audience) || audience.includes(reader);
}

/** False for what only carries something for the provider. */
export function isShown(part: MessagePart): boolean {
  return part.type !== 'thinking' || part.text !== '';
}

/** Thinking and blanks alone are none. */
export function isAnswer({ parts }: Message): boolean {
  return parts.some(
    (part) => part.type !== 'thinking' && (part.type !== 'text' || part.text.trim() !== ''),
  );
}

export function textOf(message: Message): string {
  return message.parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('');
}

/** What the model has said last since it was asked; empty when it has only worked. */
export function lastWords(messages: readonly Message[]): string {
  const asked = messages.findLastIndex(
    ({ role, parts, metadata }) =>
      role === 'user' &&
      metadata.agentVisible &&
      !metadata.summaryUpTo &&
      parts[0]?.type !== 'tool_result',
  );
  const answers = messages
    .slice(asked + 1)
    .filter(({ role, metadata }) => role === 'assistant' && metadata.agentVisible);
  return answers.map((answer) => textOf(answer).trim()).findLast(Boolean) ?? '';
}
