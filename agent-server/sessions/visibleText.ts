/** Windows put sections around what the user typed; titles, search and previews leave them out. */
import { splitSkills } from '../../shared/skillSections.ts';

export interface AttachedFile {
  name: string;
  text?: string;
  path?: string;
}

const CONTEXT_START = '<orvane-context-v1>\n';
const CONTEXT_END = '\n</orvane-context-v1>';
const EXPERT_START = '<orvane-expert-v1 ';
const EXPERT_END = '\n</orvane-expert-v1>';
const FILE_START = '<orvane-file-v1>\n';
const FILE_END = '</orvane-file-v1>';
const VIDEO =
  /^【视频附件：([^\n\r\u2028\u2029】]{1,200})】(?:\r\n|[\n\r\u2028\u2029])[^]*?(?:\r\n|[\n\r\u2028\u2029])【视频资料结束】/gm;

/** A section begins a paragraph: what it holds may have the same words elsewhere. */
function cutSection(text: string, start: string, end: string): string {
  if (!text.endsWith(end)) return text;
  const at = `\n\n${text}`.lastIndexOf(`\n\n${start}`);
  return at >= 0 ? text.slice(0, Math.max(0, at - 2)) : text;
}

function parseFile(paragraph: string): AttachedFile | undefined {
  if (!paragraph.startsWith(FILE_START) || !paragraph.endsWith(FILE_END)) return;
  const json = paragraph.slice(paragraph.lastIndexOf('\n') + 1, -FILE_END.length);
  try {
    const { name, text, path } = JSON.parse(json);
    if (typeof name !== 'string' || !name || /[\r\n]/.test(name)) return;
    const file = {
      name,
      ...(typeof text === 'string' && { text }),
      ...(typeof path === 'string' && { path }),
    };
    if ('text' in file || 'path' in file) return file;
  } catch {
    // Text that only looks like a section stays visible.
  }
}

/** A message without its context and without what was chosen to go along with it. */
export function withoutChoices(stored: string): string {
  const whole = cutSection(stored, CONTEXT_START, CONTEXT_END);
  const text = cutSection(whole, EXPERT_START, EXPERT_END);
  // The section of an expert holds the skills as well.
  return text === whole ? splitSkills(whole).body : text;
}

/** What the user typed, and the files that were attached to it. */
export function readUserText(stored: string): { typed: string; files: AttachedFile[] } {
  const body = withoutChoices(stored).replace(VIDEO, '🎬 $1');
  const files: AttachedFile[] = [];
  const typed = body.split('\n\n').filter((paragraph) => {
    const file = parseFile(paragraph);
    if (file) files.push(file);
    return !file;
  });
  return { typed: typed.join('\n\n').trim(), files };
}

/** Leaves out even the name of a video, which may be somebody else's. */
export const withoutVideos = (stored: string): string => stored.replace(VIDEO, '');

/** What the user typed, with the texts of its attachments as `shorten` gives them. */
export function withShortFiles(stored: string, shorten: (text: string) => string): string {
  const paragraphs = withoutChoices(stored).replace(VIDEO, shorten).split('\n\n');
  const written = paragraphs.map((paragraph) => {
    const file = parseFile(paragraph);
    if (!file) return paragraph;
    const label = `📎 ${file.path ?? file.name}`;
    return file.text === undefined ? label : `${label}\n${shorten(file.text)}`;
  });
  return written.join('\n\n').trim();
}

/** What was chosen to go along with a message, an expert or skills, and the context of its chat. */
export function readChoices(stored: string): { choices: string; context: string } {
  const whole = cutSection(stored, CONTEXT_START, CONTEXT_END);
  return {
    choices: whole.slice(withoutChoices(stored).length).trim(),
    context: stored.slice(whole.length).trim(),
  };
}

export function visibleText(stored: string): string {
  const { typed, files } = readUserText(stored);
  return [typed, ...files.map((file) => `📎 ${file.name}`)].filter(Boolean).join('\n\n');
}

const TITLE_LENGTH = 40;

/** A title made of the user's own words, 40 characters at most. */
export function titleFrom(stored: string): string {
  const { typed, files } = readUserText(stored);
  const line = (typed || (files[0]?.name ?? '')).replace(/\s+/g, ' ').trim();
  const characters = Array.from(line);
  if (characters.length <= TITLE_LENGTH) return line;
  return `${characters.slice(0, TITLE_LENGTH - 1).join('')}…`;
}
