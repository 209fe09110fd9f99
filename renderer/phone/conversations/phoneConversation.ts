import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { createStore } from '../../lib/store.ts';
import {
  addIntakeAttachments,
  type AttachmentItem,
  joinAttachmentTexts,
} from '../../composer/attachments/attachmentItems.ts';
import { isVideoFile } from '../../shell/files/attachmentFiles.ts';
import {
  type PhoneChatAccount,
  type PhoneChatConfig,
  PhoneChatError,
  phoneChatErrorText,
  phoneChatRequest,
  statusOf,
} from './phoneChat.ts';
import {
  applyPhoneStreamDelta,
  isRunning,
  isTextOnly,
  joinPage,
  type PhoneConversation,
  type PhoneRunStatus,
  type PhoneRunStream,
} from './phoneMessages.ts';

const IDLE_POLL_MS = 2_500;
const RUN_POLL_MS = 8_000;
const RUN_WAIT_MS = 2_500;
const QUEUED_PAUSE_MS = 500;
const RUNNING_PAUSE_MS = 100;
const FALLBACK_PAUSE_MS = 2_200;
const LONGEST_TURN = 6_000;

export type SearchMode = 'auto' | 'off' | 'on' | 'deep';

interface PhoneRunRequest {
  role: 'director';
  model: string;
  mobileChat: object;
  quoteId?: string;
  maxPoints?: number;
}

interface View {
  readonly conversation?: PhoneConversation | undefined;
  readonly run?: PhoneRunStatus | undefined;
  readonly stream?: PhoneRunStream | undefined;
  readonly notice: string;
  readonly isLoading: boolean;
}

/** What the user has written and not sent. It outlives the view. */
interface Draft {
  readonly text: string;
  readonly items: readonly AttachmentItem[];
  /** Empty for the conversation's own. */
  readonly model: string;
  readonly searchMode: SearchMode;
  readonly isSending: boolean;
  readonly isAttaching: boolean;
  /** A request that may have been accepted: only this very one may be sent again. */
  readonly retry?: PhoneRunRequest | undefined;
}

type LoadMode = 'refresh' | 'poll' | 'earlier';

const UNCONFIRMED = '暂未确认是否受理，请用原请求重试。';

const emptyView: View = { notice: '', isLoading: false };
const emptyDraft: Draft = {
  text: '',
  items: [],
  model: '',
  searchMode: 'auto',
  isSending: false,
  isAttaching: false,
};

const isPicture = ({ type, name }: File) =>
  /^image\/(?:png|jpeg|webp)$/.test(type) || /\.(?:png|jpe?g|webp)$/i.test(name);

const threadUpdated = () => sendAppEvent(appEvents.PHONE_THREAD_UPDATED);

export type PhoneConversationModel = ReturnType<typeof createPhoneConversation>;

