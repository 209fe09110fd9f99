import { isObject } from '../../shared/jsonObject.ts';
import {
  ModelError,
  type JsonObject,
  type ModelMessage,
  type ModelPart,
  type ModelRequest,
  type ModelToolCall,
} from '../contracts.ts';
import type { RefusalRule } from './adaptingRequest.ts';
import { findFreshStart } from './freshStart.ts';
import { callNamer, providerCallId, providerTool, providerToolName } from './toolNames.ts';

/** How a model departs from the usual form, in both interfaces. */
export interface SharedHabits {
  refusedEfforts?: readonly unknown[];
  /** Answers come whole. */
  withoutStreaming?: boolean;
  withoutTemperature?: boolean;
}

/** How a provider departs from the usual form. */
export interface OpenAiHabits extends SharedHabits {
  /** Whether the provider has the newer interface, to which it sends some models. */
  responses?: 'used' | 'missing';
  /** The only effort that it takes together with tools. */
  effortWithTools?: string;
  withoutStreamOptions?: boolean;
  limitField?: string;
  withoutReasoning?: boolean;
  /** Stands for the reasoning of an answer that has none. */
  blankReasoning?: string;
  withoutExtras?: boolean;
  withoutOldSignatures?: boolean;
  /** Stands for the extras of a call that came from another provider. */
  blankCallExtras?: JsonObject;
  /** The provider wants a text in each answer, if an empty one. */
  withoutNull?: boolean;
  /** The system text stands in the user's first message. */
  withoutSystem?: boolean;
  /** The user may not speak right behind a tool. */
  answersEachResult?: boolean;
}

/** The form of thinking that came over the newer interface and goes back only there. */
export const ITEMS = 'items';

/** What Gemini's documentation names for calls that it has not made itself. */
const UNSIGNED = {
  extra_content: { google: { thought_signature: 'skip_thought_signature_validator' } },
};

/** The provider has another interface for such a request. */
export class OtherInterfaceError extends ModelError {}

export const sharedRules: readonly RefusalRule<SharedHabits>[] = [
  {
    refusal: /reasoning.?effort|xhigh/i,
    learn: ({ body, habits }) => {
      const { reasoning, reasoning_effort: effort } = body;
      const refused = isObject(reasoning) ? reasoning['effort'] : effort;
      return { refusedEfforts: [...(habits.refusedEfforts ?? []), refused] };
    },
  },
  {
    refusal:
      /verified to stream|\bstream(ing)?\b.{0,40}(not support|unsupported|not available)|(not support|unsupported).{0,40}\bstream/i,
    learn: () => ({ withoutStreaming: true }),
  },
  { refusal: /temperature/i, learn: () => ({ withoutTemperature: true }) },
];

export const openAiRules: readonly RefusalRule<OpenAiHabits>[] = [
  {
    refusal: /tools.*reasoning_effort.*\bnone\b|\bv1\/responses\b/is,
    learn: ({ words, habits }) => {
      if (habits.responses !== 'missing') throw new OtherInterfaceError(words.input, 'other');
      return { effortWithTools: 'none' };
    },
  },
  { refusal: /stream_options/, learn: () => ({ withoutStreamOptions: true }) },
  ...sharedRules,
  { refusal: /max_completion_tokens/, learn: () => ({ limitField: 'max_completion_tokens' }) },
  {
    refusal: /reasoning_content.*passed back|missing.*reasoning_content/is,
    learn: () => ({ withoutReasoning: false, blankReasoning: '' }),
  },
  {
    refusal: /reasoning_content.*(missing|required)/is,
    learn: () => ({ withoutReasoning: false, blankReasoning: ' ' }),
  },
  {
    refusal: /missing.*thought.?signature/is,
    learn: () => ({ withoutExtras: false, blankCallExtras: UNSIGNED }),
  },
  {
    refusal: /thought.?signature|signature.*thinking/is,
    learn: () => ({ withoutOldSignatures: true }),
    once: true,
  },
  { refusal: /extra_content|reasoning_details/, learn: () => ({ withoutExtras: true }) },
  {
    refusal: /reasoning_content|messages.*\b(reasoning|thinking)\b|assistant.*content.*string/is,
    learn: () => ({ withoutReasoning: true }),
  },
  { refusal: /content.*(\bnull\b|\bnone\b|valid string)/is, learn: () => ({ withoutNull: true }) },
  {
    refusal: /\b(developer|system) (instruction|message|prompt|role)s?\b.{0,40}\bnot\b/i,
    learn: () => ({ withoutSystem: true }),
  },
  {
    refusal: /role\W+user\W+after role\W+tool|roles must alternate/i,
    learn: () => ({ answersEachResult: true }),
  },
];

