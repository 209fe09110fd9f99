import { hash } from 'node:crypto';
import type { ModelMessage, ToolDefinition } from '../contracts.ts';

/** Every provider takes such a name for a tool; extensions may have any. */
const COMMON_NAME = /^[a-z][\w-]{2,62}$/i;

export function providerToolName(name: string): string {
  if (COMMON_NAME.test(name)) return name;
  const mark = hash('sha256', name, 'hex').slice(0, 8);
  const readable = name.replace(/[^\w-]+/g, '_').replace(/^[^a-z]+/i, '');
  return `${readable.slice(0, 50) || 'tool'}_${mark}`;
}

/** A tool that goes by another name still tells its own. */
export function providerTool(tool: ToolDefinition) {
  const name = providerToolName(tool.name);
  const description = name === tool.name ? tool.description : `${tool.name}: ${tool.description}`;
  return { name, description, parameters: toolParameters(tool) };
}

/** Nine letters or digits: all that some providers take, and none refuses it. */
export function providerCallId(id: string): string {
  const mark = hash('sha256', id, 'base64');
  return mark.replace(/[^a-z\d]/gi, '').slice(0, 9);
}

/** Finds the own name of a tool that a provider calls by another one. */
export function toolNameReader(tools: readonly ToolDefinition[]): (name: string) => string {
  const names = new Map(tools.map(({ name }) => [providerToolName(name), name]));
  return (name) => names.get(name) ?? name;
}

/** Some providers refuse a schema without properties, or one that names its dialect. */
export function toolParameters({ inputSchema }: ToolDefinition) {
  const { $schema: _dialect, ...schema } = inputSchema;
  return { type: 'object', properties: {}, ...schema };
}

const NAMED_LENGTH = 200;

/** Says of a result which call it belongs to, where a provider has no other way to tell. */
export function callNamer(messages: readonly ModelMessage[]): (callId: string) => string {
  const parts = messages.flatMap((message) => message.parts);
  const calls = new Map(
    parts.flatMap((part) => (part.type === 'tool_call' ? [[part.id, part]] : [])),
  );
  return (callId) => {
    const call = calls.get(callId);
    if (!call) return 'a tool';
    const input = JSON.stringify(call.input).slice(0, NAMED_LENGTH).toWellFormed();
    return `${call.name} ${input}`;
  };
}
