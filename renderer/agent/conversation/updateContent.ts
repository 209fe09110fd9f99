/*
 * Turns content blocks of the agent protocol into the parts that the app's messages hold. Chat
 * content takes one path and the result of a tool call another, which accepts more kinds of block
 * and falls back on the raw output or the title when no block is usable. Both leave out optional
 * fields that hold nothing, and both pass over kinds they do not know instead of throwing.
 */
import type { ContentBlock, ToolCallUpdate } from '@agentclientprotocol/sdk';
import type { ImagePart, TextPart, ToolResultContent } from '../message.ts';

/** Keeps the fields of a record that hold something. */
function present<T extends object>(fields: T): { [Key in keyof T]?: NonNullable<T[Key]> } {
  const result: { [Key in keyof T]?: NonNullable<T[Key]> } = {};
  for (const key in fields) {
    const value = fields[key];
    // Zero and false count as values: a `size` of 0 stays, while a `title` of '' is left out.
    if (value !== null && value !== undefined && value !== '') result[key] = value;
  }
  return result;
}

/** Chat messages hold texts and images; other items are passed over. */
export function toMessagePart(item: ContentBlock): TextPart | ImagePart | undefined {
  const { _meta, annotations } = item;
  const extra = _meta || annotations ? present({ _meta, annotations }) : undefined;
  if (item.type === 'text') return { type: 'text', text: item.text, ...extra };
  if (item.type !== 'image') return undefined;
  return { type: 'image', data: item.data, mimeType: item.mimeType, ...extra };
}

/** What a finished tool call returned. A failed one always says something. */
export function toToolResultContent(
  call: Pick<Partial<ToolCallUpdate>, 'content' | 'rawOutput' | 'status' | 'title'>,
): ToolResultContent[] {
  const { content, rawOutput, status, title } = call;
  // Entries of another type than `content` give `false` here and are dropped, as are blocks of an
  // unknown kind.
  const items = (content ?? []).flatMap((entry) => {
    const item = entry.type === 'content' && toResultItem(entry.content);
    return item ? [item] : [];
  });
  if (items.length > 0) return items;
  if (status === 'failed') {
    // With a raw output of two spaces and the title 'ls' the text is 'ls'; with neither it is the
    // fixed sentence.
    const reason = typeof rawOutput === 'string' && rawOutput.trim() ? rawOutput : title;
    return [{ type: 'text', text: reason || 'Tool call failed' }];
  }
  // An empty string still gives one text item, whereas an output that is not a string gives an
  // empty list.
  return typeof rawOutput === 'string' ? [{ type: 'text', text: rawOutput }] : [];
}

function toResultItem(item: ContentBlock): ToolResultContent | undefined {
  // The audience in the annotations tells which items people should not see.
  const { _meta, annotations } = item;
  const extra = present({ _meta, annotations });
  switch (item.type) {
    case 'text':
      return { type: 'text', text: item.text, ...extra };
    case 'image':
    case 'audio':
      return { type: item.type, data: item.data, mimeType: item.mimeType, ...extra };
    case 'resource_link': {
      const { uri, name, description, mimeType, title, size } = item;
      const details = present({ description, mimeType, title, size });
      return { type: 'resource_link', uri, name, ...details, ...extra };
    }
    case 'resource': {
      const { resource } = item;
      const details = present({ mimeType: resource.mimeType, _meta: resource._meta });
      const contents =
        'text' in resource
          ? { uri: resource.uri, text: resource.text, ...details }
          : { uri: resource.uri, blob: resource.blob, ...details };
      return { type: 'resource', resource: contents, ...extra };
    }
    default:
      return undefined;
  }
}
