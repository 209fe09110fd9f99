import { type Message, type MessagePart, textOf } from '../sessions/messages.ts';
import { readChoices, withShortFiles } from '../sessions/visibleText.ts';
import { cutMiddle, IMAGE_TOKENS } from './modelMessages.ts';
import { quote } from './summaryMark.ts';
import { fitTexts } from './transcript.ts';

/** The part of the room for a conversation that the user's words may take, and as much their choices. */
const KEPT_SHARE = 0.1;
const MOST_TOKENS = 16_000;
/** Less of a message says nothing any more. */
const FEWEST_TOKENS = 50;
const ATTACHMENT_TOKENS = 500;

const REQUESTS =
  'What the user wrote up to here, word for word, the oldest first. The summary says what came of it.';
const CHOICES = 'The user chose these instructions for the work up to here, and they still hold:';

const shorten = (text: string) => cutMiddle(text, ATTACHMENT_TOKENS);

/** The first request and the latest; in a small window not all of many. */
function writeRequests(texts: readonly string[], tokens: number): string {
  const last = texts.at(-1) ?? '';
  // What the chat adds to a message is about that message alone.
  const { context } = readChoices(last);
  const written = texts.map((text) => withShortFiles(text, shorten));
  const most = Math.ceil(tokens / FEWEST_TOKENS);
  const kept =
    written.length > most ? [...written.slice(0, 1), ...written.slice(1 - most)] : written;
  const quoted = fitTexts(kept, tokens, kept.length - 1).map(quote);
  return [REQUESTS, ...quoted, shorten(context)].filter(Boolean).join('\n\n');
}

/** The latest expert and all skills. */
function writeChoices(texts: readonly string[], tokens: number): string {
  const all = [...new Set(texts.map((text) => readChoices(text).choices).filter(Boolean))];
  const isExpert = (choice: string) => choice.startsWith('<');
  const expert = all.findLast(isExpert);
  const choices = all.filter((choice) => !isExpert(choice) || choice === expert);
  if (choices.length === 0) return '';
  return [CHOICES, ...fitTexts(choices, tokens, choices.length - 1)].join('\n\n');
}

/**
 * A summary together with what it may not change: the user's own words, the pictures of the latest request, and the
 * expert and the skills that were chosen. Of attached texts the start and the end are there.
 */
export function withRequests(
  summary: string,
  messages: readonly Message[],
  room: number,
): MessagePart[] {
  const tokens = Math.min(MOST_TOKENS, room * KEPT_SHARE);
  const requests = messages.filter(
    ({ role, parts, metadata }) =>
      role === 'user' &&
      metadata.agentVisible &&
      !metadata.summaryUpTo &&
      parts.some(({ type }) => type === 'text'),
  );
  const texts = requests.map(textOf);
  const pictures = requests.at(-1)?.parts.filter(({ type }) => type === 'image') ?? [];
  // The quoted words stand last: their marks keep them apart from what the user says next.
  const written = [summary, writeChoices(texts, tokens), writeRequests(texts, tokens)];
  return [
    { type: 'text', text: written.filter(Boolean).join('\n\n').toWellFormed() },
    ...pictures.slice(0, Math.floor(tokens / IMAGE_TOKENS)),
  ];
}
