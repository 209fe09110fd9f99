import { isObject } from '../../shared/jsonObject.ts';
import type { JsonObject, ModelPart, ModelRequest, Thinking } from '../contracts.ts';
import type { RefusalRule } from './adaptingRequest.ts';
import { withValidThinking } from './freshStart.ts';
import {
  chooseEffort,
  ITEMS,
  sharedRules,
  splitResults,
  temperatureOf,
  type SharedHabits,
} from './openAiRequest.ts';
import { callNamer, providerCallId, providerTool, providerToolName } from './toolNames.ts';

export interface ResponsesHabits extends SharedHabits {
  withoutSummary?: boolean;
  withoutOldThinking?: boolean;
}

export const responsesRules: readonly RefusalRule<ResponsesHabits>[] = [
  {
    // Only verified organisations get summaries.
    refusal: /reasoning.{0,3}summar/i,
    learn: () => ({ withoutSummary: true }),
  },
  {
    // Another key cannot read reasoning, or a broken answer left it without what followed.
    refusal: /encrypted.?content|without its required|items are not persisted/i,
    learn: () => ({ withoutOldThinking: true }),
    once: true,
  },
  ...sharedRules,
];

/**
 * Keeps what only the provider reads of a finished part of its answer: encrypted reasoning, or the
 * marks of the text or the call that stands before it. By its id a part asks for the reasoning that
 * led to it, which some gateways never pass on. A status stands only beside an id.
 */
export function keepItem(model: string, item: JsonObject, hasReasoning: boolean): Thinking[] {
  const { type, id, status, phase } = item;
  const isReasoning = type === 'reasoning';
  // Without encrypted content nothing of the reasoning is left.
  if (isReasoning && !item['encrypted_content']) return [];
  const marks = hasReasoning ? { type, id, status, phase } : { type, phase };
  const fields = Object.entries(isReasoning ? item : marks);
  const kept = Object.fromEntries(fields.filter(([, value]) => value !== null));
  return [{ type: 'thinking', text: '', extras: { form: ITEMS, model, item: kept } }];
}

export function responsesBody(
  request: ModelRequest,
  mayStream: boolean,
  habits: ResponsesHabits,
): JsonObject {
  const { model, system, tools, maxTokens } = request;
  const effort = chooseEffort(request, { refusedEfforts: habits.refusedEfforts ?? [] });
  const nameCall = callNamer(request.messages);
  const messages = withValidThinking(request.messages, habits.withoutOldThinking);
  return {
    model,
    ...(system && { instructions: system }),
    input: messages.flatMap(({ role, parts }) =>
      role === 'assistant' ? toAnswer(parts, model) : toQuestion(parts, nameCall),
    ),
    ...(tools.length > 0 && {
      tools: tools.map((tool) => ({ type: 'function', ...providerTool(tool), strict: false })),
    }),
    reasoning: { ...(effort && { effort }), ...(!habits.withoutSummary && { summary: 'auto' }) },
    // Nothing stays with the provider, so its reasoning has to come along.
    store: false,
    include: ['reasoning.encrypted_content'],
    ...(!habits.withoutTemperature && temperatureOf(request)),
    ...(maxTokens && { max_output_tokens: maxTokens }),
    ...(mayStream && !habits.withoutStreaming && { stream: true }),
  };
}

function toQuestion(
  parts: readonly ModelPart[],
  nameCall: (callId: string) => string,
): JsonObject[] {
  const { results, said } = splitResults(parts, nameCall);
  const content = said.flatMap((part): JsonObject[] => {
    if (part.type === 'text' && part.text) return [{ type: 'input_text', text: part.text }];
    if (part.type !== 'image') return [];
    return [{ type: 'input_image', image_url: `data:${part.mimeType};base64,${part.data}` }];
  });
  return [
    ...results.map(({ id, text }) => ({ type: 'function_call_output', call_id: id, output: text })),
    ...(content.length > 0 ? [{ role: 'user', content }] : []),
  ];
}

function toAnswer(parts: readonly ModelPart[], model: string): JsonObject[] {
  const items: JsonObject[] = [];
  for (const part of parts) {
    if (part.type === 'text' && part.text.trim()) {
      const content = [{ type: 'output_text', text: part.text, annotations: [] }];
      items.push({ type: 'message', role: 'assistant', content });
    }
    if (part.type === 'tool_call') {
      const { id, name, input } = part;
      items.push({
        type: 'function_call',
        call_id: providerCallId(id),
        name: providerToolName(name),
        arguments: JSON.stringify(input),
      });
    }
    const item =
      part.type === 'thinking' && part.extras?.['model'] === model && part.extras['item'];
    if (!isObject(item)) continue;
    const last = items.at(-1);
    if (item['type'] === 'reasoning') items.push(item);
    else if (last && last['type'] === item['type']) Object.assign(last, item);
  }
  // Reasoning alone is refused: what followed has not come.
  return items.slice(0, items.findLastIndex(({ type }) => type !== 'reasoning') + 1);
}
