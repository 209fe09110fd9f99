import { hash } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { demoEngine } from '../../agent-server/demo/engine.ts';
import type { JsonObject, ModelMessage, ModelPart } from '../../agent-server/contracts.ts';
import { type ChatCall, type ChatMessage, type Delta, Refusal, textOfMessage } from './contract.ts';

/** A message with this line asks for a certain kind of answer, for demonstrations and tests. */
const COMMAND = /^演示指令：(\S+)(?: (.*))?$/m;
const MEMORY_TASK = '你只负责从会话文字提炼';

function textBy(speaker: string, { messages }: ChatCall): string {
  return messages
    .filter(({ role }) => role === speaker)
    .map(textOfMessage)
    .join('\n');
}

/** Worth remembering is what the user asks to be remembered, in the user's own words. */
function memoriesIn(conversation: string): string {
  const lines = conversation.matchAll(/^用户：(.*(?:记住|以后|本项目).*)$/gm);
  const candidates = Array.from(lines, ([, content = '']) => {
    return {
      scope: content.includes('本项目') ? 'project' : 'personal',
      category: '演示',
      content,
    };
  });
  return JSON.stringify({ candidates });
}

/** Commands count only in what the user typed, never in attached files or tool results. */
function findCommand(messages: ChatMessage[]): { name: string; rest: string } | null {
  const last = messages.at(-1);
  if (last?.role !== 'user') return null;
  const typed = textOfMessage(last).replaceAll(/<([\w-]+)[^>]*>[\s\S]*?<\/\1>/g, '');
  // Earlier requests that got no answer stand before it.
  const newest = typed.trim().split('\n\n').at(-1) ?? '';
  const command = COMMAND.exec(newest);
  return command ? { name: command[1] ?? '', rest: command[2] ?? '' } : null;
}

/** The id comes from the conversation: the same each time, and another with each turn. */
function toolCall({ messages }: ChatCall, name: string, input: string, index = 0): Delta {
  const id = `call_${hash('sha256', JSON.stringify(messages)).slice(0, 12)}_${index}`;
  const called = { name, arguments: input || '{}' };
  return { tool_calls: [{ index, id, type: 'function', function: called }] };
}

async function* pieces(text: string, pauseMs = 0): AsyncGenerator<Delta> {
  for (let start = 0; start < text.length; start += 12) {
    if (pauseMs > 0) await sleep(pauseMs);
    yield { content: text.slice(start, start + 12) };
  }
}

const table = `| 门店 | 毛利率 | 环比 |
| --- | ---: | ---: |
| 示例一店 | 36.4% | −0.7 |
| 示例二店 | 41.0% | +1.2 |

$$
\\text{毛利率} = \\frac{\\text{收入} - \\text{成本}}{\\text{收入}}
$$

\`\`\`ts
const margin = (income - cost) / income;
\`\`\`
`;

const commands: { [name: string]: (rest: string, call: ChatCall) => AsyncGenerator<Delta> } = {
  工具: async function* (rest, call) {
    const [name = '', ...input] = rest.split(' ');
    yield toolCall(call, name, input.join(' '));
  },
  /** Several calls in one answer: a list of names, each followed by its arguments. */
  工具组: async function* (rest, call) {
    const calls = JSON.parse(rest) as [name: string, input: object][];
    for (const [index, [name, input]] of calls.entries()) {
      yield toolCall(call, name, JSON.stringify(input), index);
    }
  },
  思考: async function* (_rest, { effort }) {
    const thought = '这是演示用的思考过程：先看问题，再看已有的材料。';
    if (effort !== 'off')
      yield { reasoning_content: thought + (effort && `思考强度：${effort}。`) };
    yield* pieces('思考演示结束。');
  },
  /** What the model was told before the conversation: memories, skills, an app's instructions. */
  提示词: async function* (_rest, call) {
    yield { content: textBy('system', call) };
  },
  长文: async function* () {
    for (let part = 1; part <= 200; part++) {
      yield* pieces(`## 第 ${part} 节\n\n这是演示用的长文，用来观察滚动和排版。\n\n`);
    }
  },
  慢: () => pieces('这段演示文字慢慢地写出来，用来试停止和插话。'.repeat(6), 250),
  表格: () => pieces(table),
  // eslint-disable-next-line require-yield
  错误: async function* (rest) {
    throw new Refusal(/^[45]\d\d$/.test(rest.trim()) ? Number(rest) : 500, '演示用的错误。');
  },
  // eslint-disable-next-line require-yield
  积分不足: async function* () {
    throw new Refusal(403, '积分不足', 'insufficient_user_quota');
  },
};

function parseInput(text: string): JsonObject {
  try {
    return JSON.parse(text || '{}') as JsonObject;
  } catch {
    return {};
  }
}

/** The model's own form of the conversation; the results of one answer's calls stand together. */
function toModelMessages(messages: ChatMessage[]): ModelMessage[] {
  const joined: ModelMessage[] = [];
  for (const message of messages) {
    if (message.role === 'system') continue;
    const text: ModelPart[] = textOfMessage(message)
      ? [{ type: 'text', text: textOfMessage(message) }]
      : [];
    const calls = (message.tool_calls ?? []).map(({ id, function: called }): ModelPart => {
      return { type: 'tool_call', id, name: called.name, input: parseInput(called.arguments) };
    });
    const parts: ModelPart[] =
      message.role === 'tool'
        ? [{ type: 'tool_result', callId: message.tool_call_id ?? '', parts: text, failed: false }]
        : [...text, ...calls];
    const role = message.role === 'assistant' ? 'assistant' : 'user';
    const last = joined.at(-1);
    if (last?.role === role) last.parts.push(...parts);
    else joined.push({ role, parts });
  }
  return joined;
}

/** What the service answers when no real provider is set. The same messages give the same answer. */
export async function* answerOfDemoModel(call: ChatCall): AsyncGenerator<Delta> {
  const system = textBy('system', call);
  if (system.startsWith(MEMORY_TASK)) return yield { content: memoriesIn(textBy('user', call)) };
  const command = findCommand(call.messages);
  const answer = command && commands[command.name];
  if (answer) return yield* answer(command.rest, call);
  const request = {
    model: call.model,
    system,
    messages: toModelMessages(call.messages),
    tools: call.tools.map(({ function: { name } }) => {
      return { name, description: '', inputSchema: {}, readOnly: false };
    }),
  };
  let calls = 0;
  for await (const event of demoEngine.stream(request, call.signal)) {
    if (event.type === 'text') yield { content: event.text };
    if (event.type === 'thinking') yield { reasoning_content: event.text };
    if (event.type === 'tool_call')
      yield toolCall(call, event.name, JSON.stringify(event.input), calls++);
  }
}
