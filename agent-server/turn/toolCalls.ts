import { randomUUID } from 'node:crypto';
import {
  type CallInspection,
  type Description,
  type JsonObject,
  messageOf,
  type ToolCallContext,
  type ToolDefinition,
  type ToolOutcome,
} from '../contracts.ts';
import { isCallableBy } from '../extensions/appPage.ts';
import type { InjectionGuard } from '../security/injectionGuard.ts';
import type { LiveSession } from '../sessions/liveSession.ts';
import { type Message, VISIBLE, nowInSeconds } from '../sessions/messages.ts';
import { toolCallRecord, toolEnd, toolProgress } from '../sessions/updates.ts';
import type { ToolCall } from './answer.ts';
import { type OrderedCall, orderCalls, untilItsTurn } from './callOrder.ts';
import { isNamedByUser } from './namedByUser.ts';
import { askForm, askPermission, decide, stricterMode } from './permissions.ts';
import type { Run } from './run.ts';
import type { TurnServices } from './services.ts';
import type { SignOfLife } from './signOfLife.ts';

export const REFUSED = '用户未允许这次操作。';
export const FORBIDDEN = '这个工具已设为禁止使用，没有执行。';
const BROKEN_INPUT = '参数不是有效的 JSON 对象，没有执行。请改正后重新调用。收到的参数：';
const cutShort = (length: number) =>
  `输出上限在写了 ${length} 个字符后截断了这次调用，没有执行。请分成几次较小的调用来完成。`;
const STOPPED = '已停止，没有执行完。';
/** How long a stopped tool may take to clean up before the turn ends without it. */
const STOP_GRACE_MS = 500;

export interface ToolTurn extends TurnServices {
  session: LiveSession;
  run: Run;
  life: SignOfLife;
  guard: InjectionGuard;
  /** Who makes the calls. A page can neither start sub-agents nor open forms. */
  caller: 'model' | 'app';
}

/** Tools get this that work with the turn itself: they start sub-agents or look into the chat. */
export interface ModelCallContext extends ToolCallContext {
  turn?: ToolTurn;
}

interface Inspected extends Omit<CallInspection, 'describe'> {
  /** The part of the warning that may change while the user reads it. */
  description?: Description;
}

function failure(text: string): ToolOutcome {
  return { content: [{ type: 'content', content: { type: 'text', text } }], failed: true };
}

function notRun(text: string): ToolOutcome {
  return { ...failure(text), notRun: true };
}

/** Stands for the description of a place to which an earlier call of the answer leads. */
async function tellLater(): Promise<never> {
  throw new Error('Not there yet');
}

/** Runs the calls of one answer; their results form one message, in the order they came in. */
export async function runToolCalls(
  turn: ToolTurn,
  answer: Message,
  calls: readonly ToolCall[],
): Promise<Message> {
  const { extensions } = turn.session;
  const results: Message = {
    id: `msg_${randomUUID()}`,
    role: 'user',
    created: nowInSeconds(),
    parts: [],
    metadata: { ...VISIBLE, agentVisible: answer.metadata.agentVisible },
  };
  const ordered = orderCalls(calls, (name) => extensions.findTool(name)?.tool);
  const looks = ordered.map(({ call, earlier }) => {
    const isLed = earlier.some(({ tool }) => tool?.leadsElsewhere);
    const inspection = inspectCall(turn, call, undefined, isLed ? tellLater : undefined);
    const succeeds = inspection.then(
      () => true,
      () => false,
    );
    return { call, inspection, succeeds };
  });
  const running = new Map<OrderedCall, Promise<void>>();
  for (const [index, one] of ordered.entries()) {
    const before = one.earlier.flatMap((other) => running.get(other) ?? []);
    const inspect = async () => {
      const isThere = await untilItsTurn(looks, index);
      if (isThere || before.length === 0) return looks[index]!.inspection;
      // What a call acts on may come only with an earlier one.
      await Promise.allSettled(before);
      return inspectCall(turn, one.call);
    };
    const record = toolCallRecord(answer, one.call);
    const ending = runToolCall(turn, one.call, record, inspect, Promise.allSettled(before));
    running.set(
      one,
      ending.then((outcome) => keepResult(turn, results, one, outcome)),
    );
  }
  await Promise.all(running.values());
  return results;
}

async function keepResult(
  { session, store, run, life }: ToolTurn,
  results: Message,
  { call, tool }: OrderedCall,
  outcome: ToolOutcome,
): Promise<void> {
  if (results.parts.length === 0) results.created = nowInSeconds();
  const { id: callId, name, extension, title, kind } = call;
  const result = {
    name,
    extension,
    title,
    kind,
    type: 'tool_result' as const,
    callId,
    content: outcome.content,
    failed: outcome.failed,
    ...(outcome.notRun && { notRun: outcome.notRun }),
    ...((outcome.refused || (outcome.failed && run.signal.aborted)) && { stopped: true as const }),
    ...(outcome.structured && { structured: outcome.structured }),
    ...(outcome.forModel && { forModel: outcome.forModel }),
    ...(outcome.meta && { meta: outcome.meta }),
    ...(tool?.appResource && { appResource: tool.appResource }),
    ...(outcome.subagent && { subagentId: outcome.subagent.id }),
  };
  results.parts.push(result);
  life.send(toolEnd(results, result));
  store.saveMessage(session.id, results);
  if (!outcome.subagent) return;
  result.content = await outcome.subagent.report;
  store.saveMessage(session.id, results);
}

