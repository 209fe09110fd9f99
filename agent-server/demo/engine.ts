import { isAbsolute } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type {
  ModelEngine,
  ModelEvent,
  ModelMessage,
  ModelPart,
  ModelRequest,
} from '../contracts.ts';
import { SUMMARY_GUARD } from '../prompts/templates.ts';
import { readUserText } from '../sessions/visibleText.ts';
import { FINAL_OUTPUT } from '../turn/finalOutput.ts';
import { conversationTokens, estimateTokens } from '../turn/modelMessages.ts';
import { abilities } from './abilities.ts';
import type { Call, Step } from './ability.ts';
import {
  describeKnowledge,
  quoteLookup,
  readAttachedVideo,
  readListedFile,
} from './knowledgeAbilities.ts';
import { describeMadeFile } from './officeAbilities.ts';
import { describeLoadedSkill, findChosenSkills, LOAD_SKILL } from './skillAbility.ts';
import { describeSearch } from './starterAbilities.ts';
import { describeReport, latestTask, startsSubagent } from './subtaskAbility.ts';

const INTRODUCTION = '我是内置演示模型，不是大语言模型，只能完成下列简单操作。';
const WAY_OUT = '要使用真正的模型，请到 设置 → 模型 里添加。';
const CANNOT = '演示模型不会做这项任务。';
const abilityList = abilities.flatMap(({ example }) => (example ? `- ${example}` : [])).join('\n');

/** Small pieces at a steady pace, so that an answer appears as that of other models does. */
const PIECE = /[\s\S]{1,4}/gu;
const PIECE_PAUSE_MS = 4;
const RESULT_LENGTH = 200;
const SHOWN_ENTRIES = 8;

type ToolResult = Extract<ModelPart, { type: 'tool_result' }>;

function isText(part: ModelPart): part is Extract<ModelPart, { type: 'text' }> {
  return part.type === 'text';
}

function textOf(parts: readonly ModelPart[]): string {
  return parts
    .filter(isText)
    .map(({ text }) => text)
    .join('\n')
    .trim();
}

function quoteLine(line: string): string {
  const text = line.trim();
  return `「${text.length > RESULT_LENGTH ? `${text.slice(0, RESULT_LENGTH)}…` : text}」`;
}

/** Top entries stand two blanks in, behind the folder itself. */
function describeTree(lines: readonly string[]): string {
  const entries = lines.filter((line) => /^ {2}\S/.test(line)).map((line) => line.trim());
  if (entries.length === 0) return '文件夹是空的。';
  const shown = entries.slice(0, SHOWN_ENTRIES).map((entry) => `\`${entry}\``);
  const rest = entries.length > shown.length ? ' 等' : '';
  return `文件夹里有 ${entries.length} 项：${shown.join('、')}${rest}。`;
}

function describeResult(name: string, { parts, failed }: ToolResult): string {
  const lines = textOf(parts)
    .split('\n')
    .filter((line) => line.trim() !== '');
  const [first = ''] = lines;
  // A command says last what went wrong.
  if (failed)
    return `这一步没有完成：${lines.slice(-2).map(quoteLine).join('') || '没有说明原因'}。`;
  if (lines.length === 0) return '这一步完成了，没有文字结果。';
  if (startsSubagent(name)) return describeReport(textOf(parts));
  const known =
    describeMadeFile(name, first) ??
    describeSearch(name, first) ??
    describeKnowledge(name, first) ??
    describeLoadedSkill(name, first);
  if (known) return known;
  // A web interface hands on a refusal like a result; a list begins with the folder's path.
  if (name === 'developer__tree' && isAbsolute(first)) return describeTree(lines);
  if (lines.length === 1) return `结果是：${quoteLine(first)}。`;
  return `得到 ${lines.length} 行结果，开头是：${quoteLine(first)}。`;
}

function toolNames(messages: readonly ModelMessage[]): Map<string, string> {
  const calls = messages.flatMap(({ parts }) => parts.filter((part) => part.type === 'tool_call'));
  return new Map(calls.map(({ id, name }) => [id, name]));
}

const hasTool = ({ tools }: ModelRequest, tool: string) => tools.some(({ name }) => name === tool);

