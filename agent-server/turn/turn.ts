/*
 * Carries one prompt from its arrival to a stop reason. runTurn saves the prompt, waits for the
 * extensions and lets a command act first; runRequests then asks the model and runs its tool
 * calls, round after round, until the model is done or a limit is reached. Each round gets its
 * request from requestMaker, which may compact the conversation beforehand, and sends it through
 * askModel. The session store is the shared record: messages, notices and usage are written there
 * and sent to the session as updates. What the user sends during the turn waits in the run until
 * keepSteers adds it, before a request or when the turn ends.
 */
import { randomUUID } from 'node:crypto';
import { type ChosenModel, ModelError, messageOf } from '../contracts.ts';
import { startCommandedRecipe } from '../commands/commandedRecipe.ts';
import { findCommand, type GivenCommand } from '../commands/commands.ts';
import { replaceForModel } from '../commands/replaceForModel.ts';
import { replyToCommand } from '../commands/replies.ts';
import { recipeExtensions } from '../recipes/recipeExtension.ts';
import { RecipeCancelledError } from '../recipes/startRecipe.ts';
import { InjectionGuard } from '../security/injectionGuard.ts';
import type { LiveSession } from '../sessions/liveSession.ts';
import {
  type Message,
  type MessagePart,
  type Notice,
  VISIBLE,
  isAnswer,
  lastWords,
  nowInSeconds,
  textOf,
} from '../sessions/messages.ts';
import { SessionGoneError, type SessionStore, mustGet } from '../sessions/sessionStore.ts';
import {
  activeRun,
  messageUsage,
  noticeUpdate,
  replayUpdates,
  sessionUsage,
  statusMessage,
  titleUpdate,
} from '../sessions/updates.ts';
import { titleFrom, withoutChoices } from '../sessions/visibleText.ts';
import { type Answer, requestAnswer, type ToolCall } from './answer.ts';
import {
  compact,
  findCompactionEnd,
  findSummary,
  forgetSummary,
  isPastCompactionLimit,
} from './compaction.ts';
import { askWithinContext } from './contextLimit.ts';
import { findFinalOutput } from './finalOutput.ts';
import { logRequest } from './modelLog.ts';
import { withOfferedVideos } from './nativeVideos.ts';
import { type NextRequest, buildNextRequest, readInstructions } from './nextRequest.ts';
import { attemptUntilChecked, hasChecked } from './recipeChecks.ts';
import type { Run } from './run.ts';
import type { TurnServices } from './services.ts';
import { SignOfLife } from './signOfLife.ts';
import { countUsage } from './usage.ts';
import { runToolCalls, type ToolTurn } from './toolCalls.ts';
import { summariseOldToolPairs } from './toolSummaries.ts';

/**
 * Counts rounds of the loop in runRequests, not requests: a round in which the model stays silent
 * asks twice. It holds when neither the recipe nor the configuration gives a number.
 */
const DEFAULT_MAX_TURNS = 1_000;
const NO_ANSWER = '模型没有给出回答。可以再发一次，或切换模型。';
/** Many write their closing words beside the last call. */
export const NO_MORE_SAID = '模型没有再说什么。如果还没有做完，可以发送“继续”。';
const REFUSED = '模型拒绝了这个请求。';
const FILTERED = '模型服务的内容审核中断了这个回答，它没有写完。可以修改消息后重新发送。';
/** A model that writes too much each time would go on for as long as it may. */
const MOST_CUT_ANSWERS = 3;
const CUT_AGAIN = `模型连续 ${MOST_CUT_ANSWERS} 次达到输出上限，没有写完要做的操作，先停在这里。可以请它分成几部分来写。`;
/** Some models write calls that cannot run, and manage it after a few times. */
const MOST_VAIN_ANSWERS = 10;
const VAIN_AGAIN = `模型连续 ${MOST_VAIN_ANSWERS} 次没有写对要做的操作，先停在这里。可以发送“继续”，或切换模型。`;
const COMPACTED = '较早的对话已整理成摘要，模型从摘要继续，原文仍可查看。';

