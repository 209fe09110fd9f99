/*
 * Checks how a flat list of messages becomes the pieces of a conversation, namely rows, turns,
 * folds and model change lines, and how a turn is summed up in words, time and cost. The helpers
 * build the row contexts and the conversation from the same messages and pick out the turns, so a
 * test states little more than its messages and the expected outcome. The order of the messages
 * carries the meaning, as it decides where a turn starts, is cut or goes on.
 */
import { expect, test } from 'vitest';
import { assistant, call, result, step, user, withMetadata } from '../../../tests/messages.ts';
import type { Message } from '../../agent/message.ts';
import type { ModelChange } from '../../agent/conversation/modelSwitches.ts';
import { classifyStall } from '../stall.ts';
import { buildConversation } from './conversation.ts';
import { buildMessageRowContexts } from './messageRows.ts';
import {
  describePoints,
  elapsedSeconds,
  formatElapsed,
  summarizeTurn,
  turnCost,
} from './taskTurn.ts';

/**
 * Nothing is ever revealed here, so a long conversation comes out folded.
 */
function piecesOf(messages: Message[], isBusy = false, modelChanges: ModelChange[] = []) {
  const contexts = buildMessageRowContexts(messages);
  return buildConversation({ messages, contexts, modelChanges, isBusy, isRevealed: false });
}

const turnsOf = (...args: Parameters<typeof piecesOf>) =>
  piecesOf(...args).flatMap((piece) => (piece.kind === 'turn' ? [piece.turn] : []));
/**
 * Puts a user message in front of the answers and returns the first turn, so it suits cases where
 * the answers form a single one.
 */
const turnOf = (answers: Message[], isBusy = false) =>
  turnsOf([user('Go'), ...answers], isBusy)[0]!;

/**
 * Even positions are the user's: talk(3) gives a question, an answer and a question.
 */
const talk = (length: number) =>
  Array.from({ length }, (_, index) => (index % 2 ? assistant('Yes') : user('Well?')));

test('a conversation folds from 221 visible messages on, behind the twentieth', () => {
  // Gives the position of the fold among the pieces and its hidden count, or an empty list when
  // nothing is folded.
  const foldOf = (messages: Message[]) =>
    piecesOf(messages).flatMap((piece, at) =>
      piece.kind === 'fold' ? [{ at, hidden: piece.hiddenCount }] : [],
    );
  // The first list holds 221 messages too, but this one is invisible and must not count towards
  // the limit.
  const unseen = withMetadata(user('Only for the agent'), { userVisible: false });
  // The visible ones left are always 220: 221 hides 1 and 2,000 hides 1,780. With 20 pieces before
  // the fold, 200 messages remain behind it.
  expect([[unseen, ...talk(220)], talk(221), talk(2_000)].map(foldOf)).toEqual([
    [],
    [{ at: 20, hidden: 1 }],
    [{ at: 20, hidden: 1_780 }],
  ]);
});

test('a turn that the fold cuts is summed up at its end, which stays the same while it goes on', () => {
  const messages = [user('Go'), ...Array.from({ length: 150 }, () => step('shell')).flat()];
  // The fold splits one turn into two pieces, and only the one behind it is complete, so the
  // summary is not given twice.
  expect(turnsOf(messages, true).map(({ isComplete }) => isComplete)).toEqual([false, true]);
  // One more step must not change the key of the last piece, even though the messages grow and the
  // fold hides more.
  const lastKey = (shown: Message[]) => piecesOf(shown, true).at(-1)?.key;
  expect(lastKey([...messages, ...step('shell')])).toBe(lastKey(messages));
});

test('a turn works on above a message that was sent into it, until the agent goes on below', () => {
  // The message sent into the turn stands behind a call that has no result yet.
  const sent = withMetadata(user('Faster'), { steer: true });
  const working = [user('Go'), assistant(call('a', 'shell')), sent];
  const words = (messages: Message[]) =>
    turnsOf(messages, true).map((turn) => summarizeTurn(turn).statusWord);
  // Without anything below it, the sent message leaves a single turn that is still working. A
  // result and an answer below it close the upper turn and open a second one that works.
  expect(words(working)).toEqual(['正在处理']);
  expect(words([...working, user(result('a')), assistant('Yes')])).toEqual(['已完成', '正在处理']);
  // The open call decides the kind of stall, although the sent message is the last in the list.
  expect(classifyStall(working)).toBe('tool');
});

/**
 * Without a resolved model the answer carries only the name that was asked for.
 */
const by = (requestedModel: string, resolvedModel?: string, provider = 'other') =>
  withMetadata(assistant('Yes'), { inference: { provider, requestedModel, resolvedModel } });

// The last column says for each answer whether a change is told. In the second case the middle
// answer lacks a resolved name and tells nothing, yet a2 is still recognised as different from the
// earlier a1. In the third, a1 only fills in what 'a' stood for.
test.each([
  ['another model is told', [by('a'), by('b')], [false, true]],
  [
    'so is another one behind the same name',
    [by('a', 'a1'), by('a'), by('a', 'a2')],
    [false, false, true],
  ],
  ['a model that is only confirmed is not', [by('a'), by('a', 'a1')], [false, false]],
])('%s', (_name, answers, told) => {
  expect(turnOf(answers).rows.map(({ changedModels }) => Boolean(changedModels))).toEqual(told);
});

test('a model that the user chose is marked by a line at most', () => {
  const first = by('a');
  const messages = [user('Go'), first, user('On'), by('b')];
  // The change is tied to the id of the first answer. Shown or not, the turn after it must not
  // tell of the new model itself, or the user would read it twice.
  const shown = (show: boolean) =>
    piecesOf(messages, false, [{ after: first.id!, from: 'a', to: 'b', show }]).map((piece) =>
      piece.kind === 'turn' && piece.turn.rows[0]?.changedModels ? 'told' : piece.kind,
    );
  expect([shown(false), shown(true)]).toEqual([
    ['row', 'turn', 'row', 'turn'],
    ['row', 'turn', 'modelChange', 'row', 'turn'],
  ]);
});

