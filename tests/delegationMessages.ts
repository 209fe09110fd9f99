/** Messages of a chat with sub-agents, as the window holds them. */
import type { Message, MessageContent, ToolResultValue } from '../renderer/agent/message.ts';

/**
 * The time is fixed at 0 and each message holds one part, so two calls with equal arguments give
 * equal messages.
 */
const message = (role: Message['role'], part: MessageContent): Message => ({
  role,
  created: 0,
  content: [part],
  metadata: { userVisible: true, agentVisible: true },
});

export const said = (role: Message['role'], text: string) => message(role, { type: 'text', text });

/**
 * The id must be the one passed to returned, which joins an answer to its call.
 */
export const called = (id: string, name: string, input: object = {}) =>
  message('assistant', {
    type: 'toolRequest',
    id,
    toolCall: { status: 'success', value: { name, arguments: { ...input } } },
  });

/**
 * The spread comes last, so isError: true overrides the default, while status stays success.
 */
export const returned = (id: string, text: string, more: Partial<ToolResultValue> = {}) =>
  message('user', {
    type: 'toolResponse',
    id,
    toolResult: {
      status: 'success',
      value: { content: [{ type: 'text', text }], isError: false, ...more },
    },
  });

export const noticed = (msg: string) =>
  message('assistant', { type: 'systemNotification', notificationType: 'inlineMessage', msg });
