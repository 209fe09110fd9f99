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
import { decodeEntities, known, LINE_BREAK } from './markdownTokens.ts';

const TWIPS_PER_PIXEL = 15;
/** Screenshots and diagrams need more room than photos. */
const TALLEST_PICTURE_PIXELS = { png: 560, jpeg: 320 };
/** A click on any other kind of address could start a program. */
const WEB_ADDRESS = /^(?:https?|mailto):/i;

const looks = { strong: { bold: true }, em: { italics: true }, del: { strike: true } };

/** What the content of a paragraph needs to know of the place where it stands. */
export interface Room {
  readonly pictures: Pictures;
  readonly width: number;
  readonly footnotes: Footnotes;
}

/** `placed` are those that the text has named so far, each by its number. */
export interface Footnotes {
  readonly texts: ReadonlyMap<string, readonly Token[]>;
  readonly placed: Record<number, { children: Paragraph[] }>;
}

const FOOTNOTE_MARK = /\[\^([^\]\s]+)\]/;

/** Every second piece of the text is the name of a footnote. */
function notedRuns(text: string, room: Room, look: IRunOptions): ParagraphChild[] {
  return text.split(FOOTNOTE_MARK).flatMap((piece, index): ParagraphChild[] => {
    if (index % 2 === 0) return textRuns(piece, look);
    const note = room.footnotes.texts.get(piece);
    if (!note) return textRuns(`[^${piece}]`, look);
    const { placed } = room.footnotes;
    const number = Object.keys(placed).length + 1;
    placed[number] = { children: [] };
    placed[number].children.push(new Paragraph({ children: wordRuns(note, room) }));
    return [new FootnoteReferenceRun(number)];
  });
}

function pictureRun({ href, text }: Tokens.Image, room: Room): ImageRun {
  const picture = pictureAt(room.pictures, href);
  const widest = Math.min(picture.width, room.width / TWIPS_PER_PIXEL);
  return new ImageRun({
    type: picture.format === 'png' ? 'png' : 'jpg',
    data: picture.bytes,
    transformation: fitInto(picture, widest, TALLEST_PICTURE_PIXELS[picture.format]),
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
        return [new ExternalHyperlink({ link, children })];
      }
      case 'image':
        return [pictureRun(token, room)];
      case 'checkbox':
        return [];
      case 'text':
        if (token.tokens) return wordRuns(token.tokens, room, look);
        return notedRuns(decodeEntities(token.text), room, look);
      case 'escape':
        return textRuns(token.text, look);
      default:
        return textRuns(token.type === 'br' || LINE_BREAK.test(token.raw) ? '\n' : token.raw, look);
    }
  });
}
