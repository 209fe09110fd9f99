/*
 * Counts the tokens of the request that the session would send next, and returns them as segments
 * that can hold smaller parts. The request is built first; then its system sections, its tools and
 * its messages go through one counting function, one text after the other. Tools are grouped by
 * extension and messages by kind, and summaries of earlier talk stand before the message groups.
 * The sum of a segment covers all of its parts, so the total needs the segments alone.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { JsonObject, ModelMessage, ModelPart, ToolDefinition } from '../contracts.ts';
import type { LiveSession } from '../sessions/liveSession.ts';
import { splitToolName } from '../sessions/sessionExtensions.ts';
import { isPastCompactionLimit } from './compaction.ts';
import { IMAGE_TOKENS } from './modelMessages.ts';
import { isSummary } from './summaryMark.ts';
import { buildNextRequest, readInstructions } from './nextRequest.ts';
import type { TurnServices } from './services.ts';

/**
 * Measured in characters, not tokens. System sections and pieces of messages are cut to it, while
 * tool descriptions go into their parts whole.
 */
const PREVIEW_LENGTH = 2_000;
const LABEL_LENGTH = 60;
/** The largest pieces of a long conversation stand alone, the others in one line. */
const MOST_PARTS = 50;

interface ContextPart {
  label: string;
  source?: string;
  tokenCount: number;
  contentPreview?: string;
}

interface ContextSegment extends ContextPart {
  category: string;
  parts?: ContextPart[];
}

type CountTokens = (text: string) => Promise<number>;

/** The table of the tokenizer is large, and only this report needs it. */
async function loadTokenizer(): Promise<CountTokens> {
  const { countTokens } = await import('gpt-tokenizer/encoding/o200k_base');
  // Texts may quote the marks that have a meaning for models.
  const options = { disallowedSpecial: new Set<string>() };
  return async (text) => {
    // Running turns go on in between.
    await nextTurn();
    // Counting one text is synchronous and holds the thread until it is done, so other work gets
    // its chance between texts, not within one.
    return countTokens(text, options);
  };
}

const sumOf = (parts: readonly ContextPart[]) =>
  parts.reduce((sum, { tokenCount }) => sum + tokenCount, 0);

function firstLine(text: string): string {
  // Trimmed first, since a text that starts with blank lines would otherwise get an empty label.
  const line = text.trim().split('\n', 1)[0] ?? '';
  return line.length > LABEL_LENGTH ? `${line.slice(0, LABEL_LENGTH)}…` : line;
}

function joinSmallParts(parts: readonly ContextPart[]): ContextPart[] {
  if (parts.length <= MOST_PARTS) return [...parts];
  const largest = parts.toSorted((a, b) => b.tokenCount - a.tokenCount);
  // One place is kept for the joined line, so the result has 50 entries. Of 120 parts the 49
  // largest stay and the line holds the sum of the other 71, which leaves the overall sum
  // unchanged.
  const others = largest.slice(MOST_PARTS - 1);
  const rest = { label: `其余 ${others.length} 项`, tokenCount: sumOf(others) };
  return [...largest.slice(0, MOST_PARTS - 1), rest];
}

async function toolSegments(
  tools: readonly ToolDefinition[],
  count: CountTokens,
): Promise<ContextSegment[]> {
  const byExtension = new Map<string, ContextPart[]>();
  for (const { name, description, inputSchema } of tools) {
    const { extension, tool } = splitToolName(name);
    // The tokens are those of the name, the description and the schema as JSON; the full name
    // counts although the label shows only the tool part of it.
    const text = JSON.stringify({ name, description, inputSchema });
    const part = { label: tool, tokenCount: await count(text), contentPreview: description };
    byExtension.set(extension, [...(byExtension.get(extension) ?? []), part]);
  }
  return [...byExtension].map(([label, parts]) => ({
    category: 'tool_definitions',
    label,
    tokenCount: sumOf(parts),
    parts,
  }));
}

function textOfResult(parts: readonly ModelPart[]): string {
  return parts.map((part) => (part.type === 'text' ? part.text : `[${part.type}]`)).join('\n');
}

/** Under which heading a piece of the conversation stands, and what it says. */
function describePart(
  role: ModelMessage['role'],
  part: ModelPart,
  toolNames: Map<string, string>,
): { heading: string; label: string; text: string; images: number } {
  switch (part.type) {
    case 'text': {
      const heading = role === 'user' ? '用户消息' : '回答';
      return { heading, label: firstLine(part.text), text: part.text, images: 0 };
    }
    case 'thinking':
      return { heading: '思考', label: firstLine(part.text), text: part.text, images: 0 };
    case 'image':
      // The empty text counts as no tokens and gives no preview; the caller adds `IMAGE_TOKENS`
      // for the image.
      return { heading: '图片', label: part.mimeType, text: '', images: 1 };
    case 'tool_call':
      // A result carries only the id of its call, so the name is noted here for the later
      // `tool_result` case. This needs the messages in their order; a result whose call was not
      // met gets an empty label.
      toolNames.set(part.id, part.name);
      return {
        heading: '工具调用',
        label: part.name,
        text: JSON.stringify(part.input),
        images: 0,
      };
    case 'tool_result':
      return {
        heading: '工具结果',
        label: toolNames.get(part.callId) ?? '',
        text: textOfResult(part.parts),
        images: part.parts.filter(({ type }) => type === 'image').length,
      };
  }
}

async function messageSegments(
  messages: readonly ModelMessage[],
  count: CountTokens,
): Promise<ContextSegment[]> {
  const summaries: ContextSegment[] = [];
  const byHeading = new Map<string, ContextPart[]>();
  const toolNames = new Map<string, string>();
  for (const { role, parts } of messages) {
    for (const part of parts) {
      const { heading, label, text, images } = describePart(role, part, toolNames);
      // A result with a text and two images costs the tokens of the text with two `[image]` marks,
      // plus twice `IMAGE_TOKENS`.
      const described = {
        label,
        tokenCount: (await count(text)) + images * IMAGE_TOKENS,
        ...(text && { contentPreview: text.slice(0, PREVIEW_LENGTH) }),
      };
      if (isSummary(part)) {
        summaries.push({ ...described, category: 'compaction_summary', label: '较早对话的摘要' });
      } else {
        byHeading.set(heading, [...(byHeading.get(heading) ?? []), described]);
      }
    }
  }
  const segments = [...byHeading].map(([label, parts]) => ({
    category: 'messages',
    label,
    tokenCount: sumOf(parts),
    parts: joinSmallParts(parts),
  }));
  return [...summaries, ...segments];
}

/** What fills the model's context when the next message of a session is sent. */
export async function contextReport(
  services: TurnServices,
  session: LiveSession,
): Promise<JsonObject> {
  const instructions = await readInstructions(services, session);
  const { model, request, system } = await buildNextRequest(services, session, instructions);
  const count = await loadTokenizer();
  const segments: ContextSegment[] = [];
  for (const { text, ...section } of system) {
    const contentPreview = text.slice(0, PREVIEW_LENGTH);
    segments.push({ ...section, tokenCount: await count(text), contentPreview });
  }
  segments.push(...(await toolSegments(request.tools, count)));
  segments.push(...(await messageSegments(request.messages, count)));
  const totalTokens = sumOf(segments);
  return {
    model: {
      provider: model.provider,
      modelName: model.model,
      contextLimit: model.contextLimit,
    },
    totalTokens,
    segments,
    providerManagesContext: false,
    autoCompactionPending: await isPastCompactionLimit(services, session.id),
  };
}
