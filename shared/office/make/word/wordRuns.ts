import {
  ExternalHyperlink,
  FootnoteReferenceRun,
  ImageRun,
  type IRunOptions,
  type ParagraphChild,
  Paragraph,
  Tab,
  TextRun,
} from 'docx';
import type { Token, Tokens } from 'marked';
import { pictureAt, type Pictures } from '../design.ts';
import { fitInto } from '../measure.ts';
import type { NoteMark, Notes } from './footnotes.ts';
import { decodeEntities, known, LINE_BREAK } from './markdownTokens.ts';

const TWIPS_PER_PIXEL = 15;
const TALLEST_PICTURE_PIXELS = 560;
/** A photo has no letters to be read, and leaves its page to the text. */
const TALLEST_PHOTO_PIXELS = 340;
/** A click on any other kind of address could start a program. */
const WEB_ADDRESS = /^(?:https?|mailto):/i;

const looks = { strong: { bold: true }, em: { italics: true }, del: { strike: true } };

/** What the content of a paragraph needs to know of the place where it stands. */
export interface Room {
  readonly pictures: Pictures;
  readonly width: number;
  readonly notes: Notes;
  /** The footnotes that the text has named so far. */
  readonly footnotes: Paragraph[];
}

/** A note that is named again stands below that page too. */
function noteRun({ name, raw }: NoteMark, room: Room, look: IRunOptions): ParagraphChild[] {
  const note = room.notes.get(name);
  if (!note) return textRuns(raw, look);
  // Notes have no notes of their own.
  const text = wordRuns(note.tokens, { ...room, notes: new Map() });
  const children = [new TextRun(' '), ...text];
  const number = room.footnotes.push(new Paragraph({ style: 'FootnoteText', children }));
  return [new FootnoteReferenceRun(number)];
}

function pictureRun({ href, text }: Tokens.Image, room: Room): ImageRun {
  const picture = pictureAt(room.pictures, href);
  const widest = Math.min(picture.width, room.width / TWIPS_PER_PIXEL);
  // A picture of a telephone's screen is taller than any photo.
  const isPhoto = picture.format === 'jpeg' && picture.height < 2 * picture.width;
  return new ImageRun({
    type: picture.format === 'png' ? 'png' : 'jpg',
    data: picture.bytes,
    transformation: fitInto(
      picture,
      widest,
      isPhoto ? TALLEST_PHOTO_PIXELS : TALLEST_PICTURE_PIXELS,
    ),
    altText: { name: text, description: text },
  });
}

/** Line ends and tabs are elements of their own in a document. */
export function textRuns(text: string, look: IRunOptions = {}): TextRun[] {
  return text
    .split(/([\n\t])/)
    .filter(Boolean)
    .map((piece) => {
      if (piece === '\t') return new TextRun({ ...look, children: [new Tab()] });
      return new TextRun({ ...look, ...(piece === '\n' ? { break: 1 } : { text: piece }) });
    });
}

export function wordRuns(
  tokens: readonly Token[],
  room: Room,
  look: IRunOptions = {},
): ParagraphChild[] {
  return known(tokens).flatMap((token): ParagraphChild[] => {
    switch (token.type) {
      case 'strong':
      case 'em':
      case 'del':
        return wordRuns(token.tokens, room, { ...look, ...looks[token.type] });
      case 'codespan':
        return textRuns(token.text, { ...look, style: 'InlineCode' });
      case 'link': {
        const link = token.autolink ? token.href : decodeEntities(token.href);
        if (!WEB_ADDRESS.test(link)) return wordRuns(token.tokens, room, look);
        const children = wordRuns(token.tokens, room, { ...look, style: 'Hyperlink' });
        return [new ExternalHyperlink({ link: link.replaceAll(' ', '%20'), children })];
      }
      case 'image':
        return [pictureRun(token, room)];
      case 'checkbox':
        return [];
      case 'text':
        if (token.tokens) return wordRuns(token.tokens, room, look);
        return textRuns(decodeEntities(token.text), look);
      case 'noteMark':
        return noteRun(token, room, look);
      case 'escape':
        return textRuns(token.text, look);
      default:
        return textRuns(token.type === 'br' || LINE_BREAK.test(token.raw) ? '\n' : token.raw, look);
    }
  });
}