/** Without a temperature the provider's own usual value holds. */
export function temperatureOf({ temperature }: ModelRequest): { temperature?: number } {
  return temperature === undefined ? {} : { temperature };
}

/** The efforts to ask for, the best first. */
const efforts: Record<string, string[]> = {
  low: ['low'],
  medium: ['medium'],
  high: ['high'],
  max: ['xhigh', 'high'],
};

export function chooseEffort(
  { thinkingEffort = '', tools }: ModelRequest,
  habits: Pick<OpenAiHabits, 'effortWithTools' | 'refusedEfforts'>,
): string | undefined {
  const { effortWithTools, refusedEfforts = [] } = habits;
  const wanted = effortWithTools && tools.length > 0 ? [effortWithTools] : efforts[thinkingEffort];
  return wanted?.find((effort) => !refusedEfforts.includes(effort));
}

function withSystemInMessage(request: ModelRequest): ModelRequest {
  const [first, ...others] = request.messages;
  if (!first || !request.system) return request;
  const parts = [{ type: 'text' as const, text: request.system }, ...first.parts];
  return { ...request, system: '', messages: [{ ...first, parts }, ...others] };
}

/** The user has chosen an effort that the model does not take together with tools. */
export function losesEffort({ thinkingEffort = '', tools }: ModelRequest, habits: OpenAiHabits) {
  return Boolean(habits.effortWithTools && tools.length > 0 && efforts[thinkingEffort]);
}

export function openAiBody(
  given: ModelRequest,
  mayStream: boolean,
  habits: OpenAiHabits,
): JsonObject {
  const request = habits.withoutSystem ? withSystemInMessage(given) : given;
  const streams = mayStream && !habits.withoutStreaming;
  const effort = chooseEffort(request, habits);
  const nameCall = callNamer(request.messages);
  const start = findFreshStart(request.messages, habits.withoutOldSignatures);
  const messages = request.messages
    .map((message, index) => (index < start ? withoutSignatures(message) : message))
    .flatMap((message) => toMessages(message, nameCall, habits));
  return {
    model: request.model,
    messages: [
      ...(request.system ? [{ role: 'system', content: request.system }] : []),
      ...(habits.answersEachResult ? withAnsweredResults(messages, habits) : messages),
    ],
    ...(request.tools.length > 0 && {
      tools: request.tools.map((tool) => ({ type: 'function', function: providerTool(tool) })),
    }),
    ...(effort && { reasoning_effort: effort }),
    ...(!habits.withoutTemperature && temperatureOf(request)),
    ...(request.maxTokens && { [habits.limitField ?? 'max_tokens']: request.maxTokens }),
    ...(streams && { stream: true }),
    ...(streams && !habits.withoutStreamOptions && { stream_options: { include_usage: true } }),
  };
}

function withoutSignatures({ role, parts }: ModelMessage): ModelMessage {
  return {
    role,
    parts: parts
      .filter((part) => part.type !== 'thinking' || !part.extras?.['fields'])
      .map((part) =>
        part.type === 'tool_call' && part.extras ? { ...part, extras: UNSIGNED } : part,
      ),
  };
}

function withAnsweredResults(messages: readonly JsonObject[], habits: OpenAiHabits): JsonObject[] {
  const between = toAnswer([{ type: 'text', text: '(The results have arrived.)' }], habits);
  return messages.flatMap((message, index) =>
    message['role'] === 'user' && messages[index - 1]?.['role'] === 'tool'
      ? [...between, message]
      : [message],
  );
}