/**
 * 'max_tokens' stands for a last answer cut off by its length and for repeated cut calls;
 * 'max_turn_requests' for the round limit and for repeated vain calls. A turn that breaks has no
 * reason here: runTurn throws BrokenTurnError instead.
 */
export type StopReason = 'end_turn' | 'max_tokens' | 'max_turn_requests' | 'refusal' | 'cancelled';

/** The turn broke; the conversation tells the user why. */
export class BrokenTurnError extends Error {}

export function userMessage(
  parts: MessagePart[],
  {
    id = `msg_${randomUUID()}`,
    foreign,
  }: { id?: string | undefined; foreign?: true | undefined } = {},
): Message {
  // The metadata is a fresh copy of VISIBLE, which matters because runTurn later sets agentVisible
  // on it; writing to the shared constant would change other messages. The foreign key is left out
  // entirely unless it is given.
  return {
    id,
    role: 'user',
    created: nowInSeconds(),
    parts,
    metadata: { ...VISIBLE, ...(foreign && { foreign }) },
  };
}

function clearConversation(store: SessionStore, session: LiveSession): void {
  store.truncate(session.id, 0);
  // The session is read again after the truncation, so that the usage sent is what the store now
  // holds.
  session.send(sessionUsage(mustGet(store, session.id)));
}

/** Asks the model and runs its tools until it is done. `parentGuard` watches sub-agents as well. */
export async function runTurn(
  services: TurnServices,
  session: LiveSession,
  run: Run,
  prompt: Message,
  parentGuard?: InjectionGuard,
): Promise<StopReason> {
  const { store, config } = services;
  const command = await findCommand(config, withoutChoices(textOf(prompt)));
  // Handled before the prompt is saved and the run is announced, so the command itself does not
  // end up in the emptied conversation and no run has to be reported as ended.
  if (command?.name === 'clear') {
    clearConversation(store, session);
    return 'end_turn';
  }
  // The model does not see a command as it was typed. If the command turns into a request, obey
  // hands the text for the model to replaceForModel.
  prompt.metadata.agentVisible = !command;
  store.saveMessage(session.id, prompt);
  // Its counterpart, activeRun(null), goes out last in the finally block below.
  session.send(activeRun(run.id));
  if (!command && prompt.metadata.userVisible) giveTitle(store, session, prompt);
  const life = new SignOfLife(session.send);
  const guard = guardOf(services, session, run, prompt, parentGuard);
  const turn = { ...services, session, run, life, guard, caller: 'model' as const };
  const release = store.keepMessages(session.id);
  try {
    const { extensions, recipe, workingDir, type } = mustGet(store, session.id);
    // A recipe started by this prompt takes precedence over the session's own one, for the
    // extensions here and for the retry settings further down.
    const started = await startCommandedRecipe(services, session, run, prompt);
    const wanted = [...extensions, ...recipeExtensions(started ?? recipe)];
    // A recipe names what it needs, and nobody could ask a scheduled run again.
    const needsAll = type === 'scheduled' || Boolean((started ?? recipe)?.extensions);
    const tools = session.extensions;
    const following = needsAll
      ? tools.follow(wanted, workingDir)
      : tools.followBriefly(wanted, workingDir);
    life.tellWaitingFor(`正在连接扩展 ${tools.starting().join('、')}`);
    await run.unlessStopped(following);
    // Only the brief way of following goes on without an extension and tells the user so; with
    // needsAll there is no such notice.
    const missing = needsAll ? '' : tools.takeMissing().join('、');
    if (missing) {
      showNotice(store, session, `扩展 ${missing} 还没有应答，先不等它；连接后即可使用。`);
    }
    // A prompt that has started a recipe is not treated as a command again, but goes straight on
    // to the requests.
    const isDone = !started && (await obey(turn, prompt, command));
    // Messages may have come in meanwhile.
    if (isDone && run.finish()) return 'end_turn';
    // One complete run of requests; attemptUntilChecked may call it several times. The variable
    // answered is overwritten with every message, so it describes the latest one: text in an early
    // answer followed by a silent last one leaves it false. Then lastWords decides between a
    // failure and the milder NO_MORE_SAID.
    const attempt = async () => {
      let answered = false;
      const reason = await runRequests(turn, prompt, (message) => (answered = isAnswer(message)));
      const fail = (text: string) => showNotice(store, session, text, { failure: 'model' });
      // A refusal whose message still counts as an answer broke off something already begun, hence
      // FILTERED; without one, the request itself was turned down.
      if (reason === 'refusal') fail(answered ? FILTERED : REFUSED);
      else if (!answered && !lastWords(store.messages(session.id))) fail(NO_ANSWER);
      else if (!answered) showNotice(store, session, NO_MORE_SAID);
      return reason;
    };
    const retry = started ? started.retry : recipe?.retry;
    // A recipe that this prompt started is checked in any case, the session's own recipe only as
    // long as hasChecked says no.
    const isDue = retry?.checks?.length && (started || !hasChecked(turn));
    if (!isDue) return await attempt();
    const tell = (notice: string) => showNotice(store, session, notice);
    return await attemptUntilChecked(turn, prompt, retry, attempt, tell);
  } catch (error) {
    // This has to come first: after a stop, whatever was being awaited may fail with an error of
    // its own, and the checks below would show that to the user as a failure.
    if (run.signal.aborted || error instanceof SessionGoneError) return 'cancelled';
    if (error instanceof RecipeCancelledError) {
      showNotice(store, session, error.message);
      return 'end_turn';
    }
    const reason = messageOf(error);
    const isCredits = error instanceof ModelError && error.kind === 'credits';
    // For other errors both values stay undefined, and creditsExhausted is left out of the notice.
    const { url, isOfTeam } = isCredits ? error.details : {};
    // The session may be gone by now; the notice then goes out without a provider rather than a
    // second error hiding the first.
    const provider = store.get(session.id)?.provider;
    showNotice(store, session, reason, {
      failure: error instanceof ModelError ? 'model' : 'other',
      ...(isCredits && {
        creditsExhausted: {
          ...(provider && { provider }),
          ...(url !== undefined && { url }),
          ...(isOfTeam && { isOfTeam }),
        },
      }),
    });
    // The user has already been told, so a caller that catches this needs no notice of its own;
    // the original error stays available as the cause.
    throw new BrokenTurnError(reason, { cause: error });
  } finally {
    life.end();
    release();
    // The inner finally makes sure that the end of the run is announced even when saving a waiting
    // message throws. Otherwise the session would go on showing a run that is over.
    try {
      // What the user added before the turn broke off stays in the conversation.
      if (store.get(session.id)) keepSteers(turn);
    } finally {
      session.send(activeRun(null));
    }
  }
}

