import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '../config/changeFile.ts';
import { pictureFolder } from '../extensions/chatFolder.ts';
import { oncePerObject } from '../oncePerObject.ts';
import { encodedPictureType } from '../pictures/pictureType.ts';
import type { Message, MessagePart } from '../sessions/messages.ts';
import { fromSummaryOn } from './modelMessages.ts';

type Picture = Extract<MessagePart, { type: 'image' }>;

const isPicture = (part: MessagePart): part is Picture =>
  part.type === 'image' && encodedPictureType(part.data) !== undefined;

/** By its content: the name never comes to mean another picture, also when a message is edited. */
const nameOf = oncePerObject(
  ({ data }: Picture) =>
    `${hash('sha256', data).slice(0, 8)}.${encodedPictureType(data)?.replace('image/', '')}`,
);

/** The user's own file, or one in the chat's folder for a picture that was pasted or came otherwise. */
async function fileOf(picture: Picture, folder: string): Promise<string> {
  if (picture._meta) return picture._meta.path;
  const file = join(folder, nameOf(picture));
  try {
    if (!existsSync(file)) {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await replaceFile(file, 0o600, Buffer.from(picture.data, 'base64'));
    }
  } catch {
    // A full disk stops no message, and the text stays the same for the provider's memory.
  }
  return file;
}

/**
 * The conversation with the places of the pictures that the user has shown: tools take them only as
 * files. What is missing is written when a request names it, so copies and old chats have them too.
 */
export function withPictureFiles(
  sessionId: string,
  messages: readonly Message[],
): Promise<Message[]> {
  const named = fromSummaryOn(messages).map(async (message) => {
    const pictures = message.parts.filter(isPicture);
    if (pictures.length === 0) return message;
    const folder = pictureFolder(sessionId);
    const files = await Promise.all(pictures.map((picture) => fileOf(picture, folder)));
    const line = `[Files of the pictures below, for tools, in their order: ${files.join(', ')}]`;
    // A part of its own would pass for a message without an answer, or for the question itself.
    const question = message.parts.find((part) => part.type === 'text');
    const text = [question?.text, line].filter(Boolean).join('\n\n');
    const others = message.parts.filter((part) => part !== question);
    return { ...message, parts: [{ type: 'text' as const, text }, ...others] };
  });
  return Promise.all(named);
}
