import { randomUUID } from 'node:crypto';
import type { RecipeRetry } from '../recipes/recipe.ts';
import { contentsOf, type Message, type MessagePart, nowInSeconds } from '../sessions/messages.ts';
import { replayUpdates } from '../sessions/updates.ts';
import { cutMiddle } from './modelMessages.ts';
import { runToolCalls, type ToolTurn } from './toolCalls.ts';
import { toolStep } from './toolStep.ts';

const SHELL = 'developer__shell';
/** Marks the calls that a recipe makes, not the model. */
const OWN_CALL = 'check_';
const DEFAULT_CHECK_SECONDS = 300;
const DEFAULT_CLEAN_UP_SECONDS = 600;
/** The model reads this much of what a check has said. */
const OUTPUT_TOKENS = 2_000;

type Tell = (notice: string) => void;

interface CommandEnd {
  failed: boolean;
  notRun: boolean;
  output: string;
}

/** Runs a command like one of the model: the same questions, rules and steps in the windows. */
async function runCommand(turn: ToolTurn, command: string, timeout: number): Promise<CommandEnd> {
  const { session, store, run, life } = turn;
  const input = { command, timeout };
  const call = {
    type: 'tool_call' as const,
    id: `${OWN_CALL}${randomUUID()}`,
    input,
    ...toolStep(SHELL, input, session.extensions.findTool(SHELL)?.tool),
  };
  const message: Message = {
    id: `msg_${randomUUID()}`,
    role: 'assistant',
    created: nowInSeconds(),
    parts: [call],
    metadata: { userVisible: true, agentVisible: false },
  };
  store.saveMessage(session.id, message);
  for (const update of replayUpdates(message)) life.send(update);
  const [result] = (await runToolCalls(turn, message, [call])).parts;
  run.signal.throwIfAborted();
  if (result?.type !== 'tool_result') throw new Error(`命令没有结果：${command}`);
  const texts = contentsOf(result.content).map(({ text }) =>
    typeof text === 'string' ? text : '',
  );
  return {
    failed: result.failed,
    notRun: result.notRun === true,
    output: texts.join('\n').trim(),
  };
}

async function secondsFrom({ config }: ToolTurn, key: string, usual: number): Promise<number> {
  const stored = await config.read(key);
  return typeof stored === 'number' && stored > 0 ? stored : usual;
}

async function findFailure(
  turn: ToolTurn,
  { checks = [], timeout_seconds: limit }: RecipeRetry,
): Promise<({ command: string } & CommandEnd) | undefined> {
  const key = 'NIMBREL_RECIPE_RETRY_TIMEOUT_SECONDS';
  const seconds = limit || (await secondsFrom(turn, key, DEFAULT_CHECK_SECONDS));
  for (const { command } of checks) {
    const end = await runCommand(turn, command, seconds);
    if (end.failed) return { command, ...end };
  }
}

/** What the recipe does before it starts over; tells the user when that failed. */
async function cleanUp(turn: ToolTurn, retry: RecipeRetry, tell: Tell): Promise<void> {
  const { on_failure: command, on_failure_timeout_seconds: limit } = retry;
  if (!command?.trim()) return;
  const key = 'NIMBREL_RECIPE_ON_FAILURE_TIMEOUT_SECONDS';
  const seconds = limit || (await secondsFrom(turn, key, DEFAULT_CLEAN_UP_SECONDS));
  const { failed } = await runCommand(turn, command, seconds);
  if (failed) tell(`重新开始前的清理命令没有成功：${command}`);
}

/** The user goes on seeing the attempt; the model keeps only what the user has said. */
function forgetAttempt({ store, session }: ToolTurn, prompt: Message): void {
  const messages = store.messages(session.id);
  for (const message of messages.slice(messages.findIndex(({ id }) => id === prompt.id) + 1)) {
    const { summaryUpTo, ...metadata } = message.metadata;
    const isOfModel =
      message.role === 'assistant' || message.parts.some(({ type }) => type === 'tool_result');
    if (!metadata.agentVisible || (!isOfModel && !summaryUpTo)) continue;
    store.saveMessage(session.id, { ...message, metadata: { ...metadata, agentVisible: false } });
  }
}

function tellModel({ store, session }: ToolTurn, command: string, output: string): void {
  const text = `An attempt at this task failed its check \`${command}\`:\n\n${cutMiddle(output, OUTPUT_TOKENS)}`;
  store.saveMessage(session.id, {
    id: `msg_${randomUUID()}`,
    role: 'user',
    created: nowInSeconds(),
    parts: [{ type: 'text', text }],
    metadata: { userVisible: false, agentVisible: true },
  });
}

/** Whether the session's recipe has had its turn: what follows is talk about its work. */
export function hasChecked({ store, session }: Pick<ToolTurn, 'store' | 'session'>): boolean {
  const isCheck = (part: MessagePart) => part.type === 'tool_call' && part.id.startsWith(OWN_CALL);
  return store.messages(session.id).some(({ parts }) => parts.some(isCheck));
}

/**
 * Has the model attempt what `prompt` asks, runs the recipe's checks, and starts over while one
 * fails and the recipe allows it. Fails when the last attempt has not passed.
 */
export async function attemptUntilChecked<Reason extends string>(
  turn: ToolTurn,
  prompt: Message,
  retry: RecipeRetry,
  attempt: () => Promise<Reason>,
  tell: Tell,
): Promise<Reason | 'end_turn'> {
  for (let count = 1; ; count++) {
    const reason = await attempt();
    if (reason !== 'end_turn' && reason !== 'max_tokens') return reason;
    const failure = await findFailure(turn, retry);
    if (!failure) return 'end_turn';
    const { command, output, notRun } = failure;
    if (notRun) throw new Error(`工作流的检查没有执行，无法确认结果：${command}\n${output}`);
    if (count > retry.max_retries) {
      tellModel(turn, command, output);
      throw new Error(`工作流没有通过检查：${command}`);
    }
    tell(`检查没有通过，工作流重新开始（${count}/${retry.max_retries}）：${command}`);
    await cleanUp(turn, retry, tell);
    forgetAttempt(turn, prompt);
    tellModel(turn, command, output);
    turn.run.goOn();
  }
}