/** True when nothing of the prompt is left for the model. */
async function obey(
  turn: ToolTurn,
  prompt: Message,
  command: GivenCommand | undefined,
): Promise<boolean> {
  const { store, session, run, life } = turn;
  if (command?.name === 'compact') {
    // The prompt marks where the compaction ends, and command.more passes on what was typed after
    // the command's name.
    const isShorter = await compact(turn, prompt, command.more);
    showNotice(store, session, isShorter ? COMPACTED : '对话还很短，不需要整理。');
    return true;
  }
  if (command) life.tellWaitingFor(`正在处理 /${command.name}`);
  // Called for plain prompts too, with command undefined. There are three outcomes: an answer is
  // shown to the user and ends the matter, a request takes the prompt's place for the model, and
  // no reply leaves the prompt as it is.
  const reply = await run.unlessStopped(replyToCommand(turn, session, run, prompt, command));
  if (reply && 'answer' in reply) {
    showAnswer(store, session, reply.answer);
    return true;
  }
  if (reply) replaceForModel(store, session, prompt, reply.request);
  return false;
}

/** Markdown for the user alone. */
function showAnswer(store: SessionStore, session: LiveSession, text: string): void {
  const answer: Message = {
    id: `msg_${randomUUID()}`,
    role: 'assistant',
    created: nowInSeconds(),
    parts: [{ type: 'text', text }],
    metadata: { userVisible: true, agentVisible: false },
  };
  addMessage(store, session, answer);
}

