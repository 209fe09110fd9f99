/*
 * Turns a tool call into its ToolStep record. The title is read from the input, while the kind
 * comes from a table keyed by the full tool name, then from the definition's readOnly flag, and is
 * 'other' without either.
 */
import type { JsonObject, ToolDefinition } from '../contracts.ts';
import type { ToolStep } from '../sessions/messages.ts';
import { splitToolName } from '../sessions/sessionExtensions.ts';

const kinds: Record<string, string> = {
  developer__shell: 'execute',
  developer__read_file: 'read',
  developer__tree: 'read',
  developer__search_files: 'search',
  developer__write: 'edit',
  developer__edit: 'edit',
  developer__delete_file: 'delete',
};

const TITLE_LENGTH = 200;

/** The command itself for a shell call, else the tool and the first short value it works on. */
function describeCall(tool: string, input: JsonObject): string {
  const texts = Object.values(input).filter((value) => typeof value === 'string');
  // An empty command gives the tool name, because slice then yields ''.
  if (typeof input['command'] === 'string') return input['command'].slice(0, TITLE_LENGTH) || tool;
  // Long or multi-line values are passed over, so a short path can follow a file's content.
  const subject = texts.find((text) => text.length <= 120 && !text.includes('\n'));
  return subject ? `${tool} ${subject}` : tool;
}

export function toolStep(name: string, input: JsonObject, tool?: ToolDefinition): ToolStep {
  const { extension, tool: shortName } = splitToolName(name);
  return {
    name,
    extension,
    title: describeCall(shortName, input),
    kind: kinds[name] ?? (tool?.readOnly ? 'read' : 'other'),
  };
}