/** A tool's answer can only be text here, so its images follow as if the user showed them. */
export function splitResults(parts: readonly ModelPart[], nameCall: (callId: string) => string) {
  const results = parts.filter((part) => part.type === 'tool_result');
  const shown = results.flatMap((result) => {
    const images = result.parts.filter((part) => part.type === 'image');
    const text = `[From ${nameCall(result.callId)}:]`;
    return images.length > 0 ? [{ type: 'text' as const, text }, ...images] : [];
  });
  return {
    results: results.map((result) => ({
      id: providerCallId(result.callId),
      text: joinText(result.parts, 'text') || '(The picture follows.)',
    })),
    said: [...shown, ...parts],
  };
}

function toMessages(
  { role, parts }: ModelMessage,
  nameCall: (callId: string) => string,
  habits: OpenAiHabits,
): JsonObject[] {
  if (role === 'assistant') return toAnswer(parts, habits);
  const { results, said } = splitResults(parts, nameCall);
  const content = said.flatMap(toContent);
  return [
    ...results.map(({ id, text }) => ({ role: 'tool', tool_call_id: id, content: text })),
    ...(content.length > 0 ? [{ role, content: plainWhenText(content) }] : []),
  ];
}

function toAnswer(parts: readonly ModelPart[], habits: OpenAiHabits): JsonObject[] {
  const calls = parts.filter((part) => part.type === 'tool_call');
  const content = joinText(parts, 'text');
  if (content === '' && calls.length === 0) return [];
  const fields = parts.map((part) => part.type === 'thinking' && part.extras?.['fields']);
  return [
    {
      ...(!habits.withoutExtras && fields.findLast(isObject)),
      role: 'assistant',
      content: content || (habits.withoutNull ? '' : null),
      ...(!habits.withoutReasoning && toReasoning(parts, content, habits)),
      ...(calls.length > 0 && {
        tool_calls: calls.map((call, index) => toCall(call, index, habits)),
      }),
    },
  ];
}

/** Reasoning goes back in the form in which it came, also when it was empty. */
function toReasoning(
  parts: readonly ModelPart[],
  content: string,
  { blankReasoning }: OpenAiHabits,
): JsonObject {
  const thoughts = parts.filter((part) => part.type === 'thinking');
  // Extras without a form are signatures or marks.
  const own = thoughts.filter(({ extras }) => !extras || (extras['form'] ?? ITEMS) !== ITEMS);
  const text = own.map((part) => part.text).join('');
  if (blankReasoning !== undefined) return { reasoning_content: text || blankReasoning };
  if (own.length === 0) return {};
  const form = own[0]?.extras?.['form'];
  if (form === 'reasoning') return { reasoning: text };
  if (form !== 'list') return { reasoning_content: text };
  const thinking = { type: 'thinking', thinking: [{ type: 'text', text }] };
  return { content: [thinking, ...toContent({ type: 'text', text: content })] };
}

function toCall(call: ModelToolCall, index: number, habits: OpenAiHabits): JsonObject {
  return {
    // Only the first of several calls is signed.
    ...(index === 0 && habits.blankCallExtras),
    ...(!habits.withoutExtras && call.extras),
    id: providerCallId(call.id),
    type: 'function',
    function: { name: providerToolName(call.name), arguments: JSON.stringify(call.input) },
  };
}

export function joinText(parts: readonly ModelPart[], type: 'text' | 'thinking'): string {
  return parts.flatMap((part) => (part.type === type ? [part.text] : [])).join('\n');
}

function toContent(part: ModelPart): JsonObject[] {
  if (part.type === 'text' && part.text) return [{ type: 'text', text: part.text }];
  if (part.type !== 'image') return [];
  const url = `data:${part.mimeType};base64,${part.data}`;
  return [{ type: 'image_url', image_url: { url } }];
}

/** Providers without images often know only plain text. */
function plainWhenText(content: readonly JsonObject[]): unknown {
  if (content.some((item) => item['type'] !== 'text')) return content;
  return content.map((item) => item['text']).join('\n\n');
}
