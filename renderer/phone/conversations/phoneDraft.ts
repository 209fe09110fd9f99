/*
 * Makes a turn from the draft and sends it, and adds files to the draft. Sending takes two steps:
 * a quote for the turn, then `submit-run` with the id and the point limit of that quote. If the
 * second step ends without a clear answer, the complete request stays in the draft as `retry`, and
 * the next sending skips building and quoting and uses that very object. `isSending` and
 * `isAttaching` shut each other out, and `isSending` also holds off the model's readings.
 */
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import {
  addIntakeAttachments,
  type AttachmentItem,
  joinAttachmentTexts,
} from '../../composer/attachments/attachmentItems.ts';
import { isVideoFile } from '../../shell/files/attachmentFiles.ts';
import { type PhoneChatConfig, PhoneChatError, phoneChatErrorText, statusOf } from './phoneChat.ts';
import type { PhoneConversationModel } from './phoneConversation.ts';
import {
  isRunning,
  isTextOnly,
  type PhoneConversation,
  type PhoneRunStatus,
} from './phoneMessages.ts';

/**
 * Typed text and extracted material count together: 2 000 and 4 001 characters make 6 001 and are
 * refused.
 */
const LONGEST_TURN = 6_000;

export type SearchMode = 'auto' | 'off' | 'on' | 'deep';

interface PhoneRunRequest {
  role: 'director';
  model: string;
  mobileChat: object;
  quoteId?: string;
  maxPoints?: number;
}

/**
 * What the user has written and not sent. It outlives the conversation's screen, but not the window or
 * a reload.
 */
export interface Draft {
  readonly text: string;
  readonly items: readonly AttachmentItem[];
  /** Empty when the model of the conversation answers. */
  readonly model: string;
  readonly searchMode: SearchMode;
  readonly isSending: boolean;
  readonly isAttaching: boolean;
  /** A request that may have been accepted: only this very one may be sent again. */
  readonly retry?: PhoneRunRequest | undefined;
}

export const emptyDraft: Draft = {
  text: '',
  items: [],
  model: '',
  searchMode: 'auto',
  isSending: false,
  isAttaching: false,
};

export const UNCONFIRMED = '暂未确认是否受理，请用原请求重试。';

/**
 * Either the type or the name is enough, so a picture that comes with an empty type still passes
 * by its ending.
 */
const isPicture = ({ type, name }: File) =>
  /^image\/(?:png|jpeg|webp)$/.test(type) || /\.(?:png|jpe?g|webp)$/i.test(name);

/** The turn that the draft makes, or what the user reads when it cannot be sent. */
function buildTurn(
  { text: typed, items, model: chosen, searchMode }: Draft,
  conversation: PhoneConversation,
  { transientMaterial, models }: PhoneChatConfig,
): PhoneRunRequest | string {
  // Items stay behind when the conversation is text-only, even if they were attached before it
  // became so.
  const sent = isTextOnly(conversation) ? [] : items;
  // Attachments alone get a set sentence, because a turn without text is refused below.
  const text = typed.trim() || (sent.length > 0 ? '请分析这次上传的附件。' : '');
  const material = joinAttachmentTexts('', sent).trim();
  const model = chosen || conversation.model;
  if (material && !transientMaterial) return '当前服务仅支持图片或文字，请移除文档。';
  const isKnownModel = models.some(({ id }) => id === model);
  if (!text || !isKnownModel || text.length + material.length > LONGEST_TURN) {
    return '请选择可用模型，文字和附件提取内容合计不能超过 6000 字。';
  }
  // The message id is made once per turn, so a retry carries the same id and the same expected
  // version. Items without a `url` add nothing to `images`.
  return {
    role: 'director',
    model,
    mobileChat: {
      conversationId: conversation.conversationId,
      expectedVersion: conversation.version,
      clientMessageId: crypto.randomUUID(),
      turns: [{ role: 'user', content: text }],
      images: sent.flatMap(({ url }) => url ?? []),
      ...(material && { material }),
      searchMode,
    },
  };
}

