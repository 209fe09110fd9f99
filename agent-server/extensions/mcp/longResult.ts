import { randomUUID } from 'node:crypto';
import type { ToolOutcome } from '../../contracts.ts';
import type { LiveSession } from '../../sessions/liveSession.ts';
import { contentsOf, isMeantFor } from '../../sessions/messages.ts';
import { contentPart, structuredPart } from '../../turn/toolContent.ts';
import { OutputFile } from '../developer/outputFile.ts';

/** The agent may also read this much of a file at once. */
const LONGEST_RESULT = 60_000;
/** A longer result lies in a file, beside this much of it: each later request pays for it. */
const START_LENGTH = 12_000;
const END_LENGTH = 4_000;
/** Only with one of these can the model look into that file. */
const READERS = ['developer__read_file', 'developer__shell'];

/** What the model reads in the place of a result that would fill its context. */
export function shortenResult(
  { content, structured }: ToolOutcome,
  { id, extensions }: Pick<LiveSession, 'id' | 'extensions'>,
): string | undefined {
  const parts = contentsOf(content)
    .filter((entry) => isMeantFor('assistant', entry))
    .flatMap((entry) => contentPart(entry) ?? []);
  if (parts.length === 0 && structured) parts.push(structuredPart(structured));
  const text = parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
  if (text.length <= LONGEST_RESULT) return undefined;
  const canRead = READERS.some((name) => extensions.findTool(name));
  const file = canRead ? new OutputFile(id, randomUUID()) : undefined;
  file?.add(text, '');
  file?.close();
  const [start, end] = file?.path
    ? [START_LENGTH, END_LENGTH]
    : [LONGEST_RESULT - END_LENGTH, END_LENGTH];
  const leftOut = text.length - start - end;
  const place = file?.path ? `; the whole result is in ${file.path}` : '';
  return `${text.slice(0, start)}\n[… ${leftOut} characters left out${place} …]\n${text.slice(-end)}`;
}