function addMessage(store: SessionStore, session: LiveSession, message: Message): void {
  // Saved before it is sent, so a failed write does not leave a message on the screen that the
  // store lacks. showNotice does it the other way round on purpose.
  store.saveMessage(session.id, message);
  for (const update of replayUpdates(message)) session.send(update);
}

/** Puts the messages that were sent into the running turn into the conversation. */
function keepSteers({ store, session, run }: ToolTurn): void {
  for (const steer of run.takeSteers()) addMessage(store, session, steer);
}

/** False when no summary came: the request then goes out without the oldest messages. */
async function tryCompaction(turn: ToolTurn, end: Message, isTrial: boolean): Promise<boolean> {
  const { store, session, run, life } = turn;
  try {
    // The result is true even if compact found nothing to shorten; only a thrown error counts as
    // failure. A trial stays quiet, because its summary may be taken back.
    if ((await compact(turn, end)) && !isTrial) showNotice(store, session, COMPACTED);
    return true;
  } catch {
    // Without this, a stop during the summary would pass for a failed compaction and the turn
    // would go on to another request.
    run.signal.throwIfAborted();
    return false;
  } finally {
    life.tellWaitingFor('');
  }
}

/** Gives the requests of one turn. What does not fit into one is summarised first, not dropped. */
async function requestMaker(
  turn: ToolTurn,
  prompt: Message,
): Promise<(isTrial: boolean) => Promise<NextRequest>> {
  const { store, session, run } = turn;
  const compactBefore = (end: Message, isTrial = false) => tryCompaction(turn, end, isTrial);
  // Undefined until the first request. A conversation below the limit sets it to true without
  // compacting; above the limit, everything before the prompt is compacted and the outcome is
  // kept. Once a compaction has failed it is false, and the rest of the turn tries no more.
  let mayCompact: boolean | undefined;
  // Read once, so that all requests of the turn carry the same instructions.
  const instructions = await run.unlessStopped(readInstructions(turn, session));
  const build = () => run.unlessStopped(buildNextRequest(turn, session, instructions));
  // The first false from summariseOldToolPairs ends these attempts for the rest of the turn.
  let maySummarise = true;
  return async (isTrial) => {
    mayCompact ??=
      !(await isPastCompactionLimit(turn, session.id)) || (await compactBefore(prompt));
    maySummarise &&= await summariseOldToolPairs(turn);
    // findCompactionEnd judges a finished request, so one is built first. After a compaction it is
    // out of date, which is why the last line builds another.
    const next = await build();
    const end = mayCompact && (await findCompactionEnd(turn, session.id, next, prompt));
    if (!end) return next;
    // Remembers which summary was there before, so that takeBack can tell it from those the trial
    // made.
    const before = findSummary(store, session.id);
    mayCompact = await compactBefore(end, isTrial);
    const findMade = () => {
      const summary = findSummary(store, session.id);
      return summary?.id === before?.id ? undefined : summary;
    };
    // Forgets the newest summary until the earlier one shows again. With s1 before and s2 and s3
    // made since, it drops s3, then s2, and stops at s1; with none before, it stops when none is
    // left.
    const takeBack = () => {
      for (let made = findMade(); made; made = findMade()) {
        forgetSummary(store, session.id, made);
      }
    };
    return { ...(await build()), ...(isTrial && { takeBack }) };
  };
}

function guardOf(
  { store, config }: TurnServices,
  session: LiveSession,
  run: Run,
  prompt: Message,
  parentGuard: InjectionGuard | undefined,
) {
  // Read from the store at each call, so the guard also sees messages that were added after it was
  // created.
  const messages = () => {
    const all = store.messages(session.id);
    return all.slice(all.findLastIndex(({ id }) => id === prompt.id));
  };
  const tell = (notice: string) => showNotice(store, session, notice);
  // A sub-agent's turn extends its parent's guard; only a turn without a parent creates one.
  return (
    parentGuard?.extendedBy(messages) ??
    new InjectionGuard({ config, signal: run.signal, tell, messages })
  );
}