/** The one way to a tool. `record` is what the user reads of the call when it is asked about. */
export async function runToolCall(
  turn: ToolTurn,
  call: ToolCall,
  record: JsonObject,
  inspect = () => inspectCall(turn, call),
  before: Promise<unknown> = Promise.resolve(),
): Promise<ToolOutcome> {
  const { session, store, run, life } = turn;
  try {
    if (call.cutAfter !== undefined) return notRun(cutShort(call.cutAfter));
    if (call.brokenInput !== undefined) return failure(`${BROKEN_INPUT}\n${call.brokenInput}`);
    let inspection = await inspect();
    const tool = session.extensions.findTool(call.name)?.tool;
    if (!tool || !isCallableBy(turn.caller, tool)) return notRun(`没有名为 ${call.name} 的工具。`);
    for (;;) {
      const workingDir = store.get(session.ownerId)?.workingDir;
      if (workingDir === undefined) return failure(STOPPED);
      const decision = decideNow(turn, tool, inspection);
      if (decision === 'refuse') return notRun(FORBIDDEN);
      if (decision === 'ask') {
        life.tellWaitingFor('');
        const { signal } = run;
        const answer = await askPermission(session, store, call.name, record, inspection, signal);
        if (answer === 'refused') return { ...notRun(REFUSED), refused: true };
        if (answer === 'unanswered') return notRun(run.signal.aborted ? STOPPED : REFUSED);
      }
      await before;
      if (run.paused) life.tellWaitingFor('任务已暂停');
      await run.untilResumed();
      // Meanwhile an earlier call may have put a link where this one goes: that is a new question.
      const { warning, description } = inspection;
      inspection = await inspectCall(turn, call, workingDir, description?.renew);
      if (inspection.warning && inspection.warning !== warning) continue;
      return await callTool(turn, call, workingDir);
    }
  } catch (error) {
    if (run.signal.aborted) return failure(STOPPED);
    return failure(messageOf(error));
  }
}

function decideNow(
  { session, store, run }: ToolTurn,
  tool: ToolDefinition,
  inspection: CallInspection,
) {
  const mode = stricterMode(store.get(session.ownerId)?.mode ?? 'approve', run.startMode);
  return decide(tool, mode, store.toolPermissions().get(tool.name), inspection);
}

async function inspectCall(
  turn: ToolTurn,
  { name, input }: ToolCall,
  workingDir = turn.store.get(turn.session.ownerId)?.workingDir ?? '',
  describeNow?: () => Promise<Description>,
): Promise<Inspected> {
  const { session, store, guard } = turn;
  const found = session.extensions.findTool(name);
  if (found?.tool.costsPoints) await turn.requireTaskPayer?.();
  const inspection = (await found?.source.inspect?.(name, input, workingDir, session.id)) ?? {};
  const isNamed = isNamedByUser(store, session.ownerId, inspection);
  const checked = await guard.check(
    input,
    isNamed ? { ...inspection, isSensitive: false } : inspection,
  );
  const { describe, ...known } = checked;
  if (!found || !describe || decideNow(turn, found.tool, known) !== 'ask') return known;
  const description = await turn.run.unlessStopped((describeNow ?? describe)());
  const warning = [known.warning, description.text].filter(Boolean).join('\n');
  return { ...known, warning, description };
}

/** Ends soon after `signal` in any case, whatever the tool does. */
async function callTool(turn: ToolTurn, call: ToolCall, workingDir: string): Promise<ToolOutcome> {
  const { session, life } = turn;
  const { signal } = turn.run;
  const found = session.extensions.findTool(call.name);
  if (!found) return failure(`没有名为 ${call.name} 的工具。`);
  // A tool that says nothing is for the user to judge: windows tell how long it has been silent.
  life.tellWaitingFor('');
  life.send(toolProgress(call.id));
  const stopped = Promise.withResolvers<ToolOutcome>();
  let ended = false;
  const stop = () => setTimeout(() => stopped.resolve(failure(STOPPED)), STOP_GRACE_MS);
  signal.addEventListener('abort', stop, { once: true });
  try {
    const context: ModelCallContext = {
      sessionId: session.id,
      workingDir,
      signal,
      notify: (notification) => {
        if (!ended) life.send(toolProgress(call.id, notification));
      },
      ...(turn.caller === 'model' && {
        turn,
        askForm: (message: string, schema: JsonObject, requester: string) => {
          life.tellWaitingFor('');
          return askForm(session, message, schema, requester, signal);
        },
      }),
    };
    const working = found.source.call(call.name, call.input, context);
    return await Promise.race([working, stopped.promise]);
  } finally {
    ended = true;
    signal.removeEventListener('abort', stop);
  }
}
