/*
 * Keeps one conversation and its unsent draft in two stores, and reads the conversation while a
 * view is mounted. `mount` starts a first reading and a timer; a poll asks for the conversation's
 * state and reads messages only if that differs. `load` lets one reading run at a time, marked by
 * a symbol, and an answer counts only while its symbol is still in place, so `dropReading` is
 * enough to discard it. Sending a draft and following a run change the same stores through `show`
 * and `write`.
 */
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { createStore } from '../../lib/store.ts';
import {
  type PhoneChatAccount,
  type PhoneChatConfig,
  PhoneChatError,
  phoneChatErrorText,
  phoneChatRequest,
  statusOf,
} from './phoneChat.ts';
import { type Draft, emptyDraft, UNCONFIRMED } from './phoneDraft.ts';
import {
  isTextOnly,
  joinPage,
  type PhoneConversation,
  type PhoneRunStatus,
  type PhoneRunStream,
} from './phoneMessages.ts';

const IDLE_POLL_MS = 2_500;
const RUN_POLL_MS = 8_000;

interface View {
  readonly conversation?: PhoneConversation | undefined;
  readonly run?: PhoneRunStatus | undefined;
  readonly stream?: PhoneRunStream | undefined;
  readonly notice: string;
  readonly isLoading: boolean;
}

const emptyView: View = { notice: '', isLoading: false };

type LoadMode = 'refresh' | 'poll' | 'earlier';

/** A conversation that began on the phone. It is read while its view is shown. */
export class PhoneConversationModel {
  readonly view = createStore(emptyView);
  readonly draft = createStore(emptyDraft);
  readonly account: PhoneChatAccount;
  readonly conversationId: string;
  /**
   * Set by phoneConversationOf right after the constructor, so a model made in another way has
   * none.
   */
  config!: PhoneChatConfig;
  isMounted = false;
  scrollToBottom: () => void = () => undefined;
  /** The reading that is under way. The answer to any other comes too late. */
  #reading: symbol | undefined;

  constructor(account: PhoneChatAccount, conversationId: string) {
    this.account = account;
    this.conversationId = conversationId;
  }

  /**
   * Both merge into the latest state: a member given as `undefined` is cleared, one left out
   * stays.
   */
  readonly show = (part: Partial<View>) => this.view.set({ ...this.view.get(), ...part });
  readonly write = (part: Partial<Draft>) => this.draft.set({ ...this.draft.get(), ...part });

  ask<Answer>(action: string, params: object): Promise<Answer> {
    return phoneChatRequest<Answer>(this.account, action, { ...params });
  }

  /**
   * An answer about another run counts as a 403, which makes handleError empty the view and the
   * draft.
   */
  async readRun(runId: string, params: object = {}): Promise<PhoneRunStatus> {
    const run = await this.ask<PhoneRunStatus>('run-status', { runId, ...params });
    if (run.conversationId === this.conversationId && run.runId === runId) return run;
    throw new PhoneChatError('任务已变化，请刷新。', 403);
  }

  handleError(error: unknown): void {
    if ([401, 403, 404].includes(statusOf(error))) {
      // The conversation is no longer this account's: nothing of it stays.
      this.#reading = undefined;
      this.view.set(emptyView);
      this.draft.set(emptyDraft);
      sendAppEvent(appEvents.PHONE_THREAD_UPDATED);
    }
    // Comes after the emptying, which would wipe the notice. A 401 or 403 is also told to the
    // whole window here, a 404 is not; other failures change nothing but the notice.
    this.show({ notice: phoneChatErrorText(error) });
  }

