import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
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
import { SUB_RECIPES } from '../recipes/recipeExtension.ts';
import type { ToolCall } from './answer.ts';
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
/** How long a question waits for its turn behind those of other extensions. */
const OTHERS_LIMIT_MS = 3_000;

export interface ToolTurn extends TurnServices {
  session: LiveSession;
  run: Run;
  life: SignOfLife;
  guard: InjectionGuard;
  /** Who makes the calls. A page can neither start sub-agents nor open forms. */
  caller: 'model' | 'app';
}

/** For the tools that work with the turn itself: they start sub-agents or look into the chat. */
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

/** Their calls start sub-agents. */
const starters = new Set(['summon', SUB_RECIPES]);

/** How extensions of all kinds name the arguments by which a call reaches files. */
const FILE_ARGUMENT = /^command$|path|file|dir|folder/i;
const reachesFiles = ({ input }: ToolCall) =>
  Object.keys(input).some((name) => FILE_ARGUMENT.test(name));

/**
 * Calls that change something keep their order within one extension, and all that reach files do
 * among each other: one may need what an earlier one writes. Others run side by side.
 */
function mustWait(call: ToolCall, earlier: ToolCall, readsOnly: (call: ToolCall) => boolean) {
  return (
    (call.extension === earlier.extension || (reachesFiles(call) && reachesFiles(earlier))) &&
    !starters.has(call.extension) &&
    !starters.has(earlier.extension) &&
    !(readsOnly(call) && readsOnly(earlier))
  );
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
  const { session, store, life } = turn;
  const results: Message = {
    id: `msg_${randomUUID()}`,
    role: 'user',
    created: nowInSeconds(),
    parts: [],
    metadata: { ...VISIBLE, agentVisible: answer.metadata.agentVisible },
  };
  const tools = new Map(calls.map(({ name }) => [name, session.extensions.findTool(name)?.tool]));
  const readsOnly = ({ name }: ToolCall) => {
    const tool = tools.get(name);
    return tool?.readOnly === true || tool?.saysReadOnly === true;
  };
  const running: Promise<void>[] = [];
  const inspections = calls.map((call, index) => {
    const isBefore = calls.map((earlier, at) => at < index && mustWait(call, earlier, readsOnly));
    const isLed = calls.some(({ name }, at) => isBefore[at] && tools.get(name)?.leadsElsewhere);
    const inspection = inspectCall(turn, call, undefined, isLed ? tellLater : undefined);
    const succeeds = inspection.then(
      () => true,
      () => false,
    );
    return { call, isBefore, inspection, succeeds };
  });
  for (const [index, { call, isBefore, inspection, succeeds }] of inspections.entries()) {
    const before = running.filter((_, at) => isBefore[at]);
    const inspectInTime = async () => {
      // However long each takes, the questions come in the order of the calls, and no call disturbs
      // what a later one of its extension looks at.
      const extensions = new Set(calls.slice(0, index + 1).map(({ extension }) => extension));
      const first = inspections.filter((other) => extensions.has(other.call.extension));
      const own = first.filter((other) => other.call.extension === call.extension);
      const lookedInto = (those: typeof first) => Promise.all(those.map((one) => one.succeeds));
      const late = sleep(OTHERS_LIMIT_MS, undefined, { ref: false });
      const [isKnown] = await Promise.all([
        succeeds,
        lookedInto(own),
        Promise.race([lookedInto(first), late]),
      ]);
      // What a call acts on may come only with an earlier one.
      if (before.length === 0 || isKnown) return inspection;
      await Promise.allSettled(before);
      return inspectCall(turn, call);
    };
    const record = toolCallRecord(answer, call);
    running.push(
      runToolCall(turn, call, record, inspectInTime, Promise.allSettled(before)).then(
        async (outcome) => {
          if (results.parts.length === 0) results.created = nowInSeconds();
          const { id: callId, name, extension, title, kind } = call;
          const appResource = tools.get(call.name)?.appResource;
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
            ...((outcome.refused || (outcome.failed && turn.run.signal.aborted)) && {
              stopped: true as const,
            }),
            ...(outcome.structured && { structured: outcome.structured }),
            ...(outcome.forModel && { forModel: outcome.forModel }),
            ...(outcome.meta && { meta: outcome.meta }),
            ...(appResource && { appResource }),
            ...(outcome.subagent && { subagentId: outcome.subagent.id }),
          };
          results.parts.push(result);
          life.send(toolEnd(results, result));
          store.saveMessage(session.id, results);
          if (!outcome.subagent) return;
          result.content = await outcome.subagent.report;
          store.saveMessage(session.id, results);
        },
      ),
    );
  }
  await Promise.all(running);
  return results;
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
        life.waitFor('');
        const { signal } = run;
        const answer = await askPermission(session, store, call.name, record, inspection, signal);
        if (answer === 'refused') return { ...notRun(REFUSED), refused: true };
        if (answer === 'unanswered') return notRun(run.signal.aborted ? STOPPED : REFUSED);
      }
      await before;
      if (run.paused) life.waitFor('任务已暂停');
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
  life.waitFor('');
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
          life.waitFor('');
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
