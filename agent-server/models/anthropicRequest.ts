import { isObject } from '../../shared/jsonObject.ts';
import type { JsonObject, ModelMessage, ModelPart, ModelRequest, Thinking } from '../contracts.ts';
import type { RefusalRule } from './adaptingRequest.ts';
import { runsWithoutThinking, withValidThinking } from './freshStart.ts';
import { temperatureOf } from './openAiRequest.ts';
import { providerTool, providerToolName } from './toolNames.ts';

/** This provider insists on a limit. Models with a lower one name it in their refusal. */
const MAX_TOKENS = 32_000;

/** With less room for an answer the conversation has to be shortened. */
const LEAST_ANSWER = 4_000;

/** How much of the limit the model may spend on thinking. */
const budgets: Record<string, number> = { low: 4_000, medium: 10_000, high: 20_000, max: 28_000 };

/** Models differ in their limit and in how they are asked to think. */
export interface AnthropicHabits {
  maxTokens?: number;
  /** Unless this says otherwise, the model gets a budget for its thinking. */
  thinking?: 'adaptive' | 'none';
  /** Thoughts come as their provider likes. */
  withoutDisplay?: boolean;
  refusedEfforts?: readonly unknown[];
  withoutOldThinking?: boolean;
  /** This holds only until the user speaks again. */
  notThinking?: boolean;
  withoutTemperature?: boolean;
}

export const anthropicRules: readonly RefusalRule<AnthropicHabits>[] = [
  { refusal: /^(?!messages\.).*temperature/is, learn: () => ({ withoutTemperature: true }) },
  {
    // The room for the answer is counted in.
    refusal: /max_tokens\W+exceed context limit: (\d+) \+ \d+ > (\d+)/,
    learn: ({ words, habits }) => {
      const maxTokens = Number(words[2]) - Number(words[1]);
      return maxTokens >= LEAST_ANSWER ? { ...habits, maxTokens } : habits;
    },
    once: true,
  },
  {
    refusal: /max_tokens(?:: \d+ > |\D*\[1, ?)(\d+)/,
    learn: ({ words }) => ({ maxTokens: Number(words[1]) }),
  },
  {
    // A signature covers the system text, the tools and the messages before it.
    refusal:
      /bound to a different conversation|invalid.*(signature|redacted_thinking)|cannot be modified|thinking\.signature/is,
    learn: () => ({ withoutOldThinking: true }),
    once: true,
  },
  {
    // The running turn was begun without thinking, or by another provider.
    refusal: /must start with a thinking block|expected\W+thinking|thinking.*passed back/is,
    learn: () => ({ notThinking: true }),
    once: true,
  },
  {
    refusal: /^(?!messages\.).*effort/is,
    learn: ({ body: { output_config: sent }, habits: { refusedEfforts = [] } }) =>
      isObject(sent) ? { refusedEfforts: [...refusedEfforts, sent['effort']] } : {},
  },
  {
    // Some who pass requests on know the form, but not this field of it.
    refusal: /^(?!messages\.).*(thinking|display)/is,
    learn: () => ({ withoutDisplay: true }),
  },
  {
    refusal: /^(?!messages\.).*(thinking|output_config)/is,
    learn: ({ habits }) => ({ thinking: habits.thinking ? 'none' : 'adaptive' }),
  },
];

/** What stays the same from request to request is read from the provider's memory up to here. */
const remembered = { cache_control: { type: 'ephemeral' } };

export function anthropicBody(
  request: ModelRequest,
  stream: boolean,
  habits: AnthropicHabits,
): JsonObject {
  const messages = withValidThinking(request.messages, habits.withoutOldThinking).flatMap(
    toMessage,
  );
  const last = messages.at(-1)?.content;
  const end = last?.at(-1);
  if (last && end) last[last.length - 1] = { ...end, ...remembered };
  const maxTokens = Math.min(request.maxTokens ?? MAX_TOKENS, habits.maxTokens ?? Infinity);
  const mayThink = !habits.notThinking && !runsWithoutThinking(request.messages);
  const thinking = mayThink ? askToThink(request.thinkingEffort ?? '', maxTokens, habits) : {};
  return {
    model: request.model,
    max_tokens: maxTokens,
    stream,
    messages,
    ...(request.system && { system: [{ type: 'text', text: request.system, ...remembered }] }),
    ...(request.tools.length > 0 && {
      tools: request.tools.map(providerTool).map(({ parameters, ...tool }) => ({
        ...tool,
        input_schema: parameters,
      })),
    }),
    ...thinking,
    // A model that thinks takes no other temperature than its usual one.
    ...(!thinking['thinking'] && !habits.withoutTemperature && temperatureOf(request)),
  };
}

function askToThink(effort: string, maxTokens: number, habits: AnthropicHabits): JsonObject {
  const budget = budgets[effort];
  if (!budget || habits.thinking === 'none') return {};
  if (habits.thinking === 'adaptive') {
    const isRefused = habits.refusedEfforts?.includes(effort);
    // Unasked, the latest models keep the text of their thoughts to themselves.
    const display = !habits.withoutDisplay && { display: 'summarized' };
    return {
      thinking: { type: 'adaptive', ...display },
      ...(!isRefused && { output_config: { effort } }),
    };
  }
  return budget < maxTokens ? { thinking: { type: 'enabled', budget_tokens: budget } } : {};
}

function toThinkingBlock({ text, signature, extras }: Thinking): JsonObject[] {
  if (extras?.['redacted']) return [{ type: 'redacted_thinking', data: extras['redacted'] }];
  // Others who speak this interface sign nothing, and want their thinking back all the same.
  return text || signature
    ? [{ type: 'thinking', thinking: text, signature: signature ?? '' }]
    : [];
}

function toMessage({ role, parts }: ModelMessage): { role: string; content: JsonObject[] }[] {
  // Results stand first: they must follow the calls directly.
  const results = parts.filter((part) => part.type === 'tool_result');
  const others = parts.filter((part) => part.type !== 'tool_result');
  const all = [...results, ...others].flatMap(toBlock);
  // A thought at the end is refused: what followed has not come.
  const end = all.findLastIndex(({ type }) => type !== 'thinking' && type !== 'redacted_thinking');
  const content = all.slice(0, end + 1);
  return content.length > 0 ? [{ role, content }] : [];
}

function toBlock(part: ModelPart): JsonObject[] {
  switch (part.type) {
    case 'text':
      return part.text.trim() ? [{ type: 'text', text: part.text }] : [];
    case 'image': {
      const source = { type: 'base64', media_type: part.mimeType, data: part.data };
      return [{ type: 'image', source }];
    }
    case 'thinking':
      return toThinkingBlock(part);
    case 'tool_call': {
      const { id, name, input } = part;
      return [{ type: 'tool_use', id, name: providerToolName(name), input }];
    }
    case 'tool_result': {
      const content = part.parts.flatMap(toBlock);
      return [
        {
          type: 'tool_result',
          tool_use_id: part.callId,
          ...(content.length > 0 && { content }),
          ...(part.failed && { is_error: true }),
        },
      ];
    }
  }
}
