import { setImmediate as nextRound } from 'node:timers/promises';
import { messageOf } from '../contracts.ts';
import { findModel } from '../models/findModel.ts';
import type { Recipe } from '../recipes/recipe.ts';
import { runLock } from '../sessions/locks.ts';
import { lastWords, type MessagePart, textOf } from '../sessions/messages.ts';
import { mustGet, type Session } from '../sessions/sessionStore.ts';
import { sessionUsage } from '../sessions/updates.ts';
import { Run } from '../turn/run.ts';
import type { ToolTurn } from '../turn/toolCalls.ts';
import { NO_MORE_SAID, runTurn, showNotice, type StopReason, userMessage } from '../turn/turn.ts';
import { takePlace } from './places.ts';
import { SubagentSession } from './subagentSession.ts';

export interface SubagentTask {
  name: string;
  instructions: string;
  pictures?: readonly Extract<MessagePart, { type: 'image' }>[];
  /** An earlier sub-agent of the same session, which goes on with all that it knows. */
  sessionId?: string | undefined;
  /** Its values are filled in. It may choose a model, and among the parent's extensions. */
  recipe?: Recipe;
}

export interface SubagentEnd {
  failed: boolean;
  /** The result, or why there is none. */
  text: string;
}

/** Windows find the whole result in the sub-agent's own session. */
const NOTICE_LENGTH = 2_000;

const failures: Record<Exclude<StopReason, 'end_turn'>, string> = {
  cancelled: '已停止，没有完成。',
  max_tokens: '模型达到了输出上限，结果不完整。',
  max_turn_requests: '达到了连续工作的轮数上限，或模型多次没有写对要做的操作，没有完成。',
  refusal: '模型拒绝了这项任务。',
};

const CUT_NOTE = `\n\n${failures.max_tokens}`;

/** The sub-agent's session, with the model and the folder that its parent has now. */
async function openSession(
  { store, session, providers }: ToolTurn,
  { name, sessionId, recipe }: SubagentTask,
): Promise<Session> {
  const {
    id: parentId,
    workingDir,
    mode,
    provider,
    model,
    thinkingEffort,
  } = mustGet(store, session.id);
  const inherited = {
    workingDir,
    mode,
    provider,
    model,
    ...(thinkingEffort && { thinkingEffort }),
    ...(await findModel(providers, recipe?.settings)),
  };
  if (!sessionId) {
    const values = { ...inherited, ...(recipe && { recipe }) };
    return store.create({ ...values, type: 'sub_agent', parentId, name });
  }
  if (store.get(sessionId)?.parentId !== parentId) {
    throw new Error(`这个会话没有子代理 ${sessionId}。要新建子代理，请不要填写 session_id。`);
  }
  store.update(sessionId, inherited);
  return mustGet(store, sessionId);
}

async function work(
  parent: ToolTurn,
  child: Session,
  run: Run,
  { instructions, pictures = [] }: SubagentTask,
): Promise<SubagentEnd> {
  // The first line also keeps a task from being taken for a command.
  const task = `Subagent ID: ${child.id}\n\n${instructions}`;
  const prompt = userMessage([{ type: 'text', text: task }, ...pictures]);
  const reason = await runTurn(
    parent,
    new SubagentSession(child, parent),
    run,
    prompt,
    parent.guard,
  );
  if (reason !== 'end_turn') return { failed: true, text: failures[reason] };
  // Checks of its recipe stand behind what it has said.
  const messages = parent.store.messages(child.id);
  const last = messages.findLast(({ metadata }) => metadata.agentVisible);
  const text = last?.role === 'assistant' ? textOf(last).trim() : '';
  // Checks may have passed all the same.
  const isCut = last?.metadata.outputTokenLimitKind === 'partial';
  if (text) return { failed: false, text: isCut ? text + CUT_NOTE : text };
  const words = lastWords(messages);
  return words
    ? { failed: false, text: `${words}\n\n${NO_MORE_SAID}` }
    : { failed: true, text: '未返回结果' };
}

/** Windows and models know by these words how a sub-agent ended. */
export function describeEnd(id: string, { failed, text }: SubagentEnd): string {
  return `Subagent ${id} ${failed ? 'failed:' : 'completed'} ${text}`;
}

function tellEnd({ store, session }: ToolTurn, id: string, { failed, text }: SubagentEnd): void {
  const stored = store.get(session.id);
  if (!stored) return;
  // Whoever reads the start alone must know too that the end is missing.
  const ending = text.endsWith(CUT_NOTE) ? CUT_NOTE : '';
  const shown =
    text.length > NOTICE_LENGTH ? `${text.slice(0, NOTICE_LENGTH).toWellFormed()}…${ending}` : text;
  showNotice(store, session, describeEnd(id, { failed, text: shown }));
  session.send(sessionUsage(stored));
}

/**
 * Starts a sub-agent as soon as there is a place for it. It has the rights of the parent's turn,
 * pauses and stops with it, and what it uses counts for the parent too. `ended` never fails.
 */
export async function startSubagent(
  parent: ToolTurn,
  task: SubagentTask,
): Promise<{ id: string; ended: Promise<SubagentEnd> }> {
  const { locks } = parent;
  const leavePlace = await takePlace(parent.run.signal);
  try {
    const child = await openSession(parent, task);
    const { id } = child;
    const run = new Run(parent.run);
    if (!locks.take(runLock(id), () => run.stop())) throw new Error('这个子代理还在工作。');
    const finish = (end: SubagentEnd) => {
      run.leave();
      locks.release(runLock(id));
      leavePlace();
      tellEnd(parent, id, end);
      return end;
    };
    const failure = (error: unknown) => ({ failed: true, text: messageOf(error) });
    // Windows must learn of the sub-agent before they hear of its end.
    const ended = nextRound()
      .then(() => work(parent, child, run, task))
      .catch(failure)
      .then(finish)
      .catch(failure);
    return { id, ended };
  } catch (error) {
    leavePlace();
    throw error;
  }
}