async function submit(model: PhoneConversationModel, request: PhoneRunRequest): Promise<void> {
  const run = await model.ask<PhoneRunStatus>('submit-run', request);
  if (run.conversationId !== model.conversationId) throw new PhoneChatError('会话已变化。', 403);
  const { conversation } = model.view.get();
  // The draft is emptied only after the run was accepted. The search mode stays for the next turn,
  // and `isSending` stays true until sendDraft ends, so that no reading starts in between.
  model.draft.set({ ...emptyDraft, searchMode: model.draft.get().searchMode, isSending: true });
  // Entering the run here makes it the active one without waiting for a poll. A run that is no
  // longer queued or running leaves the conversation as it is.
  const following = isRunning(run) && conversation && { ...conversation, activeRunId: run.runId };
  model.show({ run, ...(following && { conversation: following }) });
  model.scrollToBottom();
  sendAppEvent(appEvents.PHONE_THREAD_UPDATED);
}

export async function sendDraft(model: PhoneConversationModel): Promise<void> {
  const { conversation } = model.view.get();
  const { isSending, isAttaching, retry } = model.draft.get();
  if (!model.isMounted || !model.config.durableChat || isSending || isAttaching) return;
  // A retry may go out despite an active run, as that run can be the very one whose acceptance was
  // in doubt.
  if (!conversation || conversation.archived || (conversation.activeRunId && !retry)) return;
  const turn = retry ?? buildTurn(model.draft.get(), conversation, model.config);
  if (typeof turn === 'string') return model.show({ notice: turn });
  // What is being read now is out of date.
  model.dropReading();
  model.write({ isSending: true });
  model.show({ notice: '' });
  // Stays undefined until the quote has come, which tells the `catch` whether anything can have
  // been accepted.
  let request = retry;
  let shouldPoll = true;
  // The outcome also counts when the view has gone: sent again, the turn would be paid twice.
  try {
    if (!request) {
      const offer = await model.ask<{ quoteId: string; maxPoints: number }>('quote', turn);
      request = { ...turn, quoteId: offer.quoteId, maxPoints: offer.maxPoints };
    }
    await submit(model, request);
  } catch (error) {
    const status = statusOf(error);
    // A connection lost during the quote leaves no request and is an ordinary error, and so is a
    // 400 on submission. A 502 or a lost connection on submission keeps the request for another
    // try.
    const isUnknown = request !== undefined && (status === 0 || status >= 500);
    model.write({ retry: isUnknown ? request : undefined });
    if (isUnknown) model.show({ notice: UNCONFIRMED });
    else model.handleError(error);
    // A conflict is the one failure followed by a poll, which reads the conversation again if its
    // state has moved on.
    shouldPoll = status === 409;
  } finally {
    // Must come before the poll below, since `load` returns at once while a draft is being sent.
    model.write({ isSending: false });
  }
  if (shouldPoll) await model.load('poll');
}

export async function attachToDraft(model: PhoneConversationModel, files: readonly File[]) {
  const { items, isSending, isAttaching, retry } = model.draft.get();
  const { conversation } = model.view.get();
  // A waiting retry goes out as it was built, so files added now would not be part of it.
  if (isAttaching || isSending || retry || !conversation || files.length === 0) return;
  if (isTextOnly(conversation)) return model.show({ notice: '双向同步仅支持文字，未添加附件。' });
  if (!model.config.transientMaterial && !files.every(isPicture)) {
    return model.show({ notice: '当前服务仅支持图片或文字，未添加文档。' });
  }
  model.write({ isAttaching: true });
  try {
    // One video refuses the whole batch before anything is added.
    if (files.some(isVideoFile)) throw new Error('请使用图片或文档。');
    model.write({ items: await addIntakeAttachments(items, files) });
    model.show({ notice: '' });
  } catch (error) {
    model.show({ notice: phoneChatErrorText(error) });
  } finally {
    model.write({ isAttaching: false });
  }
}