const failed = { isError: true };
/**
 * Its id is that of the call 'c' in the cases below, which is how the question and the step belong
 * together.
 */
const question = assistant({
  type: 'actionRequired',
  data: {
    actionType: 'toolConfirmation',
    generation: 'g',
    id: 'c',
    toolName: 'shell',
    arguments: {},
  },
});
const withdrawn = { ...call('c', 'shell'), metadata: { status: 'cancelled' } };

// Each case gives the answers, whether the agent is busy, and the fields that matter;
// toMatchObject ignores the rest. In the second case two steps give one web search, a total of 2
// and a failure, and only 'Done' is the answer, not 'Nearly'. Text that comes with tool calls,
// such as 'First this', is not an answer while they run.
test.each<[string, Message[], boolean, object]>([
  ['a plain answer', [assistant('Yes')], false, { hasSteps: false, statusWord: '已完成' }],
  [
    'the last text is the answer',
    [...step('web_search'), ...step('shell', {}, failed), assistant('Nearly'), assistant('Done')],
    false,
    {
      answer: [{ message: { content: [{ text: 'Done' }] } }],
      counts: ['已搜索网页 1 次', '2 个步骤', '有步骤失败'],
      liveLine: '',
    },
  ],
  [
    'two tools at work',
    [assistant('First this', call('a', 'developer__shell'), call('b', 'read'))],
    true,
    { answer: [], statusWord: '正在处理', liveLine: '正在运行命令 等 2 项' },
  ],
  ['behind a failure', step('shell', {}, failed), true, { liveLine: '正在检查失败的步骤' }],
  [
    'a question',
    [assistant(call('c', 'shell')), question],
    true,
    { isWaiting: true, statusWord: '等待审批', liveLine: '' },
  ],
  ['a lost result', [assistant(call('c', 'shell'))], false, { statusWord: '有步骤未返回结果' }],
  ['a stop', [assistant(withdrawn)], false, { statusWord: '有步骤已取消' }],
])('a turn is summed up: %s', (_name, answers, isBusy, summary) => {
  expect(summarizeTurn(turnOf(answers, isBusy))).toMatchObject(summary);
});

test('a turn that another window works on is not said to be over', () => {
  // The turns are built as not busy; the second argument of the summary alone makes them
  // unfinished, even the one that ends in a plain answer.
  const seen = [step('shell'), [assistant(call('c', 'shell'))], [assistant('Done')]].map(
    (answers) => summarizeTurn(turnOf(answers), true).statusWord,
  );
  expect(seen).toEqual(['尚未完成', '尚未完成', '尚未完成']);
});

test('a question that nobody waits for any more does not hold its step', () => {
  // The callback denies that anyone waits for the question, so its step must not be pending.
  const [context] = buildMessageRowContexts([assistant(call('c', 'shell')), question], () => false);
  expect(context?.toolStates).toMatchObject([{ isPending: false }]);
});

test('a turn took the longer of the time of its models and that on the clock', () => {
  // The model reports 10.9 seconds for the first answer, which competes with the gap between the
  // timestamps.
  const first = withMetadata(assistant('One'), {
    usage: { elapsedMs: 10_900, isCompaction: false },
  });
  // The timestamps count seconds. A gap of 3 is less than 10.9, so the model time wins and is cut
  // to 10s; a gap of 70 wins and reads 1m10s.
  const took = (later: number) => {
    const turn = turnOf([first, { ...assistant('Two'), created: first.created + later }]);
    return formatElapsed(elapsedSeconds(turn, undefined));
  };
  expect([took(3), took(70)]).toEqual(['10s', '1m10s']);
});

const notice = () =>
  assistant({ type: 'systemNotification', notificationType: 'inlineMessage', msg: 'Note' });

test('a turn keeps its time when the notice behind it is an hour younger', () => {
  const steps = step('shell');
  // The notice is 3,600 seconds younger than the step, but it is no work of the turn, so the
  // elapsed time stays 0.
  const turn = turnOf([...steps, { ...notice(), created: steps[0]!.created + 3_600 }]);
  expect(elapsedSeconds(turn, undefined)).toBe(0);
});

test('of a turn that a notice cuts only the last half runs', () => {
  // A notice at the end leaves one running turn. An answer behind it makes two, and only the later
  // one runs.
  const running = (...later: Message[]) =>
    turnsOf([user('Go'), ...step('shell'), notice(), ...later], true).map((turn) => turn.isRunning);
  expect([running(), running(assistant('On'))]).toEqual([[true], [false, true]]);
});

test('only answers of the cloud speak of points, and name no sum that is not settled', () => {
  // Returns undefined when the turn has no receipts, which is what an answer from another provider
  // must lead to.
  const costOf = (provider: string, isBusy: boolean) => {
    const answer = withMetadata(by('a', 'a1', provider), {
      usage: { cost: 0.01, isCompaction: false },
    });
    const { receipts, model } = turnCost(turnOf([answer], isBusy), false) ?? {};
    // No settled points are passed in, so the text says that they are being settled while busy and
    // refers to the bill afterwards. The cost of 0.01 must not be turned into a sum.
    return receipts && { points: describePoints(undefined, receipts, isBusy), model };
  };
  const cloud = 'custom_orvane_cloud';
  expect([costOf('other', false), costOf(cloud, true), costOf(cloud, false)]).toEqual([
    undefined,
    { points: '积分结算中', model: 'a1' },
    { points: '积分以账单为准', model: 'a1' },
  ]);
});
