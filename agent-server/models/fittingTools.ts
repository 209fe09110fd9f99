import { z } from 'zod';
import { extensionDisplayNames } from '../../shared/extensionTitles.ts';
import { ownExtensionNames } from '../../shared/ownExtensions.ts';
import {
  ModelError,
  type ModelEngine,
  type ModelRequest,
  type ToolDefinition,
} from '../contracts.ts';
import { splitToolName } from '../sessions/sessionExtensions.ts';
import type { Lessons } from './lessons.ts';
import { providerToolName } from './toolNames.ts';

/** No provider that counts them takes fewer. */
const USUAL_MOST = 128;
/** So many refusals of single tools mean something else. */
const MOST_REFUSALS = 8;

const habits = z.object({
  mostTools: z.number().int().positive().optional().catch(undefined),
  refusedTools: z.array(z.string()).default([]).catch([]),
});
type Habits = z.infer<typeof habits>;

const extensionOf = ({ name }: ToolDefinition) => splitToolName(name).extension;

/** Takes our own tools first, then those of the extensions that were added to the chat last. */
export function chooseTools(tools: readonly ToolDefinition[], most: number): ToolDefinition[] {
  if (tools.length <= most) return [...tools];
  const isOwn = (tool: ToolDefinition) => ownExtensionNames.has(extensionOf(tool));
  const extensions = new Set(tools.filter((tool) => !isOwn(tool)).map(extensionOf));
  const others = [...extensions]
    .toReversed()
    .flatMap((extension) =>
      tools.filter((tool) => !isOwn(tool) && extensionOf(tool) === extension),
    );
  const kept = new Set([...tools.filter(isOwn), ...others].slice(0, most));
  // The tools keep their order, so that what a provider has read stays valid.
  return tools.filter((tool) => kept.has(tool));
}

function fit(tools: readonly ToolDefinition[], { mostTools, refusedTools }: Habits) {
  const names = new Set<string>();
  const usable = tools.filter((tool) => {
    const name = providerToolName(tool.name);
    const isNew = !names.has(name);
    names.add(name);
    return isNew && !refusedTools.includes(tool.name);
  });
  return chooseTools(usable, mostTools ?? Infinity);
}

/** The tool that a refusal names or counts. */
function findRefused(message: string, tools: readonly ToolDefinition[]) {
  const [, index] =
    /function_declarations\W{0,2}(\d+)/.exec(message) ?? /tools\W{0,2}(\d+)/.exec(message) ?? [];
  const words = new Set(message.match(/[\w-]+/g));
  return tools.find(({ name }) => words.has(providerToolName(name))) ?? tools[Number(index)];
}

/** What a refusal teaches about the tools of a request; nothing when it is about something else. */
function learn(
  { message, details }: ModelError,
  known: Habits,
  tools: readonly ToolDefinition[],
): Habits | undefined {
  const isAboutForm = details.refused === 'form' || details.refused === 'tools';
  if (!isAboutForm || details.isLasting) return undefined;
  const refused = findRefused(message, tools);
  if (!refused) return tools.length > USUAL_MOST ? { ...known, mostTools: USUAL_MOST } : undefined;
  const extension = extensionOf(refused);
  const isSecond = known.refusedTools.some((name) => splitToolName(name).extension === extension);
  const more = isSecond ? tools.filter((tool) => extensionOf(tool) === extension) : [refused];
  return { ...known, refusedTools: [...known.refusedTools, ...more.map(({ name }) => name)] };
}

/** Says nothing when only a tool is missing that was listed twice. */
function explain(
  all: readonly ToolDefinition[],
  sent: readonly ToolDefinition[],
  { refusedTools }: Habits,
): string | undefined {
  const names = new Set(sent.map(({ name }) => name));
  const missing = all.filter(({ name }) => !names.has(name));
  if (missing.length === 0) return undefined;
  const titles = missing.map(extensionOf).map((name) => extensionDisplayNames[name]?.title ?? name);
  const start = `当前模型服务没有接受全部工具，少了 ${missing.length} 个，来自扩展 ${[...new Set(titles)].join('、')}。`;
  const isSurplus = missing.some(({ name }) => !refusedTools.includes(name));
  return isSurplus ? `${start}需要它们时，可以关闭暂时不用的扩展。` : start;
}

/**
 * Sends the tools that a provider takes: one that it cannot read, or one too many, would fail every
 * request. What helped is kept for the model.
 */
export function withFittingTools(engine: ModelEngine, lessons: Lessons): ModelEngine {
  return {
    async *stream(request, signal) {
      const known = habits.parse(lessons.known);
      let next = known;
      for (let refusals = 0; ; refusals++) {
        const tools = fit(request.tools, next);
        const isNew = next !== known;
        let begun = false;
        try {
          for await (const event of engine.stream({ ...request, tools }, signal)) {
            if (!begun && event.type !== 'response' && event.type !== 'progress') {
              begun = true;
              if (isNew) await lessons.keep(next);
              const missing = (isNew || isFirst(request)) && explain(request.tools, tools, next);
              if (missing) yield { type: 'left_out', text: missing };
            }
            yield event;
          }
          return;
        } catch (error) {
          const isOver = begun || signal.aborted || refusals === MOST_REFUSALS;
          const learnt = !isOver && error instanceof ModelError && learn(error, next, tools);
          if (!learnt) throw error;
          next = learnt;
        }
      }
    },
  };
}

const isFirst = ({ messages }: ModelRequest) => messages.every(({ role }) => role === 'user');
