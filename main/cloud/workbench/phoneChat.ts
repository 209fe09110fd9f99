/*
 * Checks a window's request about phone conversations and passes it to the service's workbench
 * area. A wrong owner or space, or blocked billing, is reported as a changed account, and other
 * bad input as a `ServiceError` 400. The answer is checked for its space too before it goes back.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { AccountChangedError } from '../accountSwitch.ts';
import { ServiceError } from '../serviceClient.ts';
import type { SessionCall } from './calls.ts';

const sendingActions = ['quote', 'submit-run'];
const phoneChatActions = [
  'models',
  'conversation-list',
  'conversation-read',
  'conversation-state',
  'run-status',
  ...sendingActions,
];

/**
 * No turns or two turns fail, and so does a conversation id with hyphens or capitals.
 */
function isOneMessage({ role, directorChat, mobileChat }: JsonObject): boolean {
  if (role !== 'director' || directorChat !== undefined || !isObject(mobileChat)) return false;
  const { conversationId, clientMessageId, turns } = mobileChat;
  return (
    typeof conversationId === 'string' &&
    /^[0-9a-f]{32}$/.test(conversationId) &&
    typeof clientMessageId === 'string' &&
    Array.isArray(turns) &&
    turns.length === 1
  );
}

/** Conversations belong to the space that pays: question and answer must both name the present one. */
export async function requestPhoneChat(call: SessionCall): Promise<unknown> {
  const { payload, owner, profile, remote } = call;
  // Without a team the space is `null`, and the payload must say so: a missing `spaceId` is
  // `undefined` and fails the strict comparison.
  const spaceId = profile.billing?.teamId ?? null;
  if (payload['owner'] !== owner || payload['spaceId'] !== spaceId || profile.billing?.blocked) {
    throw new AccountChangedError();
  }
  const { action, params } = payload;
  if (typeof action !== 'string' || !phoneChatActions.includes(action) || !isObject(params)) {
    throw new ServiceError('手机会话操作无效。', 400);
  }
  if (sendingActions.includes(action) && !isOneMessage(params)) {
    throw new ServiceError('请选择已有手机会话并发送一条消息。', 400);
  }
  const answer = await remote('workbench', action, params);
  if (!isObject(answer) || answer['spaceId'] !== spaceId) throw new AccountChangedError();
  return answer;
}
