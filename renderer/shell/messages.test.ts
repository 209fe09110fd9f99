import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { type MessageFormatElement, parse, TYPE } from '@formatjs/icu-messageformat-parser';
import { expect, test } from 'vitest';
import type { MessageCatalog, MessageDescriptor } from './i18n.ts';

const folder = join(import.meta.dirname, '..');

/** The object literals handed to `defineMessages` in a source text. */
function findTables(source: string): string[] {
  return [...source.matchAll(/\bdefineMessages(?:<[^(]*>)?\(\s*(?=\{)/g)].map((call) => {
    const start = call.index + call[0].length;
    const end = source.indexOf('\n})', start);
    const closing = source.indexOf('})', start);
    const isOneLine = !source.slice(start, closing).includes('\n');
    return source.slice(start, (isOneLine ? closing : end) + (isOneLine ? 1 : 2));
  });
}

function readDeclaredMessages(): { file: string; message: MessageDescriptor }[] {
  return globSync('**/*.{ts,tsx}', { cwd: folder })
    .filter((file) => !file.includes('.test.'))
    .flatMap((file) =>
      findTables(readFileSync(join(folder, file), 'utf8')).flatMap((table) => {
        const messages: Record<string, MessageDescriptor> = runInNewContext(`(${table})`);
        return Object.values(messages).map((message) => ({ file, message }));
      }),
    );
}

/** The names of a text's arguments and tags, wherever they stand in it. */
function namesIn(elements: readonly MessageFormatElement[]): string[] {
  return elements.flatMap((element) => {
    switch (element.type) {
      case TYPE.literal:
      case TYPE.pound:
        return [];
      case TYPE.plural:
      case TYPE.select:
        return [
          element.value,
          ...Object.values(element.options).flatMap((option) => namesIn(option.value)),
        ];
      case TYPE.tag:
        return [`<${element.value}>`, ...namesIn(element.children)];
      default:
        return [element.value];
    }
  });
}

const shapeOf = (text: string) => [...new Set(namesIn(parse(text)))].sort().join(' ');

function readCatalogue(locale: string): MessageCatalog {
  return JSON.parse(readFileSync(join(import.meta.dirname, `compiled/${locale}.json`), 'utf8'));
}

const declared = readDeclaredMessages();

test.each(['zh-CN', 'zh-TW'])('every text of the screens is there in %s', (locale) => {
  const catalogue = readCatalogue(locale);
  const faults = declared.flatMap(({ file, message: { id, defaultMessage } }) => {
    const text = catalogue[id];
    if (!text) return [`${id} (${file}) has no translation`];
    const same = shapeOf(text) === shapeOf(defaultMessage);
    return same ? [] : [`${id} (${file}) has other arguments or tags: ${text}`];
  });
  expect(faults).toEqual([]);
});

test('an id means one text', () => {
  const texts = new Map<string, string>();
  const faults = declared.flatMap(({ file, message: { id, defaultMessage } }) => {
    const known = texts.get(id) ?? defaultMessage;
    texts.set(id, known);
    return known === defaultMessage ? [] : [`${id} (${file})`];
  });
  expect(faults).toEqual([]);
  expect(texts.size).toBeGreaterThan(40);
});
