import {
  calledTool,
  getToolRequests,
  type JsonObject,
  type ToolResultMeta,
  type ToolResultValue,
} from '../../agent/message.ts';
import type { ConversationRow } from '../messages/conversation.ts';

/** A finished tool call whose extension has a page that shows it. */
export interface AppCall {
  readonly id: string;
  readonly resourceUri: string;
  readonly extensionName: string;
  /** The name of the tool, without the extension's before it. */
  readonly toolName: string;
  readonly toolInput: JsonObject | undefined;
  readonly toolResult: ToolResultValue;
}

function mcpAppMetaOf({ ui, extensionName, toolName, toolNameIsActual }: ToolResultMeta = {}) {
  if (!ui?.resourceUri || !extensionName || !toolName) return null;
  const prefix = `${extensionName}__`;
  const isPrefixed = !toolNameIsActual && toolName.startsWith(prefix);
  const name = isPrefixed ? toolName.slice(prefix.length) : toolName;
  return name ? { resourceUri: ui.resourceUri, extensionName, toolName: name } : null;
}

/** A call that failed or was refused starts no page. */
export function collectAppCalls(rows: readonly ConversationRow[]): AppCall[] {
  return rows.flatMap(({ message, context }) =>
    context.toolStates.flatMap(({ requestId: id, response, isPending }, index) => {
      const toolResult = response?.toolResult.value;
      const app = toolResult && !toolResult.isError && !isPending && mcpAppMetaOf(toolResult._meta);
      const request = app && getToolRequests(message)[index];
      if (!request || request.toolCall.status !== 'success') return [];
      return { id, ...app, toolInput: calledTool(request)?.arguments, toolResult };
    }),
  );
}
