import type { JsonObject } from '../../../../shared/jsonObject.ts';
import { listAgentDrafts, removeAgentDraft } from './agentDrafts.ts';
import { listDrafts, listPublishedArticles, readPublishedArticle } from './articleLists.ts';
import { readAgentSubmissionStatus, submitAgentWeChatArticle } from './articleSubmission.ts';
import {
  previewDraft,
  readDraft,
  sendDraft,
  updateDraft,
  updateDraftForAgent,
  uploadCover,
} from './drafts.ts';
import { readMassHistory, readMetrics } from './massSendStatistics.ts';
import {
  listReceipts,
  massSendDraft,
  massStatus,
  publishDraft,
  readPublication,
} from './publication.ts';

/** A connected official account: every call of its interface goes through this. */
export interface WeChatAccount {
  appId: string;
  /** Known of an account that was authorised by scan. */
  name?: string;
  /**
   * Calls `leaves` right before the request itself goes out, when token and account are checked: a
   * failure before that has changed nothing, one after it may have.
   */
  call(endpoint: string, payload: JsonObject, leaves?: () => void): Promise<JsonObject>;
}

export interface PublishingCall {
  owner: string;
  data: JsonObject;
  /** Throws once another account has signed in or the window has gone. */
  assertActive: () => void;
  /** Resolves the account that `data` names, and fails when it is not connected. */
  openAccount: () => Promise<WeChatAccount>;
  /** Aborts when the agent no longer waits for the answer. */
  gaveUp?: AbortSignal;
}

type PublishingOperation = (call: PublishingCall) => Promise<unknown>;

export const publishingOperations: Readonly<Record<string, PublishingOperation>> = {
  agentDrafts: listAgentDrafts,
  removeAgentDraft,
  agentSubmitWeChat: submitAgentWeChatArticle,
  agentWeChatSubmissionStatus: readAgentSubmissionStatus,
  sendDraft,
  wechatReadDraft: readDraft,
  wechatUpdateDraft: updateDraft,
  agentUpdateWeChatDraft: updateDraftForAgent,
  wechatMetrics: readMetrics,
  wechatCover: uploadCover,
  wechatReadArticle: readPublishedArticle,
  wechatMassHistory: readMassHistory,
  wechatDrafts: listDrafts,
  wechatArticles: listPublishedArticles,
  wechatPreview: previewDraft,
  publishWeChat: publishDraft,
  wechatMassSend: massSendDraft,
  wechatPublication: readPublication,
  wechatMassStatus: massStatus,
  wechatReceipts: listReceipts,
};