/** Whether the call could not work as it was written. */
function isVain(
  { extensions }: LiveSession,
  { id, name, input, brokenInput }: ToolCall,
  results: Message,
): boolean {
  if (brokenInput !== undefined) return true;
  const found = extensions.findTool(name);
  // An unknown tool is no mistake of the model while its extension may still bring it.
  if (!found) return !extensions.mayCome(name);
  // A call that worked is never vain, and a failure alone is not enough: the input must lack a
  // required key or be turned down by the source. With required ['path'], a failed call with {} is
  // vain, but one with a path to a file that does not exist is not. A source without accepts turns
  // nothing down.
  const hasFailed = (part: MessagePart) =>
    part.type === 'tool_result' && part.callId === id && part.failed;
  if (!results.parts.some(hasFailed)) return false;
  const required = found.tool.inputSchema['required'];
  const isLacking = Array.isArray(required) && required.some((key) => !(key in input));
  return isLacking || found.source.accepts?.(name, input) === false;
}

async function runRequests(
  turn: ToolTurn,
  prompt: Message,
  tellAnswer: (message: Message) => void,
): Promise<StopReason> {
  const { store, config, session, run, life } = turn;
  const configured = await config.read('NIMBREL_MAX_TURNS');
  const ofRecipe = mustGet(store, session.id).recipe?.settings?.max_turns;
  // The recipe's number goes first, and a 0 there counts as not set. A configured value that is
  // not a number is ignored.
  const maxTurns = ofRecipe || (typeof configured === 'number' ? configured : DEFAULT_MAX_TURNS);
  const nextRequest = await requestMaker(turn, prompt);
  // Both counters are for rounds in a row; one round without the fault sets its counter back to 0.
  let cutAnswers = 0;
  let vainAnswers = 0;
  for (let count = 0; count < maxTurns; count++) {
    life.tellWaitingFor(run.paused ? '任务已暂停' : '');
    // Waiting messages are collected after the pause and not before, so that what the user writes
    // while the run is paused reaches the next request.
    await run.untilResumed();
    keepSteers(turn);
    life.tellWaitingFor('');
    // Gets the function that makes requests, not a finished request, so the second ask below
    // starts from the conversation as it is then.
    const ask = () => askWithinContext(session, nextRequest, (next) => askModel(turn, next));
    let answer = await ask();
    // Some models fall silent behind a tool's result, and speak when they are asked again.
    if (!isAnswer(answer.message) && answer.reason !== 'refusal') {
      // The silent answer used tokens as well, so it is counted before it is replaced. tellAnswer
      // hears only of the second one.
      addUsage(turn, answer);
      answer = await ask();
    }
    tellAnswer(answer.message);
    addUsage(turn, answer);
    if (answer.calls.length > 0) {
      const results = await runToolCalls(turn, answer.message, answer.calls);
      // A stop while the tools ran ends the turn here, before their results are judged or sent to
      // the model.
      run.signal.throwIfAborted();
      const output = findFinalOutput(answer.calls, results);
      if (output) {
        addMessage(store, session, output);
        return 'end_turn';
      }
      // One cut call is enough to raise this counter, whereas vainAnswers rises only if every call
      // of the answer is vain. Two cut answers, a whole one and another cut one leave cutAnswers
      // at 1.
      cutAnswers = answer.calls.some(({ cutAfter }) => cutAfter !== undefined) ? cutAnswers + 1 : 0;
      vainAnswers = answer.calls.every((call) => isVain(session, call, results))
        ? vainAnswers + 1
        : 0;
      if (cutAnswers === MOST_CUT_ANSWERS) {
        showNotice(store, session, CUT_AGAIN);
        return 'max_tokens';
      }
      if (vainAnswers < MOST_VAIN_ANSWERS) continue;
      showNotice(store, session, VAIN_AGAIN);
      return 'max_turn_requests';
    }
    if (answer.reason === 'refusal') return 'refusal';
    // When the run cannot finish because messages have come in, the next round takes them up and
    // the model answers those too.
    if (!run.finish()) continue;
    return answer.reason === 'length' ? 'max_tokens' : 'end_turn';
  }
  showNotice(store, session, `已连续工作 ${maxTurns} 轮，先停在这里。需要继续时请告诉我。`);
  return 'max_turn_requests';
}