function createPhoneConversation(account: PhoneChatAccount, conversationId: string) {
  const view = createStore(emptyView);
  const draft = createStore(emptyDraft);
  let config: PhoneChatConfig;
  let isMounted = false;
  /** Answers of an older one come too late. */
  let generation = 0;
  let isBusyLoading = false;
  let scrollToBottom: () => void = () => undefined;

  const show = (part: Partial<View>) => view.set({ ...view.get(), ...part });
  const write = (part: Partial<Draft>) => draft.set({ ...draft.get(), ...part });
  const ask = <Answer>(action: string, params: object) =>
    phoneChatRequest<Answer>(account, action, { ...params });
  const activeRunId = () => view.get().conversation?.activeRunId;

  /** The conversation is no longer this account's: nothing of it stays. */
  function forget(): void {
    generation += 1;
    isBusyLoading = false;
    view.set(emptyView);
    draft.set(emptyDraft);
    threadUpdated();
  }

  function handleError(error: unknown): void {
    if ([401, 403, 404].includes(statusOf(error))) forget();
    show({ notice: phoneChatErrorText(error) });
  }

  async function readRun(runId: string, params: object = {}): Promise<PhoneRunStatus> {
    const run = await ask<PhoneRunStatus>('run-status', { runId, ...params });
    if (run.conversationId === conversationId && run.runId === runId) return run;
    throw new PhoneChatError('任务已变化，请刷新。', 403);
  }

  async function hasChanged(held: PhoneConversation): Promise<boolean> {
    const state = await ask<PhoneConversation>('conversation-state', { conversationId });
    return (
      state.activeRunId !== held.activeRunId ||
      state.version !== held.version ||
      state.archived !== held.archived
    );
  }

  function take(conversation: PhoneConversation, mode: LoadMode): void {
    const { conversation: former } = view.get();
    show({ conversation });
    if (isTextOnly(conversation) && draft.get().items.length > 0) {
      write({ items: [], retry: undefined });
    }
    // What waits for another try says why, however often the conversation is read.
    if (mode === 'refresh') show({ notice: draft.get().retry ? UNCONFIRMED : '' });
    const isNewer = former && mode !== 'earlier' && former.version !== conversation.version;
    if (isNewer) threadUpdated();
  }

  /** Why the last turn has no answer. */
  async function explainFailure(
    { activeRunId: runningId, messages }: PhoneConversation,
    isCurrent: () => boolean,
  ): Promise<void> {
    if (runningId) return;
    const last = messages.at(-1);
    const isLookedUp = last?.failed === true && /^[0-9a-f]{64}$/.test(last.runId);
    const run = isLookedUp ? await readRun(last.runId) : undefined;
    if (isCurrent()) show({ run });
  }

  async function load(mode: LoadMode = 'refresh'): Promise<void> {
    if (!isMounted || draft.get().isSending || isBusyLoading) return;
    isBusyLoading = true;
    const started = ++generation;
    const isCurrent = () => isMounted && started === generation;
    if (mode !== 'poll') show({ isLoading: true });
    try {
      const { conversation: held } = view.get();
      if (mode === 'poll' && held && !(await hasChanged(held))) return;
      const isOlder = mode === 'earlier' && held?.nextCursor !== undefined;
      const older = isOlder ? { beforeSeq: held.nextCursor } : {};
      const page = await ask<PhoneConversation>('conversation-read', { conversationId, ...older });
      if (!isCurrent()) return;
      const conversation = joinPage(held, page, isOlder);
      take(conversation, mode);
      await explainFailure(conversation, isCurrent);
    } catch (error) {
      if (isCurrent()) handleError(error);
    } finally {
      if (started === generation) {
        isBusyLoading = false;
        show({ isLoading: false });
      }
    }
  }

  /** One look at a run; answers how long to wait for the next one. */
  async function lookAtRun(runId: string): Promise<number> {
    const { stream = { runId, text: '', cursor: 0 } } = view.get();
    const params = { after: stream.runId === runId ? stream.cursor : 0, waitMs: RUN_WAIT_MS };
    const run = await readRun(runId, params);
    if (activeRunId() !== runId) return 0;
    if (!isRunning(run)) {
      show({ run, ...(run.status !== 'done' && { stream: undefined }) });
      await load('refresh');
      return FALLBACK_PAUSE_MS;
    }
    const held = stream.runId === runId ? stream : { runId, text: '', cursor: 0 };
    show({ run, stream: applyPhoneStreamDelta(held, run) });
    if (run.stream || run.status === 'queued') {
      return run.status === 'queued' ? QUEUED_PAUSE_MS : RUNNING_PAUSE_MS;
    }
    await load('poll');
    return FALLBACK_PAUSE_MS;
  }

  /** Follows the active run until the returned function is called. */
  function followPhoneRun(runId: string): () => void {
    let timer: ReturnType<typeof setTimeout>;
    let isStopped = false;
    let isLooking = false;
    async function look(): Promise<void> {
      clearTimeout(timer);
      if (isStopped || isLooking || document.hidden) return;
      isLooking = true;
      let pauseMs = FALLBACK_PAUSE_MS;
      try {
        pauseMs = await lookAtRun(runId);
      } catch (error) {
        const status = statusOf(error);
        if (isStopped) return;
        if (status === 409) handleError(new PhoneChatError('当前空间已变化。', 403));
        else if ([401, 403, 404].includes(status)) handleError(error);
        else await load('poll');
      } finally {
        isLooking = false;
      }
      if (!isStopped) timer = setTimeout(() => void look(), pauseMs);
    }
    const resume = () => void look();
    window.addEventListener('focus', resume);
    document.addEventListener('visibilitychange', resume);
    void look();
    return () => {
      isStopped = true;
      clearTimeout(timer);
      window.removeEventListener('focus', resume);
      document.removeEventListener('visibilitychange', resume);
    };
  }

  function mount(scroll: () => void): () => void {
    isMounted = true;
    scrollToBottom = scroll;
    let polled = Date.now();
    const look = () => {
      if (document.hidden) return;
      polled = Date.now();
      void load('poll');
    };
    const timer = setInterval(() => {
      const pause = activeRunId() ? RUN_POLL_MS : IDLE_POLL_MS;
      if (view.get().conversation && Date.now() - polled >= pause) look();
    }, IDLE_POLL_MS);
    window.addEventListener('focus', look);
    document.addEventListener('visibilitychange', look);
    void load();
    return () => {
      isMounted = false;
      generation += 1;
      isBusyLoading = false;
      show({ isLoading: false });
      clearInterval(timer);
      window.removeEventListener('focus', look);
      document.removeEventListener('visibilitychange', look);
    };
  }

  /** The turn that the draft makes, or nothing when it cannot be sent; the notice then says why. */
  function buildTurn(conversation: PhoneConversation): PhoneRunRequest | undefined {
    const { text: typed, items, model: chosen, searchMode } = draft.get();
    const hasItems = !isTextOnly(conversation) && items.length > 0;
    const text = typed.trim() || (hasItems ? '请分析这次上传的附件。' : '');
    const material = hasItems ? joinAttachmentTexts('', items).trim() : '';
    const model = chosen || conversation.model;
    if (material && !config.transientMaterial) {
      show({ notice: '当前服务仅支持图片或文字，请移除文档。' });
      return undefined;
    }
    const isKnownModel = config.models.some(({ id }) => id === model);
    if (!text || !isKnownModel || text.length + material.length > LONGEST_TURN) {
      show({ notice: '请选择可用模型，文字和附件提取内容合计不能超过 6000 字。' });
      return undefined;
    }
    const images = hasItems ? items.flatMap(({ url }) => url ?? []) : [];
    return {
      role: 'director',
      model,
      mobileChat: {
        conversationId,
        expectedVersion: conversation.version,
        clientMessageId: crypto.randomUUID(),
        turns: [{ role: 'user', content: text }],
        images,
        ...(material && { material }),
        searchMode,
      },
    };
  }

  async function quote(request: PhoneRunRequest): Promise<PhoneRunRequest> {
    const offer = await ask<{ quoteId: string; maxPoints: number }>('quote', request);
    return { ...request, quoteId: offer.quoteId, maxPoints: offer.maxPoints };
  }

  async function submit(request: PhoneRunRequest): Promise<PhoneRunStatus> {
    const run = await ask<PhoneRunStatus>('submit-run', request);
    if (run.conversationId === conversationId) return run;
    throw new PhoneChatError('会话已变化。', 403);
  }

  function takeRun(run: PhoneRunStatus): void {
    const { conversation } = view.get();
    draft.set({ ...emptyDraft, searchMode: draft.get().searchMode, isSending: true });
    const following = isRunning(run) && conversation && { ...conversation, activeRunId: run.runId };
    show({ run, ...(following && { conversation: following }) });
    scrollToBottom();
    threadUpdated();
  }

  async function send(): Promise<void> {
    const { conversation } = view.get();
    const { isSending, isAttaching, retry } = draft.get();
    if (!isMounted || isSending || isAttaching || !conversation || conversation.archived) return;
    if ((conversation.activeRunId && !retry) || !config.durableChat) return;
    const turn = retry ?? buildTurn(conversation);
    if (!turn) return;
    // What is being read now is out of date.
    generation += 1;
    isBusyLoading = false;
    write({ isSending: true });
    show({ isLoading: false, notice: '' });
    let request = retry;
    let shouldPoll = true;
    // The outcome also counts when the view has gone: sent again, the turn would be paid twice.
    try {
      request ??= await quote(turn);
      takeRun(await submit(request));
    } catch (error) {
      const status = statusOf(error);
      const isUnknown = request !== undefined && (status === 0 || status >= 500);
      write({ retry: isUnknown ? request : undefined });
      if (isUnknown) show({ notice: UNCONFIRMED });
      else handleError(error);
      shouldPoll = status === 409;
    } finally {
      write({ isSending: false });
    }
    if (shouldPoll) await load('poll');
  }

  async function attach(files: readonly File[]): Promise<void> {
    const { isSending, isAttaching, retry } = draft.get();
    const { conversation } = view.get();
    if (isAttaching || isSending || retry || !conversation || files.length === 0) return;
    if (isTextOnly(conversation)) return show({ notice: '双向同步仅支持文字，未添加附件。' });
    if (!config.transientMaterial && !files.every(isPicture)) {
      return show({ notice: '当前服务仅支持图片或文字，未添加文档。' });
    }
    write({ isAttaching: true });
    try {
      if (files.some(isVideoFile)) throw new Error('请使用图片或文档。');
      write({ items: await addIntakeAttachments(draft.get().items, files) });
      show({ notice: '' });
    } catch (error) {
      show({ notice: phoneChatErrorText(error) });
    } finally {
      write({ isAttaching: false });
    }
  }

  return {
    view,
    draft,
    write,
    configure: (next: PhoneChatConfig): void => void (config = next),
    mount,
    load: (mode?: LoadMode): void => void load(mode),
    followPhoneRun,
    send: (): void => void send(),
    attach: (files: readonly File[]): void => void attach(files),
  };
}

const known = new Map<string, PhoneConversationModel>();

/** The same for the same conversation: a lost connection or a visit elsewhere costs no draft. */
export function phoneConversationOf(
  account: PhoneChatAccount,
  conversationId: string,
): PhoneConversationModel {
  const key = JSON.stringify([account.owner, account.spaceId, conversationId]);
  const conversation = known.get(key) ?? createPhoneConversation(account, conversationId);
  known.set(key, conversation);
  return conversation;
}
