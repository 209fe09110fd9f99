import type { Tool } from '@modelcontextprotocol/client';
import { isObject } from '../../config/records.ts';
import type { ToolDefinition } from '../../contracts.ts';

export function toDefinition(extension: string, tool: Tool): ToolDefinition {
  const ui = tool._meta?.['ui'];
  const appResource = isObject(ui) ? ui['resourceUri'] : undefined;
  return {
    name: `${extension}__${tool.name}`,
    description: tool.description ?? '',
    inputSchema: tool.inputSchema,
    readOnly: tool.annotations?.readOnlyHint === true,
    ...(typeof appResource === 'string' && { appResource }),
  };
}
