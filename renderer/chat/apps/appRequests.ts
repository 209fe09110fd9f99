import type { AppBridge } from '@modelcontextprotocol/ext-apps/app-bridge';
import { splitCommand } from '../../../shared/slashCommand.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { isAppSilenced, letAppAsk } from '../../agent/decisions/permissions.ts';
import { callTool, readResource } from '../../agent/extensions/tools.ts';
import { splitContextSection, visibleMessageText } from '../../team/messageSections.ts';
import type { AppUse } from './appUse.ts';

/** Whom an app reaches: its own extension in one session, and the chat that shows it. */
export interface AppReach {
  readonly sessionId: string | null;
  readonly extensionName: string;
  readonly use: AppUse;
  /** Sends a text as the user's message, or throws why it does not. */
  readonly append?:
    | ((sessionId: string, extensionName: string, text: string, use: AppUse) => Promise<void>)
    | undefined;
  readonly invalidUrlText: string;
}

export type AppToolResult = Parameters<AppBridge['sendToolResult']>[0];

/** `/clear` would empty the conversation, and a section for the agent would not be shown. */
const isForAgent = (text: string) =>
  splitCommand(text) !== undefined ||
  visibleMessageText(text).trim() !== text.trim() ||
  splitContextSection(text).context !== '';

async function sendMessage(
  { sessionId, extensionName, use, append }: AppReach,
  content: readonly { type: string; text?: string }[],
) {
  if (!append || !sessionId) throw new Error('Message handler not available in this context');
  const text = content.find((part) => part.type === 'text' && part.text?.trim())?.text;
  if (!text) throw new Error('Invalid message format: the content has no text');
  if (isForAgent(text)) throw new Error('An app cannot send a command');
  await append(sessionId, extensionName, text, use);
  sendAppEvent(appEvents.SCROLL_CHAT_TO_BOTTOM);
  return {};
}

async function openLink({ invalidUrlText, use }: AppReach, url: string) {
  // The address could carry away what the app has seen.
  const outcome = (await use.isRecent()) ? await desktopBridge.openExternal(url) : 'cancelled';
  if (outcome === 'opened') return { status: 'success' };
  const message = outcome === 'cancelled' ? 'User cancelled' : invalidUrlText;
  return { status: 'error', message, isError: true };
}

async function askAgent<Answer>(
  { sessionId, extensionName }: AppReach,
  ask: (sessionId: string, extensionName: string) => Promise<Answer>,
): Promise<Answer> {
  if (!sessionId) throw new Error('Session not initialized for MCP request');
  return ask(sessionId, extensionName).catch((cause: unknown) => {
    throw new Error(getErrorMessage(cause), { cause });
  });
}

/** `reach` is asked with each request: the session of an app's own window comes later than its page. */
export function answerAppRequests(bridge: AppBridge, reach: () => AppReach): void {
  // oxlint-disable-next-line unicorn/prefer-add-event-listener -- a request, which has one handler
  bridge.onmessage = ({ content }) => sendMessage(reach(), content);
  bridge.onopenlink = ({ url }) => openLink(reach(), url);
  // The signal aborts when the page takes its call back or is closed.
  bridge.oncalltool = async ({ name, arguments: input }, { mcpReq: { signal } }) =>
    (await askAgent(reach(), async (...of) => {
      if (isAppSilenced(...of) && (await reach().use.isRecent())) letAppAsk(...of);
      return callTool(...of, name, input, signal);
    })) as AppToolResult;
  bridge.onreadresource = async (asked) => {
    const { uri, text, mimeType } = await askAgent(reach(), (...of) =>
      readResource(...of, asked.uri),
    );
    return { contents: [{ uri, text, ...(mimeType !== null && { mimeType }) }] };
  };
  bridge.fallbackRequestHandler = async ({ method }) => ({
    status: 'error',
    message: `Unhandled JSON-RPC method: ${method || '<unknown>'}`,
  });
}