/** Where the pictures of the user lie, and that this model sees none. */
const PICTURE_NOTE = /(?:^|\n\n)\[(?:The user's pictures as files|这里有一张图片).*\](?=\n\n|$)/g;

/** What the user typed, without the notes on pictures unless there is nothing else. */
function requestsIn(parts: readonly ModelPart[]): string[] {
  const texts = parts.filter(isText).map(({ text }) => text);
  const typed = texts.map((text) => text.replace(PICTURE_NOTE, '')).filter(Boolean);
  return typed.length > 0 ? typed : texts;
}

/** What the user sent last. Earlier texts are requests that were stopped before an answer. */
function latestRequest({ messages }: ModelRequest): string {
  return latestTask(
    messages.flatMap(({ role, parts }) => (role === 'user' ? requestsIn(parts) : [])),
  );
}

function chooseStep(request: ModelRequest): Step | undefined {
  const { calls, rest } = findChosenSkills(latestRequest(request));
  const step = chooseTask(request, rest);
  if (calls.length === 0 || !hasTool(request, LOAD_SKILL)) return step;
  return step && !('say' in step) ? [...calls, ...[step].flat()] : calls;
}

function chooseTask(request: ModelRequest, sent: string): Step | undefined {
  const passages = quoteLookup(sent);
  if (passages) return { say: passages };
  const video = readAttachedVideo(sent);
  if (video && hasTool(request, video.tool)) return video;
  const { typed, files } = readUserText(sent);
  for (const ability of abilities) {
    const step = ability.recognise(typed, files);
    if (!step || 'say' in step) {
      if (step) return step;
      continue;
    }
    if ([step].flat().every(({ tool }) => hasTool(request, tool))) return step;
    return { say: ability.withoutTool ?? '这个会话里没有完成这件事所需的工具。' };
  }
}

/** The first line of each message, since this model cannot write a summary of its own. */
function quoteRequests(conversation: string): string {
  const requests = conversation.matchAll(/^user: (?!\[)(.+)/gm);
  return Array.from(requests, ([, line = '']) => `- ${quoteLine(line)}`).join('\n');
}

/** What the model says, then the tools it calls, if any. The same request gives the same answer. */
function answer(request: ModelRequest): { text: string; calls?: Call[] } {
  const last: ModelMessage = request.messages.at(-1) ?? { role: 'user', parts: [] };
  if (request.system.endsWith(SUMMARY_GUARD)) return { text: quoteRequests(textOf(last.parts)) };
  const results = last.parts.filter((part) => part.type === 'tool_result');
  const said = last.parts.filter((part) => part.type !== 'tool_result');
  const isNewRequest = results.length === 0 || textOf(said) !== '';
  // What was stopped before a new request is no news any more.
  const names = toolNames(request.messages.slice(-2));
  const texts = results
    .filter(
      ({ failed, callId }) =>
        !isNewRequest || (!failed && !startsSubagent(names.get(callId) ?? '')),
    )
    .map((result) => describeResult(names.get(result.callId) ?? '', result));
  const [only, ...others] = isNewRequest ? [] : results;
  const next =
    only && !only.failed && others.length === 0
      ? readListedFile(latestRequest(request), names.get(only.callId) ?? '', textOf(only.parts))
      : undefined;
  if (next) return { text: '', calls: [next] };
  const isFirst = !request.messages.some(({ role }) => role === 'assistant');
  const isSubagent = hasTool(request, FINAL_OUTPUT);
  if (isNewRequest) {
    const step = said.some(isText) ? chooseStep(request) : undefined;
    const help = isSubagent ? CANNOT : `${INTRODUCTION}\n\n${abilityList}\n\n${WAY_OUT}`;
    if (!step || (isFirst && !isSubagent)) texts.push(help);
    if (step && 'say' in step) texts.push(step.say);
    else if (step) return { text: texts.join('\n\n'), calls: [step].flat() };
  }
  const text = texts.join('\n\n');
  // A result that was refused is said instead.
  const mayHandIn = isSubagent && (isNewRequest || ![...names.values()].includes(FINAL_OUTPUT));
  return mayHandIn
    ? { text: '', calls: [{ tool: FINAL_OUTPUT, input: { summary: text } }] }
    : { text };
}

async function* stream(request: ModelRequest, signal: AbortSignal): AsyncIterable<ModelEvent> {
  yield { type: 'response', resolvedModel: request.model };
  const { text, calls = [] } = answer(request);
  for (const [piece] of text.matchAll(PIECE)) {
    yield { type: 'text', text: piece };
    await sleep(PIECE_PAUSE_MS, undefined, { signal });
  }
  for (const { tool, input } of calls) yield { type: 'tool_call', id: 'demo', name: tool, input };
  const usage = {
    inputTokens: estimateTokens(request.system) + conversationTokens(request.messages),
    outputTokens:
      estimateTokens(text) + estimateTokens(calls.map((call) => JSON.stringify(call)).join('')),
  };
  yield { type: 'usage', usage };
  yield { type: 'end', reason: calls.length > 0 ? 'tool_calls' : 'stop' };
}

/** Shows how the agent works without any key: no network, no invented facts. */
export const demoEngine: ModelEngine = { stream };
