import { isMap, parseDocument, stringify } from 'yaml';
import type { JsonObject } from '../contracts.ts';

const NAME_LENGTH = 100;
const DESCRIPTION_LENGTH = 1_024;

/** What a `SKILL.md` says. */
export interface SkillText {
  name: string;
  description: string;
  /** The instructions, in Markdown. */
  content: string;
  /** The other fields of its front matter. */
  properties: JsonObject;
}

const onOneLine = (value: unknown, length: number) =>
  typeof value === 'string'
    ? value.replace(/\s+/g, ' ').trim().slice(0, length).toWellFormed()
    : '';

/** The lines between two `---` at the start, and the rest. */
function splitFrontMatter(text: string): { fields: string; content: string } {
  const lines = text.trimStart().split('\n');
  const end = lines.findIndex((line, index) => index > 0 && line.trimEnd() === '---');
  if (lines[0]?.trimEnd() !== '---' || end < 0) return { fields: '', content: text.trim() };
  return {
    fields: lines.slice(1, end).join('\n'),
    content: lines
      .slice(end + 1)
      .join('\n')
      .trim(),
  };
}

/** Many authors leave a value with a colon or a quote in it bare, which is no YAML. */
function readBareFields(text: string): JsonObject {
  const fields = text.matchAll(/^([\w-]+):[ \t]*([^]*?)(?=\n[\w-]+:|(?![^]))/gm);
  return Object.fromEntries(
    [...fields].map(([, key = '', value = '']) => [
      key,
      value
        .replace(/^[>|][+-]?\n/, '')
        .trim()
        .replace(/^(["'])([^]*)\1$/, '$2'),
    ]),
  );
}

function readFields(text: string): JsonObject {
  // With this schema a version such as 1.10 stays the text that was written.
  const document = parseDocument(text, { schema: 'failsafe', logLevel: 'error' });
  if (document.errors.length > 0) return readBareFields(text);
  return isMap(document.contents) ? (document.toJS() as JsonObject) : {};
}

/** The first words of the instructions that are no heading. */
function firstWords(content: string): string {
  return content.split('\n').find((line) => /^\s*[^\s#`<|-]/.test(line)) ?? '';
}

/**
 * Reads a `SKILL.md` as people write it. Without a name it is called like its folder, without a
 * description its first words tell what it is for. Fails when it has nothing to say.
 */
export function readSkillText(text: string, folderName: string): SkillText {
  const { fields, content } = splitFrontMatter(text.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n'));
  const { name, description, ...properties } = readFields(fields);
  const summary =
    onOneLine(description, DESCRIPTION_LENGTH) ||
    onOneLine(firstWords(content), DESCRIPTION_LENGTH);
  if (!summary) throw new Error('没有说明，也没有内容。');
  return {
    name: onOneLine(name, NAME_LENGTH) || folderName,
    description: summary,
    content,
    properties,
  };
}

export function writeSkillText({ name, description, content, properties }: SkillText): string {
  const fields = stringify({ name, description, ...properties }, { lineWidth: 0 });
  return `---\n${fields}---\n\n${content.trim()}\n`;
}
