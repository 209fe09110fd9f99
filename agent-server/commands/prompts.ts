import { answeredValues, ASK_PARAMETERS, RecipeCancelledError } from '../recipes/startRecipe.ts';
import type { MessagePart } from '../sessions/messages.ts';
import { promptParts } from '../sessions/prompt.ts';
import type { SessionPrompt } from '../sessions/sessionExtensions.ts';
import { listOf, paragraphs, plain, summaryOf } from './markdown.ts';
import type { Asked, CommandReply } from './replies.ts';

function describePrompt({ name, description, arguments: values }: SessionPrompt): string {
  const given = values.map((value) => ` ${value.name}=…`).join('');
  return `\`/prompt ${name}${given}\`${description && `：${summaryOf(description)}`}`;
}

export async function describePrompts({ session, more }: Asked): Promise<CommandReply> {
  const wanted = more.replace(/^--extension(?:\s+|=|$)/, '').toLowerCase();
  const prompts = (await session.extensions.prompts()).filter(
    ({ extension }) => !wanted || extension.toLowerCase() === wanted,
  );
  if (prompts.length > 0) return { answer: listOf(prompts.map(describePrompt)) };
  const where = wanted ? `扩展 ${plain(wanted)} ` : '当前会话的扩展';
  return { answer: `${where}没有提供提示词。` };
}

/** `key=value` and `key="several words"`; a single argument may be given without its name. */
function readValues(text: string, { arguments: known }: SessionPrompt): Record<string, string> {
  const pairs = [...text.matchAll(/(?<!\S)([^\s=]+)=(?:"([^"]*)"|(\S*))/g)].flatMap(
    ([, key = '', quoted, bare = '']) =>
      known.some(({ name }) => name === key) ? [[key, quoted ?? bare]] : [],
  );
  const [only] = known;
  if (pairs.length === 0 && known.length === 1 && only && text) return { [only.name]: text };
  return Object.fromEntries(pairs);
}

async function askMissing(
  { session, run }: Asked,
  { arguments: known }: SessionPrompt,
  given: Record<string, string>,
): Promise<Record<string, string>> {
  const missing = known.filter(({ name, required }) => required && !given[name]);
  if (missing.length === 0) return given;
  const parameters = missing.map(({ name, description }) => ({
    key: name,
    input_type: 'string',
    requirement: 'required',
    description: description || name,
  }));
  return {
    ...given,
    ...answeredValues(await session.ask(ASK_PARAMETERS, { parameters }, run.signal)),
  };
}

export async function runPrompt(asked: Asked): Promise<CommandReply> {
  const [, name = '', rest = ''] = /^(\S*)\s*([^]*)$/.exec(asked.more) ?? [];
  if (!name) return describePrompts(asked);
  const prompts = await asked.session.extensions.prompts();
  const prompt = prompts.find((candidate) => candidate.name === name);
  if (!prompt)
    return { answer: `没有名为 ${plain(name)} 的提示词。输入 \`/prompts\` 查看可用的。` };
  if (rest === '--info') {
    const values = prompt.arguments.map(
      (value) =>
        `\`${value.name}\`${value.required ? '（必填）' : ''}${value.description && `：${plain(value.description)}`}`,
    );
    return {
      answer: paragraphs(
        `**${plain(name)}**（扩展 ${plain(prompt.extension)}）`,
        plain(prompt.description),
        values.length > 0 && `参数：\n\n${listOf(values)}`,
      ),
    };
  }
  try {
    const values = await askMissing(asked, prompt, readValues(rest, prompt));
    const messages = await prompt.fill(values);
    const isDialogue = messages.some(({ role }) => role === 'assistant');
    const request = messages.flatMap(({ role, content }): MessagePart[] => [
      ...(isDialogue ? [{ type: 'text' as const, text: `\n\n${role}:\n` }] : []),
      // Only a window may tell where a picture of the user lies.
      ...promptParts([{ ...Object(content), _meta: undefined }]),
    ]);
    return request.length > 0 ? { request } : { answer: '这个提示词没有内容。' };
  } catch (error) {
    if (error instanceof RecipeCancelledError) return { answer: '提示词没有运行。' };
    throw error;
  }
}
