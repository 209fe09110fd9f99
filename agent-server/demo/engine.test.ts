import { expect, test } from 'vitest';
import '../../tests/window.ts';
import { buildDelegationPrompt } from '../../renderer/composer/delegation/delegationPrompt.ts';
import { defaultTaskStarters } from '../../renderer/composer/home/taskStarters.ts';
import type { ModelEvent, ModelMessage } from '../contracts.ts';
import { abilities } from './abilities.ts';
import { demoEngine } from './engine.ts';

async function answerTo(messages: ModelMessage[]): Promise<ModelEvent[]> {
  const events: ModelEvent[] = [];
  const request = { model: 'orvane-demo', system: '', messages, tools: [] };
  const stream = demoEngine.stream(request, new AbortController().signal);
  for await (const event of stream) events.push(event);
  return events;
}

const textOf = (events: readonly ModelEvent[]) =>
  events.flatMap((event) => (event.type === 'text' ? event.text : [])).join('');

const place = `[The user's pictures as files, for tools: ["/a.png"]]`;
const unseen = '[这里有一张图片，当前模型不支持图片，未发送。]';

test.each([
  [['1 + 1', '2 + 3'], /2 \+ 3 = 5$/],
  [[`2 + 3\n\n${place}`, unseen], /2 \+ 3 = 5$/],
  [['分析数据：\n\n[一店 3，二店 5]'], /合计 8/],
])('of %j the demo model answers what was said last, whole', async (texts, expected) => {
  const parts = texts.map((text) => ({ type: 'text' as const, text }));
  expect(textOf(await answerTo([{ role: 'user', parts }]))).toMatch(expected);
});

test.each([
  ['读取「会议 记录.txt」', { path: '会议 记录.txt', limit: 20 }],
  ['read notes/plan.md please', { path: 'notes/plan.md', limit: 20 }],
  ['create "to do.txt" with see a.txt', { path: 'to do.txt', content: 'see a.txt' }],
])('the demo model finds the file in %j', (text, input) => {
  const steps = abilities.flatMap((ability) => ability.recognise(text, []) ?? []);
  expect(steps[0]).toMatchObject({ input });
});

test.each([
  ['分成两个子任务：运行 `a; b`；【算】1 + 1', ['【任务 1】运行 `a; b`', '【算】1 + 1']],
  ['分成两个子任务', ['【任务 1】列出文件夹', '【任务 2】现在几点']],
  [`1 + 1\n2 + 2\n${buildDelegationPrompt([])}`, ['【任务 1】1 + 1', '【任务 2】2 + 2']],
])('the demo model divides %j', (text, tasks) => {
  const [calls] = abilities.map((ability) => ability.recognise(text, [])).filter(Boolean);
  expect(calls).toMatchObject(tasks.map((instructions) => ({ input: { instructions } })));
});

test('the demo model has an answer of its own to each starter of the home screen', () => {
  const steps = defaultTaskStarters.map(({ label, prompt }) => {
    const text = `${prompt}一店 1,320，二店 280`;
    const [step] = abilities.flatMap((ability) => ability.recognise(text, []) ?? []);
    return [label, step && ('say' in step ? step.say : step.tool)];
  });
  const sums = expect.stringContaining('合计 1,600，平均 800\n- 最高：一店 1,320');
  expect(Object.fromEntries(steps)).toEqual({
    创建文档: 'orvane-office__create_document',
    分析数据: sums,
    代码开发: 'developer__tree',
    设计创意: expect.stringContaining('需要真正的模型'),
    生图生视频: 'orvane-image__generate_image',
    金融服务: sums,
    制作PPT: 'orvane-office__create_presentation',
    深度研究: 'orvane-search__search_web',
  });
});

const knowledge = 'orvane-knowledge__';

test.each([
  ['我的资料库里有什么', `${knowledge}library_list`, {}],
  ['读取资料库里的「周会记录」', `${knowledge}library_list`, { query: '周会记录' }],
  ['有哪些企业知识库？', `${knowledge}enterprise_knowledge_list`, {}],
  ['检索知识中心：短视频脚本', `${knowledge}search`, { query: '短视频脚本' }],
  ['检索影视库：轴线', `${knowledge}drama_research`, { query: '轴线' }],
])('the demo model looks up %j', (text, tool, input) => {
  const [step] = abilities.flatMap((ability) => ability.recognise(text, []) ?? []);
  expect(step).toEqual({ tool, input });
});

test('the demo model opens the file that it was to read, then quotes it', async () => {
  const tool = `${knowledge}library_read`;
  const messages: ModelMessage[] = [
    { role: 'user', parts: [{ type: 'text', text: '读取资料库里的周会记录' }] },
  ];
  const follow = (name: string, result: object) => {
    const parts = [{ type: 'text' as const, text: JSON.stringify(result) }];
    messages.push(
      { role: 'assistant', parts: [{ type: 'tool_call', id: 'a', name, input: {} }] },
      { role: 'user', parts: [{ type: 'tool_result', callId: 'a', parts, failed: false }] },
    );
    return answerTo(messages);
  };
  const file = { id: 'f1', name: '周会记录.txt' };
  const call = { type: 'tool_call', id: 'demo', name: tool, input: { file_id: 'f1' } };
  const listed = await follow(`${knowledge}library_list`, { total: 1, files: [file] });
  expect(listed).toContainEqual(call);
  const read = await follow(tool, { file, text: '下周一发布。' });
  expect(textOf(read)).toBe('资料库里「周会记录.txt」的开头是：\n\n> 下周一发布。');
});
