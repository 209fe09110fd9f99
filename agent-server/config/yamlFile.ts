import { basename } from 'node:path';
import {
  type Document,
  type DocumentOptions,
  isMap,
  isScalar,
  parseDocument,
  type ParseOptions,
  visit,
  YAMLParseError,
} from 'yaml';
import type { JsonObject } from '../contracts.ts';
import { isObject } from '../../shared/jsonObject.ts';

/**
 * Reads what strangers may have written. The library compares each key with all before it, which
 * takes minutes for a file of many thousands.
 */
export function parseForeign(text: string, options: ParseOptions & DocumentOptions = {}): Document {
  const document = parseDocument(text, { ...options, uniqueKeys: false });
  visit(document, {
    Map(_at, { items }) {
      const keys = new Set<unknown>();
      for (const { key } of items) {
        if (!isScalar(key)) continue;
        const [start = 0, end = start] = key.range ?? [];
        if (keys.has(key.value)) {
          const error = new YAMLParseError(
            [start, end],
            'DUPLICATE_KEY',
            'Map keys must be unique',
          );
          document.errors.push(error);
        }
        keys.add(key.value);
      }
    },
  });
  return document;
}

export function parse(text: string, path: string): Document {
  // The parser's own messages quote the text, which may hold secrets.
  const document = parseDocument(text, { prettyErrors: false });
  const fault = document.errors[0];
  if (fault || (document.contents !== null && !isMap(document.contents))) {
    const line = text.slice(0, fault?.pos[0] ?? 0).split('\n').length;
    throw new Error(`配置文件 ${basename(path)} 第 ${line} 行有误，请修正后重试：${path}`);
  }
  return document;
}

/** The top entries that can be read alone; of several with one key, the last. */
export function soundEntries(...texts: string[]): string {
  const blocks = texts.flatMap((text) => text.split(/^(?=[\w"'])/m));
  const entries = blocks.flatMap((entry): [string, string][] => {
    const { contents, errors } = parseDocument(entry, { prettyErrors: false });
    const [pair, another] = isMap(contents) ? contents.items : [];
    return pair && !another && errors.length === 0 ? [[String(pair.key), entry]] : [];
  });
  return [...new Map(entries).values()].map((entry) => `${entry.trimEnd()}\n`).join('');
}

export function write(document: Document): string {
  return document.toString({ lineWidth: 0 });
}

export function entriesOf(document: Document): JsonObject {
  const value: unknown = document.toJS();
  return isObject(value) ? value : {};
}

/** Undefined removes a key. */
export function assign(document: Document, values: JsonObject): void {
  for (const [key, value] of Object.entries(values)) {
    if (value !== undefined) document.set(key, value);
    else if (document.has(key)) document.delete(key);
  }
}

/** Parsing takes far longer than reading, and a window that opens asks a dozen times. */
export function entriesReader(path: string): (text: string) => JsonObject {
  let parsed: { text: string; entries: JsonObject } | undefined;
  return (text) => {
    if (parsed?.text !== text) parsed = { text, entries: entriesOf(parse(text, path)) };
    return structuredClone(parsed.entries);
  };
}
