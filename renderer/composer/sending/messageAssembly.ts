import type { ComposerAccessPolicy } from '../../agent/decisions/accessMode.ts';
import type { MessageImage } from '../../agent/message.ts';
import { keepAsWords } from '../../../shared/skillSections.ts';
import { appendContextSection, buildFileSection } from '../../team/messageSections.ts';
import { registerVideoAttachment } from '../video/videoAttachments.ts';
import { composeWithSelections, type ComposerSelection } from './selections.ts';

/** A finished message on its way to the agent. */
export interface ComposerSubmission {
  readonly msg: string;
  readonly images: readonly MessageImage[];
  /** Somebody else may have written it, or a part of it. */
  readonly foreign?: true | undefined;
}

/**
 * Takes a message, or answers false and leaves it with the composer. Without a session it also
 * gets the access that the new one is to have.
 */
export type SubmitMessage = (
  submission: ComposerSubmission,
  policy?: ComposerAccessPolicy,
) => boolean;

export interface MessageAttachment {
  readonly name: string;
  /** Where the agent finds the file; empty for one without a place on this computer. */
  readonly path: string;
  readonly isImage: boolean;
  readonly isVideo?: boolean;
  readonly isLoading: boolean;
  readonly error?: string | undefined;
  /** Missing for an entry that could not even be made, or that a reload brought back. */
  readonly source?: File | undefined;
  /** An image, made small. */
  readonly dataUrl?: string | undefined;
  readonly documentText?: string | undefined;
}

export interface MessageParts {
  readonly draft: string;
  /** Somebody else may have written the draft, or a part of it. */
  readonly foreign?: true | undefined;
  readonly attachments: readonly MessageAttachment[];
  readonly selections: readonly ComposerSelection[];
  /** The maker's cloud answers this message. */
  readonly isCloud: boolean;
  /** The model, when it takes the attached videos as they are. */
  readonly videoModel?: string | undefined;
}

/** A message before its context is joined to it. */
export interface ComposedMessage {
  /** The draft and the attachments; empty when neither gives a text. */
  readonly body: string;
  /** The body with the instructions of what was chosen. */
  readonly content: string;
  readonly images: readonly MessageImage[];
  readonly foreign?: true | undefined;
}

const LONGEST_DOCUMENT_TEXT = 96_000;

const isReady = ({ error, isLoading }: MessageAttachment) => !error && !isLoading;

/** How much text the files bring that the agent cannot read by itself. */
const lengthWithoutPath = (attachments: readonly MessageAttachment[]) =>
  attachments.reduce(
    (sum, { path, documentText = '' }) => sum + (path ? 0 : documentText.length),
    0,
  );

/** What the message has no room for goes by its path alone. */
function fitTexts(attachments: readonly MessageAttachment[]): readonly MessageAttachment[] {
  let room = LONGEST_DOCUMENT_TEXT - lengthWithoutPath(attachments);
  return attachments.map((file) => {
    const { path, documentText } = file;
    if (!path || !documentText) return file;
    if (documentText.length > room) return { ...file, documentText: undefined };
    room -= documentText.length;
    return file;
  });
}

/** Why the attachments hold the message back; empty when nothing is wrong with them. */
export function attachmentProblem(attachments: readonly MessageAttachment[]): string {
  if (lengthWithoutPath(attachments) > LONGEST_DOCUMENT_TEXT) {
    return '附件正文合计超过 96,000 字符，请分批发送。';
  }
  return attachments.some(({ error }) => error) ? '有附件读取失败，请移除后重试。' : '';
}

export function areAttachmentsReady(attachments: readonly MessageAttachment[]): boolean {
  return !attachmentProblem(attachments) && attachments.every(({ isLoading }) => !isLoading);
}

export function hasContent(draft: string, attachments: readonly MessageAttachment[]): boolean {
  return /\S/.test(draft) || attachments.some(isReady);
}

function toImage({ isImage, dataUrl, path }: MessageAttachment): MessageImage[] {
  const match = isImage && /^data:([^;,]+);base64,/.exec(dataUrl ?? '');
  if (!match || !dataUrl) return [];
  const data = dataUrl.slice(match[0].length);
  // Tools work with the file itself: this picture was made small.
  return [{ data, mimeType: match[1] ?? '', ...(path && { _meta: { path } }) }];
}

function toSection(attachment: MessageAttachment, videoModel?: string): string {
  const { name, path, documentText, isVideo, source } = attachment;
  if (isVideo && source) return registerVideoAttachment(source, videoModel);
  const line = name.replaceAll(/[\r\n]/g, ' ');
  if (!documentText) return buildFileSection({ name: line, path });
  return buildFileSection({ name: line, text: documentText, ...(path && { path }) });
}

/** A video gets an id of its own with each message. */
export function composeMessage(parts: MessageParts): ComposedMessage {
  const ready = fitTexts(parts.attachments.filter(isReady));
  const sections = ready
    .filter(({ isImage }) => !isImage)
    .map((file) => toSection(file, parts.videoModel));
  const body = [keepAsWords(parts.draft.trim()), ...sections].filter(Boolean).join('\n\n');
  return {
    body,
    content: composeWithSelections(body, parts.selections, parts.isCloud),
    images: ready.flatMap(toImage),
    ...(parts.foreign && { foreign: parts.foreign }),
  };
}

/** `context` is for the agent alone; the conversation does not show it. */
export function toSubmission(
  { content, images, foreign }: Pick<ComposedMessage, 'content' | 'images' | 'foreign'>,
  context: string,
): ComposerSubmission {
  return { msg: appendContextSection(content, context), images, ...(foreign && { foreign }) };
}

/** What the list of earlier inputs keeps of a message; empty for one of images alone. */
export function historyEntry({ draft, attachments }: MessageParts): string {
  if (/\S/.test(draft)) return draft;
  return attachments
    .filter((file) => isReady(file) && !file.isImage)
    .map(({ name }) => name)
    .join(' ');
}