async function askModel(
  { store, session, run, life }: ToolTurn,
  { model, request, isShortened, missingTools }: NextRequest,
): Promise<Answer> {
  // After a tool's result the model is only continuing, so the hint about left-out messages
  // appears for a new prompt and not after every tool call.
  const isFirstRequest = request.messages.at(-1)?.parts[0]?.type !== 'tool_result';
  if (isFirstRequest && isShortened) {
    life.send(statusMessage('progress', '对话很长，最早的内容这次没有发给模型。'));
  }
  store.update(session.id, { contextLimit: model.contextLimit });
  // Shows a text once per run, or, with isToldOnce, once per conversation, by searching the stored
  // notices. The text is marked as told in either case, which spares the next search.
  const tell = (text: string, isToldOnce = false) => {
    const isTold = run.told.has(text) || (isToldOnce && hasNotice(store, session, text));
    if (!isTold) showNotice(store, session, text);
    run.told.add(text);
  };
  // True until the conversation sent to the model holds an answer, so the notice about left-out
  // tools does not come back with later requests.
  const isFirstOfChat = request.messages.every(({ role }) => role === 'user');
  const output = {
    send: life.send,
    save: (message: Message) => store.saveMessage(session.id, message),
    tell,
    // Leaves the save function of the answer now being written on the run, where code outside this
    // request can reach it.
    writing: (save: () => void) => (run.saveAnswer = save),
  };
  // Opened before the videos are added, so the log holds the request without them and also records
  // a failure in adding them.
  const logAnswer = logRequest(session.id, request);
  try {
    const whole = await withOfferedVideos(request, model, run);
    const answer = await requestAnswer(model, whole, output, run.signal);
    logAnswer(answer.message);
    if (missingTools > 0 && isFirstOfChat) tell(smallContextNotice(model, missingTools));
    return answer;
  } catch (error) {
    logAnswer({ error: String(error) });
    throw error;
  }
}

const smallContextNotice = ({ contextLimit }: ChosenModel, missingTools: number) =>
  `模型的上下文只有 ${contextLimit} 个 token，有 ${missingTools} 个工具没有带上。在模型服务中调大上下文后即可全部使用。`;

function addUsage({ store, session, life }: ToolTurn, { message, usage }: Answer): void {
  // The last argument says how full the context is now, while the totals grow: 9,000 tokens in and
  // 500 out set usedTokens to 9,500 and add to what earlier requests used. The session is read
  // again below to send the new totals.
  countUsage(store, session.id, usage, usage.inputTokens + usage.outputTokens);
  life.send(messageUsage(message.id, usage));
  life.send(sessionUsage(mustGet(store, session.id)));
}

/** A line for the user alone; stored, so that it is there again after a reload. */
export function showNotice(
  store: SessionStore,
  session: LiveSession,
  text: string,
  more?: Pick<Notice, 'creditsExhausted' | 'failure'>,
): void {
  const notice: Notice = { type: 'notice', text, ...more };
  // Sent before it is stored, so the user sees it even if the write fails.
  session.send(noticeUpdate(notice));
  try {
    store.saveMessage(session.id, {
      id: `msg_${randomUUID()}`,
      role: 'assistant',
      created: nowInSeconds(),
      parts: [notice],
      metadata: { userVisible: true, agentVisible: false },
    });
  } catch {
    // Often the disk is full, which is what the notice says.
  }
}

function hasNotice(store: SessionStore, { id }: LiveSession, text: string): boolean {
  // The whole text must match, so the same notice with another number in it counts as new.
  const isSame = (part: MessagePart) => part.type === 'notice' && part.text === text;
  return store.messages(id).some(({ parts }) => parts.some(isSame));
}

function giveTitle(store: SessionStore, session: LiveSession, prompt: Message): void {
  const stored = store.get(session.id);
  // A name that is already there stays, whether it came from an earlier prompt or from the user.
  if (!stored || stored.name || stored.userSetName) return;
  const title = titleFrom(textOf(prompt));
  if (!title) return;
  try {
    store.update(session.id, { name: title });
    session.send(titleUpdate(title));
  } catch {
    // The next turn gives the title.
  }
}
