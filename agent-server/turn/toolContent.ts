import { isObject } from '../../shared/jsonObject.ts';
import type { JsonObject, ModelPart } from '../contracts.ts';
import { encodedPictureType } from '../pictures/pictureType.ts';

/** Providers refuse a request with any other picture in it, and so every later one too. */
const PICTURE_TYPES = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);
/** A text of this length without a blank or a mark is encoded bytes. */
const ENCODED_LENGTH = 2_000;

/** Providers refuse a text that was cut in the middle of a character. */
export const textPart = (text: string): ModelPart => ({ type: 'text', text: text.toWellFormed() });

/** Encoded bytes fill the context and tell a model nothing. */
function binaryNote(data: string, mimeType?: unknown, uri?: unknown): string {
  const facts = [uri, mimeType, `${Buffer.byteLength(data, 'base64')} bytes`];
  return `[Binary content, not shown: ${facts.filter((fact) => typeof fact === 'string').join(', ')}]`;
}

export function picturePart(data: string, named: string): ModelPart {
  // Names and servers are often wrong, and providers compare.
  const mimeType = encodedPictureType(data) ?? named;
  if (PICTURE_TYPES.has(mimeType)) return { type: 'image', data, mimeType };
  return textPart(binaryNote(data, mimeType));
}

/** What a model gets of one entry of a tool's result. */
export function contentPart(content: JsonObject): ModelPart | undefined {
  const { type, text, data, mimeType, uri, resource } = content;
  if (type === 'text' && typeof text === 'string') return textPart(text);
  if (typeof data === 'string') {
    if (type === 'image' && typeof mimeType === 'string') return picturePart(data, mimeType);
    return textPart(binaryNote(data, mimeType, uri));
  }
  if (type === 'resource_link') return textPart(String(uri));
  if (type !== 'resource' || !isObject(resource)) return undefined;
  const { blob } = resource;
  if (typeof blob !== 'string') return textPart(JSON.stringify(resource));
  return textPart(binaryNote(blob, resource['mimeType'], resource['uri']));
}

export function structuredPart(structured: JsonObject): ModelPart {
  const withoutBytes = (_key: string, value: unknown) =>
    typeof value === 'string' && value.length >= ENCODED_LENGTH && !/[^A-Za-z\d+/=]/.test(value)
      ? binaryNote(value)
      : value;
  return textPart(JSON.stringify(structured, withoutBytes));
}
