import type { JsonRecord } from '../../../lib/checks.ts';

/** A connected official account: every call of its interface goes through this. */
export interface WeChatAccount {
  appId: string;
  /**
   * Calls `leaves` right before the request itself goes out, when token and account are checked: a
   * failure before that has changed nothing, one after it may have.
   */
  call(endpoint: string, payload: JsonRecord, leaves?: () => void): Promise<JsonRecord>;
}

export interface PublishingCall {
  owner: string;
  data: JsonRecord;
  /** Throws once another account has signed in or the window has gone. */
  assertActive: () => void;
  /** Resolves the account that `data` names, and fails when it is not connected. */
  openAccount: () => Promise<WeChatAccount>;
  /** Aborts when the agent no longer waits for the answer. */
  gaveUp?: AbortSignal;
}

type PublishingOperation = (call: PublishingCall) => Promise<unknown>;

const notBuiltYet: PublishingOperation = () =>
  Promise.reject(new Error('此版本尚未提供公众号发布。'));

/** Drafts, publication, statistics and whole articles of official accounts, by operation. */
export const publishingOperations: Readonly<Record<string, PublishingOperation>> = {
  agentDrafts: notBuiltYet,
  removeAgentDraft: notBuiltYet,
  agentSubmitWeChat: notBuiltYet,
  agentWeChatSubmissionStatus: notBuiltYet,
  sendDraft: notBuiltYet,
  wechatReadDraft: notBuiltYet,
  wechatUpdateDraft: notBuiltYet,
  agentUpdateWeChatDraft: notBuiltYet,
  wechatMetrics: notBuiltYet,
  wechatCover: notBuiltYet,
  wechatReadArticle: notBuiltYet,
  wechatMassHistory: notBuiltYet,
  wechatDrafts: notBuiltYet,
  wechatArticles: notBuiltYet,
  wechatPreview: notBuiltYet,
  publishWeChat: notBuiltYet,
  wechatMassSend: notBuiltYet,
  wechatPublication: notBuiltYet,
  wechatMassStatus: notBuiltYet,
  wechatReceipts: notBuiltYet,
};
