import type { JsonObject, ToolDefinition } from '../contracts.ts';

export const APP_MIME_TYPE = 'text/html;profile=mcp-app';

/** An extension may keep a tool for its pages, or from them. */
export function isCallableBy(caller: 'model' | 'app', { visibility }: ToolDefinition): boolean {
  return visibility?.includes(caller) ?? true;
}

/** The answer to a window that reads the page of an MCP app. */
export function appPageResource(uri: string, html: string): JsonObject {
  return { contents: [{ uri, mimeType: APP_MIME_TYPE, text: html }] };
}
