import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isMissing, replaceFile } from '../config/changeFile.ts';
import { pictureFolder } from '../extensions/chatFolder.ts';
import { oncePerObject } from '../oncePerObject.ts';
import { encodedPictureType } from '../pictures/pictureType.ts';
import type { Message, MessagePart } from '../sessions/messages.ts';
import { fromSummaryOn } from './modelMessages.ts';

type Picture = Extract<MessagePart, { type: 'image' }>;

/** Only a summary stands for more pictures; one message of a window has fewer. */
const MOST_NAMED = 20;
/** A network drive that is out of reach may take half a minute to say so. */
const LOOK_LIMIT_MS = 1_000;

const isPicture = (part: MessagePart): part is Picture =>
  part.type === 'image' && encodedPictureType(part.data) !== undefined;

/** Made from the content: an edited message never gives the name to another picture. */
const nameOf = oncePerObject(
  ({ data }: Picture) =>
    `${hash('sha256', data).slice(0, 12)}.${encodedPictureType(data)?.replace('image/', '')}`,
);

/**
 * Answers nothing when the file is gone: mail programs and messengers soon remove what they hand
 * over. While a chat is worked on this stays as it was, also when the agent itself moves the file.
 */
const ownFileOf = oncePerObject(async ({ _meta }: Picture) => {
  if (!_meta) return undefined;
  const look = stat(_meta.path).then(() => false, isMissing);
  const isGone = await Promise.race([look, sleep(LOOK_LIMIT_MS, false, { ref: false })]);
  return isGone ? undefined : _meta.path;
});

/** The user's own file, or one in the chat's folder for a picture that has none. */
async function fileOf(picture: Picture, folder: string): Promise<string> {
  const own = await ownFileOf(picture);
  if (own !== undefined) return own;
  const file = join(folder, nameOf(picture));
  try {
    // A file that is there stays, whatever it holds by now: the agent may be working on it.
    if (!existsSync(file)) {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await replaceFile(file, 0o600, Buffer.from(picture.data, 'base64'));
    }
  } catch {
    // A full disk stops no message, and the text stays the same for the provider's memory.
  }
  return file;
}

const shownIn = ({ role, parts }: Message) => (role === 'user' ? parts.filter(isPicture) : []);

async function withFiles(message: Message, pictures: Picture[], folder: string): Promise<Message> {
  if (pictures.length === 0) return message;
  const files = await Promise.all(pictures.map((picture) => fileOf(picture, folder)));
  // No name of a file can pass for words in JSON.
  const line = `[The user's pictures as files, for tools: ${JSON.stringify([...new Set(files)])}]`;
  // A part of its own would pass for a message without an answer, or for the question itself.
  const question = message.parts.find((part) => part.type === 'text');
  const text = [question?.text, line].filter(Boolean).join('\n\n');
  const others = message.parts.filter((part) => part !== question);
  return { ...message, parts: [{ type: 'text', text }, ...others] };
}

/**
 * The conversation with the places of the pictures that the user has shown: tools take them only as
 * files. What is missing is written when a request names it, so copies and old chats have them too.
 */
export function withPictureFiles(
  sessionId: string,
  messages: readonly Message[],
): Promise<Message[]> {
  const folder = pictureFolder(sessionId);
  const named = fromSummaryOn(messages).map((message) => {
    const last = message.metadata.summaryUpTo;
    // A summary stands for messages whose pictures the model no longer sees.
    const meant = last
      ? messages.slice(0, messages.findIndex(({ id }) => id === last) + 1)
      : [message];
    return withFiles(message, meant.flatMap(shownIn).slice(-MOST_NAMED), folder);
  });
  return Promise.all(named);
}
