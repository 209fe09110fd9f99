import { isObject } from '../../../shared/jsonObject.ts';
import type { JsonObject } from '../../agent/message.ts';

const PREVIEW_LIMIT = 180;
const PREVIEW_HEAD = 96;
const PREVIEW_TAIL = 56;

/** Throws what `JSON.parse` throws. */
export function parseJsonPretty(text: string): { value: unknown; pretty: string } {
  const value: unknown = JSON.parse(text);
  return { value, pretty: JSON.stringify(value, null, 2) };
}

/** A text that is no JSON stays as it is. */
export function parseJsonLoose(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

export const isPlainObject = (value: unknown): value is JsonObject => isObject(value);

/** The way to a value from the root, as a program would write it. */
export function jsonChildPath(parent: string, key: string, isArrayIndex: boolean): string {
  if (isArrayIndex) return `${parent}[${key}]`;
  return /^[A-Za-z_$][\w$]*$/.test(key) ? `${parent}.${key}` : `${parent}[${JSON.stringify(key)}]`;
}

export const isLongJsonText = (text: string): boolean => text.length > PREVIEW_LIMIT;

export function jsonStringPreview(text: string): string {
  const shown = isLongJsonText(text)
    ? `${text.slice(0, PREVIEW_HEAD)} ... ${text.slice(-PREVIEW_TAIL)}`
    : text;
  return JSON.stringify(shown);
}
