/*
 * Keeps the phone's conversations and answers their questions with the demonstration model. A
 * question is first quoted, then submitted; startRun stores it and starts answer() in the
 * background, which lets the text grow in a Run that the phone polls with run-status. The finished
 * answer is charged and added to the conversation as a message. Conversations are saved with the
 * state, whereas progress lives in the runs map, and activeRunId ties the two together. A
 * conversation has at most one active run, and its version lets a phone with an outdated view be
 * refused.
 */
import { hash, randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  type Area,
  type CloudRequest,
  type Data,
  Refusal,
  type Service,
  textOf,
} from '../contract.ts';
import { answerOfDemoModel } from '../demoAnswers.ts';
import { billingOf, chargeCall, checkBilling } from '../enterprise/billing.ts';
import { type Account, QUOTA_PER_POINT } from '../state.ts';
import { type Conversation, idOf, type PhoneMessage, sources } from './seed.ts';
import { phoneSpaceOf } from './spaces.ts';

const PAGE_MESSAGES = 20;
const PAGE_CONVERSATIONS = 4;
/**
 * A status request is held open for at most this long, and the run is looked at every LOOK_MS
 * meanwhile.
 */
const LONGEST_WAIT_MS = 2_500;
const LOOK_MS = 50;
const QUOTA_PER_CHARACTER = 0.5;

export interface Run {
  id: string;
  conversationId: string;
  status: 'queued' | 'running' | 'done' | 'failed';
  text: string;
  isSearching: boolean;
  error?: string;
}

/**
 * clientMessageId stays the same when the phone repeats a question, and expectedVersion must equal
 * the conversation's version at that moment.
 */
interface TurnRequest {
  conversationId: string;
  clientMessageId: string;
  expectedVersion: number;
  turns: { content: string }[];
  images?: string[];
  material?: string;
  searchMode?: string;
}

export interface Conversations {
  actions: Area;
  /** Begins a conversation on the phone; its answer comes by itself. */
  begin: (account: Account, question: string) => Conversation;
}

const summaryOf = ({ id, title, updated, activeRunId, sourceShareId }: Conversation) => {
  return { conversationId: id, title, updated, activeRunId, sourceShareId };
};

function describe(conversation: Conversation) {
  const { title, model, version, archived, activeRunId, sourceMode, sourceShareId } = conversation;
  return { title, model, version, archived, activeRunId, sourceMode, sourceShareId };
}

/** The demonstration model reads documents as a part of the question. */
function questionOf({ turns, material, images = [] }: TurnRequest): string {
  const pictures = images.length > 0 ? `（附 ${images.length} 张图片）` : '';
  // Only the first turn is used. 'Hi' with two images becomes 'Hi（附 2 张图片）', and the material
  // follows after a blank line; parts that are missing leave no gap.
  return [`${turns[0]?.content ?? ''}${pictures}`, material].filter(Boolean).join('\n\n');
}