  async load(mode: LoadMode = 'refresh'): Promise<void> {
    // A call that comes during a reading or a sending is dropped, not queued.
    if (!this.isMounted || this.draft.get().isSending || this.#reading) return;
    const reading = Symbol(mode);
    this.#reading = reading;
    const isCurrent = () => this.#reading === reading;
    if (mode !== 'poll') this.show({ isLoading: true });
    try {
      const { conversation: held } = this.view.get();
      if (mode === 'poll' && held && !(await this.#hasChanged(held))) return;
      // Without a cursor there is nothing older to ask for, and the newest page is read instead.
      const isOlder = mode === 'earlier' && held?.nextCursor !== undefined;
      const page = await this.ask<PhoneConversation>('conversation-read', {
        conversationId: this.conversationId,
        ...(isOlder && { beforeSeq: held.nextCursor }),
      });
      if (!isCurrent()) return;
      // If a held message now belongs to another run, this throws a 409: the held messages stay
      // and the notice tells of it.
      const conversation = joinPage(held, page, isOlder);
      this.#take(conversation, mode);
      // An active run leaves `run` in the view as it is. Without one, the status of a failed last
      // turn replaces it, or undefined clears it.
      if (conversation.activeRunId) return;
      const run = await this.#readFailedRun(conversation);
      if (isCurrent()) this.show({ run });
    } catch (error) {
      if (isCurrent()) this.handleError(error);
    } finally {
      // A reading that was dropped must not remove the mark of the one that followed it.
      if (isCurrent()) this.dropReading();
    }
  }

  dropReading(): void {
    this.#reading = undefined;
    this.show({ isLoading: false });
  }

  async #hasChanged(held: PhoneConversation): Promise<boolean> {
    const { conversationId } = this;
    const state = await this.ask<PhoneConversation>('conversation-state', { conversationId });
    return (
      state.activeRunId !== held.activeRunId ||
      state.version !== held.version ||
      state.archived !== held.archived
    );
  }

  #take(conversation: PhoneConversation, mode: LoadMode): void {
    const { conversation: former } = this.view.get();
    this.show({ conversation });
    const hasItems = this.draft.get().items.length > 0;
    // The waiting request was built with these items, so it has to go along with them.
    if (isTextOnly(conversation) && hasItems) this.write({ items: [], retry: undefined });
    // What waits for another try says why, however often the conversation is read.
    if (mode === 'refresh') this.show({ notice: this.draft.get().retry ? UNCONFIRMED : '' });
    // Going from version 7 to 8 is news for the list; a first reading or a page of older messages
    // is not.
    const isNewer = former && mode !== 'earlier' && former.version !== conversation.version;
    if (isNewer) sendAppEvent(appEvents.PHONE_THREAD_UPDATED);
  }

  /** The run that tells why the last turn has no answer. */
  async #readFailedRun({ messages }: PhoneConversation): Promise<PhoneRunStatus | undefined> {
    const last = messages.at(-1);
    // Only an id of 64 lowercase hex digits is asked for. A failed message with another id gives
    // no run.
    return last?.failed && /^[0-9a-f]{64}$/.test(last.runId) ? this.readRun(last.runId) : undefined;
  }

  /** Keeps the conversation up to date until the returned function is called. */
  mount(scrollToBottom: () => void): () => void {
    this.isMounted = true;
    this.scrollToBottom = scrollToBottom;
    let polled = Date.now();
    const look = () => {
      if (document.hidden) return;
      polled = Date.now();
      void this.load('poll');
    };
    // The timer ticks every 2.5 s, but during a run the pause is 8 s: the ticks at 2.5, 5 and 7.5
    // s pass, and the one at about 10 s polls. A look on focus starts the count anew.
    const timer = setInterval(() => {
      const { conversation } = this.view.get();
      const pause = conversation?.activeRunId ? RUN_POLL_MS : IDLE_POLL_MS;
      if (conversation && Date.now() - polled >= pause) look();
    }, IDLE_POLL_MS);
    window.addEventListener('focus', look);
    document.addEventListener('visibilitychange', look);
    void this.load();
    return () => {
      this.isMounted = false;
      // Frees the mark, so that a mount right after this one can read at once while the late
      // answer is ignored.
      this.dropReading();
      clearInterval(timer);
      window.removeEventListener('focus', look);
      document.removeEventListener('visibilitychange', look);
    };
  }
}

const known = new Map<string, PhoneConversationModel>();

/** One conversation has one model: a lost connection or a visit elsewhere costs no draft. */
export function phoneConversationOf(
  account: PhoneChatAccount,
  conversationId: string,
  config: PhoneChatConfig,
): PhoneConversationModel {
  // JSON keeps the parts apart, and a space of null apart from one with the text "null".
  const key = JSON.stringify([account.owner, account.spaceId, conversationId]);
  const model = known.get(key) ?? new PhoneConversationModel(account, conversationId);
  // Renewed at each call, since a model that is already known would otherwise go on with the
  // former rights and models.
  model.config = config;
  known.set(key, model);
  return model;
}
