import type { Tool } from '@modelcontextprotocol/client';
import { isObject } from '../../../shared/jsonObject.ts';
import type { ToolDefinition } from '../../contracts.ts';
import { plainSchema } from '../plainSchema.ts';

export function toDefinition(extension: string, tool: Tool): ToolDefinition {
  const { ui, 'ui/resourceUri': olderForm } = tool._meta ?? {};
  const { resourceUri: appResource = olderForm, visibility } = isObject(ui) ? ui : {};
  return {
    name: `${extension}__${tool.name}`,
    description: tool.description ?? '',
    inputSchema: plainSchema(tool.inputSchema),
    readOnly: false,
    ...(tool.annotations?.readOnlyHint === true && { saysReadOnly: true }),
    ...(typeof appResource === 'string' && { appResource }),
    ...(Array.isArray(visibility) && { visibility }),
  };
}