export function phoneConversations(service: Service): Conversations {
  const runs = service.phoneRuns;
  // Maps a quote's id to the clientMessageId it was made for. It is held in memory only, so a
  // quote is worth nothing after a restart.
  const quotes = new Map<string, string>();
  const seconds = () => Math.floor(service.now() / 1_000);

  function find(account: Account, id: unknown): Conversation {
    const conversation = phoneSpaceOf(service, account).conversations.find(
      (known) => known.id === id,
    );
    if (!conversation) throw new Refusal(404, '会话不存在或已删除。');
    const { activeRunId } = conversation;
    // An active run that the map does not hold has no progress to report and would block the
    // conversation for good. It is closed here with a failed answer, which also raises the
    // version, so even a plain read can change and save the state.
    if (activeRunId && !runs.has(activeRunId)) {
      add(conversation, { role: 'assistant', content: '', runId: activeRunId, failed: true });
      delete conversation.activeRunId;
      service.state.save();
    }
    return conversation;
  }

  // Messages are numbered upwards from 1, and each one raises the version. A question with its
  // answer thus raises it by 2, and a phone that has not seen both is turned away by checkVersion.
  function add(conversation: Conversation, message: Omit<PhoneMessage, 'seq'>): void {
    const seq = (conversation.messages.at(-1)?.seq ?? 0) + 1;
    conversation.messages.push({ seq, ...message });
    conversation.version += 1;
    conversation.updated = seconds();
  }

  function messagesFor(conversation: Conversation, question: string) {
    const said = conversation.messages.map(({ role, content }) => ({ role, content }));
    // The last stored message is the question in its short form, which startRun has just added. It
    // is swapped for the full one with its material, so the model reads the document while the
    // conversation shows only what was typed. Called before that message is added, this would cut
    // off an earlier one.
    return [...said.slice(0, -1), { role: 'user', content: question }];
  }

  async function answer(
    account: Account,
    conversation: Conversation,
    run: Run,
    question: string,
    model: string,
  ): Promise<void> {
    const billing = billingOf(service, account);
    // Nothing aborts this signal, so the run goes on to its end even when the phone hangs up.
    const signal = new AbortController().signal;
    const messages = messagesFor(conversation, question);
    let searched: PhoneMessage['search'];
    try {
      run.status = 'running';
      if (run.isSearching) {
        await sleep(600);
        run.isSearching = false;
        searched = { mode: 'web', sources };
      }
      const call = { model, effort: '', messages, tools: [], signal };
      for await (const { content } of answerOfDemoModel(call)) {
        run.text += content ?? '';
        // The phone's user watches it grow.
        await sleep(5);
      }
      // Half a unit for each character, rounded up: 101 characters cost 51.
      const quota = Math.ceil(run.text.length * QUOTA_PER_CHARACTER);
      const entry = { token_name: '手机会话', model_name: model, quota, request_id: run.id };
      // The charge comes before the answer is stored. If it throws, the catch below records a
      // failed turn and the text never enters the conversation.
      chargeCall(service, account, billing, entry);
      const points = quota / QUOTA_PER_POINT;
      const search = searched && { search: searched };
      const answered = { content: run.text, runId: run.id, points, model, ...search };
      add(conversation, { role: 'assistant', ...answered });
      run.status = 'done';
    } catch (error) {
      // The words of a Refusal are meant for the user and pass through; other errors are replaced
      // by a general sentence.
      run.error = error instanceof Refusal ? error.message : '本轮没有完成，未扣积分。';
      add(conversation, { role: 'assistant', content: '', runId: run.id, failed: true });
      run.status = 'failed';
    }
    // Success and failure both arrive here. Until this is cleared, submit-run refuses the next
    // question with 409.
    delete conversation.activeRunId;
    service.state.save();
  }

  function startRun(
    account: Account,
    conversation: Conversation,
    { turn, model }: { turn: TurnRequest; model: string },
  ): Run {
    // Derived from the conversation and the client's message id, so the same question has the same
    // run id each time.
    const id = hash('sha256', `${conversation.id} ${turn.clientMessageId}`);
    const { searchMode = 'auto' } = turn;
    const isSearching = searchMode === 'on' || searchMode === 'deep';
    const run: Run = {
      id,
      conversationId: conversation.id,
      status: 'queued',
      text: '',
      isSearching,
    };
    runs.set(id, run);
    // This entry is how submit-run recognises a repeated question and returns the existing run
    // instead of starting and charging a second one.
    conversation.runs[turn.clientMessageId] = id;
    conversation.activeRunId = id;
    conversation.model = model;
    add(conversation, { role: 'user', content: turn.turns[0]?.content ?? '', runId: id });
    service.state.save();
    // Not awaited, so the request returns while the answer is still being written. The question
    // has been saved by now and is kept if the process ends midway. answer() works synchronously
    // up to its first wait, so the returned run normally says 'running' already.
    void answer(account, conversation, run, questionOf(turn), model);
    return run;
  }

  // `after` is the number of characters the phone already has. With the text 'abcdef' and `after`
  // 4, the delta is 'ef' and the cursor 6, which is the next `after` to send. The stream is left
  // out while there is no text.
  function statusOf({ id, conversationId, status, text, isSearching, error }: Run, after = 0) {
    const stage = isSearching ? 'search' : 'synthesis';
    const found = isSearching ? 0 : sources.length;
    return {
      conversationId,
      runId: id,
      status,
      progress: { stage, total: 1, completed: 0, found },
      ...(isSearching && { phase: 'searching' }),
      ...(text && { stream: { cursor: text.length, delta: text.slice(after) } }),
      ...(error && { error }),
    };
  }

  function readTurn({ account }: CloudRequest, data: Data) {
    const turn = data['mobileChat'] as TurnRequest;
    const conversation = find(account, turn.conversationId);
    if (conversation.archived) throw new Refusal(400, '此会话已归档。');
    return { conversation, turn, model: textOf(data['model']) };
  }

  function checkVersion({ version }: Conversation, { expectedVersion }: TurnRequest): void {
    if (version !== expectedVersion) throw new Refusal(409, '会话已有新消息，请查看后重试。');
  }

  /** Each answer names the space and the conversation that it speaks of. */
  function echo(account: Account, conversationId: string | undefined, answered: object) {
    const { teamId: spaceId } = billingOf(service, account);
    return { spaceId, ...(conversationId && { conversationId }), ...answered };
  }

  const actions: Area = {
    'conversation-list': ({ account }, { cursor }) => {
      const { conversations } = phoneSpaceOf(service, account);
      const newest = conversations.toSorted((one, other) => other.updated - one.updated);
      // The cursor is an offset into the list, newest first. Ten conversations give the cursors
      // '4' and '8', and then none. A missing cursor starts at 0.
      const start = Number(cursor) || 0;
      const end = start + PAGE_CONVERSATIONS;
      const nextCursor = end < newest.length ? { nextCursor: String(end) } : {};
      const items = newest.slice(start, end).map(summaryOf);
      return echo(account, undefined, { items, ...nextCursor });
    },
    'conversation-state': ({ account }, { conversationId }) => {
      const conversation = find(account, conversationId);
      return echo(account, conversation.id, describe(conversation));
    },
    'conversation-read': ({ account }, { conversationId, beforeSeq }) => {
      const conversation = find(account, conversationId);
      // Pages run backwards from the newest message. Of messages numbered 1 to 50, the first read
      // gives 31 to 50 with 31 as nextCursor, and sending that as beforeSeq gives 11 to 30.
      const before = Number(beforeSeq) || Infinity;
      const older = conversation.messages.filter(({ seq }) => seq < before);
      const messages = older.slice(-PAGE_MESSAGES);
      const nextCursor = older.length > messages.length && { nextCursor: messages[0]?.seq };
      return echo(account, conversation.id, { ...describe(conversation), messages, ...nextCursor });
    },
    quote: (request, data) => {
      const { conversation, turn } = readTurn(request, data);
      checkVersion(conversation, turn);
      // No 403: that would mean that the conversation is no longer this account's.
      checkBilling(billingOf(service, request.account), 1, 402);
      const quoteId = randomUUID();
      quotes.set(quoteId, turn.clientMessageId);
      return echo(request.account, conversation.id, { quoteId, maxPoints: 1 });
    },
    'submit-run': (request, data) => {
      const { conversation, turn, model } = readTurn(request, data);
      // First, or whoever asks again after a lost answer would be told of a changed conversation.
      const known = conversation.runs[turn.clientMessageId];
      if (known) {
        const run = runs.get(known);
        const ended = { conversationId: conversation.id, runId: known, status: 'done' };
        return echo(request.account, conversation.id, run ? statusOf(run) : ended);
      }
      checkVersion(conversation, turn);
      // A quote counts only for the message it was made for, so one obtained for another question
      // is refused.
      if (quotes.get(textOf(data['quoteId'])) !== turn.clientMessageId) {
        throw new Refusal(400, '报价已失效，请重新发送。');
      }
      if (conversation.activeRunId) throw new Refusal(409, '上一轮还在生成。');
      const run = startRun(request.account, conversation, { turn, model });
      return echo(request.account, conversation.id, statusOf(run));
    },
    'run-status': async ({ account, signal }, { runId, after, waitMs }) => {
      // The search covers only this account's messages, so a run id that belongs to someone else
      // gets a 404 even though the runs map is shared.
      const conversation = phoneSpaceOf(service, account).conversations.find(({ messages }) =>
        messages.some((message) => message.runId === runId),
      );
      if (!conversation) throw new Refusal(404, '任务不存在。');
      const run = runs.get(textOf(runId));
      if (!run) {
        const ended = { conversationId: conversation.id, runId, status: 'failed' };
        return echo(account, undefined, { ...ended, error: '本轮没有完成，未扣积分。' });
      }
      const from = Number(after) || 0;
      // Without waitMs the answer comes at once, and a wish for 10000 is cut to 2500.
      const until = Date.now() + Math.min(Number(waitMs) || 0, LONGEST_WAIT_MS);
      // The status has to be checked too, since a run that has ended adds no more text and the
      // phone would otherwise wait out the full time.
      const isNew = () => run.text.length > from || !['queued', 'running'].includes(run.status);
      while (!isNew() && Date.now() < until && !signal.aborted) await sleep(LOOK_MS);
      return echo(account, undefined, statusOf(run, from));
    },
  };

  function begin(account: Account, question: string): Conversation {
    const conversation: Conversation = {
      id: idOf(randomUUID()),
      title: question.slice(0, 20),
      model: 'nemotron-demo',
      version: 0,
      updated: seconds(),
      archived: false,
      messages: [],
      runs: {},
    };
    // Has to come before startRun, whose save then includes the new conversation.
    phoneSpaceOf(service, account).conversations.push(conversation);
    const turn = {
      conversationId: conversation.id,
      clientMessageId: randomUUID(),
      expectedVersion: 0,
      turns: [{ content: question }],
    };
    // Goes straight to startRun, without the quote, the billing check and the version check that a
    // question from the phone passes through.
    startRun(account, conversation, { turn, model: conversation.model });
    return conversation;
  }

  return { actions, begin };
}
