import type { WorkbenchResult } from '../../../shared/account.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { hasLists } from '../../lib/hasLists.ts';

/** Whose conversations on the phone are meant: they belong to the space that pays. */
export interface PhoneChatAccount {
  readonly username: string;
  readonly owner: string;
  readonly spaceId: string | null;
}

export interface PhoneChatConfig {
  readonly blocked: boolean;
  /** Conversations can go on at this computer. */
  readonly durableChat: boolean;
  readonly durableHistory: boolean;
  /** Documents can go along with one message. */
  readonly transientMaterial: boolean;
  readonly billingName: string;
  readonly models: readonly { readonly id: string }[];
}

export class PhoneChatError extends Error {
  /** The status of HTTP; 0 when nothing is known of what became of the request. */
  readonly status: number;
  constructor(message: string, status = 0) {
    super(message);
    this.name = 'PhoneChatError';
    this.status = status;
  }
}

export const statusOf = (error: unknown): number =>
  error instanceof PhoneChatError ? error.status : 0;

export const hasLostAccess = (error: unknown): boolean => [401, 403].includes(statusOf(error));

/** The list of an answer without which its screen cannot be drawn. */
const neededLists: Record<string, string> = {
  models: 'models',
  'conversation-list': 'items',
  'conversation-read': 'messages',
};

/** Asks the service, and refuses an answer about another space or conversation. */
export async function phoneChatRequest<Answer>(
  account: PhoneChatAccount,
  action: string,
  params: { conversationId?: string; [name: string]: unknown } = {},
): Promise<Answer> {
  const { username, owner, spaceId } = account;
  const payload = { action, params, owner, spaceId };
  const { result, error, status }: WorkbenchResult = await desktopBridge.orvaneWorkbenchRequest(
    'workbench',
    'phone-chat',
    payload,
    username,
  );
  if (error || !result) throw new PhoneChatError(error || '连接中断，请重新加载。', status);
  const answer = result as { spaceId?: string | null; conversationId?: string };
  const isMeant =
    answer.spaceId === spaceId &&
    (params.conversationId === undefined || answer.conversationId === params.conversationId);
  if (!isMeant) throw new PhoneChatError('会话或空间已变化，请重新打开。', 403);
  const list = neededLists[action];
  if (list && !hasLists(result, list)) throw new PhoneChatError('内容不完整，请稍后刷新。');
  return result as Answer;
}

/** The text of a failure. One that means a lost right is told to the whole window. */
export function phoneChatErrorText(error: unknown): string {
  if (hasLostAccess(error)) sendAppEvent(appEvents.PHONE_ACCESS_EXPIRED);
  return (error instanceof Error && error.message) || '连接中断，请稍后刷新。';
}
