import { Document, isMap, isScalar } from 'yaml';
import { withoutHiddenInText } from '../../shared/hiddenCharacters.ts';
import { parseForeign } from '../config/yamlFile.ts';
import type { JsonObject } from '../contracts.ts';

const NAME_LENGTH = 100;
const DESCRIPTION_LENGTH = 1_024;
const FIELDS_LIMIT_BYTES = 64 * 1024;
/** Hardly anybody needs more for a name, a long description and a few other fields. */
const USUAL_LENGTH = 1_500;

/** What a `SKILL.md` says. */
export interface SkillText {
  name: string;
  description: string;
  /** The instructions, in Markdown. */
  content: string;
  /** The other fields of its front matter. */
  properties: JsonObject;
}

/** Without `properties` the fields of the text that it replaces stay. */
export interface NewSkillText extends Omit<SkillText, 'properties'> {
  properties?: JsonObject | null | undefined;
}

function onOneLine(value: string, length: number): string {
  return value.replace(/\s+/g, ' ').trim().slice(0, length).toWellFormed();
}

/** The lines between two `---` at the start, and the rest. */
function splitFrontMatter(text: string): { fields: string; content: string } {
  const whole = text.replace(/\r\n?/g, '\n').trim();
  const [, fields, content = ''] =
    /^---[ \t]*\n((?:.*\n)*?)---[ \t]*(?:\n([^]*))?$/.exec(whole) ?? [];
  return fields === undefined
    ? { fields: '', content: whole }
    : { fields, content: content.trim() };
}

/** The top fields as plain texts, also where an author left a value bare that is no YAML. */
function readBareFields(text: string): Record<string, string> {
  const fields = text.matchAll(/^([\w-]+):[ \t]*([^]*?)(?=\n[\w-]+:|(?![^]))/gm);
  const values = [...fields].map(([, key = '', value = '']) => {
    const [, , quoted] = /^(["'])([^]*)\1$/.exec(value.trim()) ?? [];
    return [key, (quoted ?? value.replace(/^[>|][+-]?[ \t]*\n/, '')).replace(/\s+/g, ' ').trim()];
  });
  return Object.fromEntries(values);
}

/** A stranger's project may bring thousands of them, and every chat would wait until they are read. */
function assertShort(fields: string): string {
  if (Buffer.byteLength(fields) <= FIELDS_LIMIT_BYTES) return fields;
  throw new Error('SKILL.md 开头的字段超过 64 KB。');
}

function readFields(text: string): Document {
  assertShort(text);
  const document = parseForeign(text, { logLevel: 'error' });
  if (document.errors.length > 0) return new Document(readBareFields(text));
  return isMap(document.contents) ? document : new Document({});
}

/** Keeps a value as it was written: a name such as 1.10 is no number. */
function textAt(fields: Document, key: string): string {
  const node = fields.get(key, true);
  if (!isScalar(node)) return '';
  return typeof node.value === 'string' ? node.value : (node.source ?? '');
}

/** The first words of the instructions that are no heading. */
function firstWords(content: string): string {
  return content.split('\n').find((line) => /^\s*[^\s#`<|-]/.test(line)) ?? '';
}

/** How much of the long heads in a folder is still read as YAML. */
export interface HeadRoom {
  left: number;
}

function readHead(text: string, room: HeadRoom): Omit<SkillText, 'content'> {
  const isLong = text.length > USUAL_LENGTH;
  if (isLong) room.left -= text.length;
  if (isLong && room.left < 0) {
    // Name and description stand at the start. That only the user may begin it may stand anywhere.
    const start = assertShort(text).slice(0, 2 * USUAL_LENGTH);
    const [limit = ''] = /^disable-model-invocation:.*/m.exec(text) ?? [];
    const { name = '', description = '', ...properties } = readBareFields(`${start}\n${limit}`);
    return { name, description, properties };
  }
  const document = readFields(text);
  const { name: _name, description: _description, ...properties } = document.toJS() as JsonObject;
  const [name, description] = [textAt(document, 'name'), textAt(document, 'description')];
  return { name, description, properties };
}

/**
 * Reads a `SKILL.md` as people write it. Without a name it is called like its folder, without a
 * description its first words tell what it is for. Fails when it has nothing to say.
 */
export function readSkillText(
  text: string,
  folderName: string,
  room: HeadRoom = { left: Infinity },
): SkillText {
  const { fields, content } = splitFrontMatter(withoutHiddenInText(text));
  const head = readHead(fields, room);
  const description =
    onOneLine(head.description, DESCRIPTION_LENGTH) ||
    onOneLine(firstWords(content), DESCRIPTION_LENGTH);
  if (!description) throw new Error('没有说明，也没有内容。');
  const name = onOneLine(head.name, NAME_LENGTH) || folderName;
  return { name, description, content, properties: head.properties };
}

export function writeSkillText(
  { name, description, content, properties }: NewSkillText,
  before = '',
): string {
  const fields = properties ? new Document({}) : readFields(splitFrontMatter(before).fields);
  for (const [key, value] of Object.entries({ name, description, ...properties })) {
    if (textAt(fields, key) !== value) fields.set(key, value);
  }
  return `---\n${assertShort(fields.toString({ lineWidth: 0 }))}---\n\n${content.trim()}\n`;
}
