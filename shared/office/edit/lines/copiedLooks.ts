/** New paragraphs that look like one that is there. Only the look is copied, never the content. */
import type { Element } from '@xmldom/xmldom';
import { childElements, isInSentence, xmlElements, xmlText } from '../../xmlParts.ts';
import { createLike, preserveSpace } from '../xmlWriting.ts';
import { isBoldLook, settleBold } from './boldText.ts';
import { addChild, isWord, settingIn, spell } from './settings.ts';

/** These settings belong to one place or one text, so a copy goes without them. */
const NOT_LOOK = new Set(
  (
    'sectPr pPrChange rPrChange tcPrChange trPrChange tblPrExChange ins del moveFrom moveTo cellIns ' +
    'cellDel cellMerge hlinkClick hlinkMouseOver highlight strike dstrike tblHeader extLst'
  ).split(' '),
);

export function copyLook(settings: Element): Element {
  const copy = settings.cloneNode(true) as Element;
  const clean = (node: Element) => {
    node.removeAttribute('err');
    if (node.getAttribute('strike') !== 'noStrike') node.removeAttribute('strike');
    for (const child of childElements(node)) {
      if (NOT_LOOK.has(child.localName!)) node.removeChild(child);
      else clean(child);
    }
  };
  clean(copy);
  return copy;
}

/** Neighbouring runs that look the same. */
interface Stretch {
  text: string;
  readonly look: Element | undefined;
}

/** Links, prompts of forms and paragraphs within look like nothing else, so they are left out. */
function ownRuns(node: Element): Element[] {
  return childElements(node).flatMap((child) => {
    if (child.localName === 'r') return child;
    const isOther =
      !isInSentence(child) ||
      /^(?:hyperlink|AlternateContent)$/.test(child.localName!) ||
      (child.localName === 'sdt' && xmlElements(child, 'showingPlcHdr').length > 0);
    return isOther ? [] : ownRuns(child);
  });
}

function readStretches(paragraph: Element): Stretch[] {
  const stretches: Stretch[] = [];
  for (const run of ownRuns(paragraph)) {
    const text = xmlText(run);
    if (!text) continue;
    const settings = settingIn(run, 'rPr');
    const look = settings && copyLook(settings);
    const last = stretches.at(-1);
    if (last && (!text.trim() || spell(last.look) === spell(look))) last.text += text;
    else stretches.push({ text, look });
  }
  return stretches;
}

/** In a paragraph without a text, what is typed looks like its end. */
function lookOfEnd(paragraph: Element): Element | undefined {
  const end = isWord(paragraph)
    ? settingIn(settingIn(paragraph, 'pPr'), 'rPr')
    : settingIn(paragraph, 'endParaRPr');
  if (!end) return undefined;
  const look = createLike(end, 'rPr');
  const copy = copyLook(end);
  for (const { name, value } of Array.from(copy.attributes)) look.setAttribute(name, value);
  for (const child of childElements(copy)) look.appendChild(child);
  return look;
}

/** At such a sign the look of a text changes, as in "**Date:** Monday". */
const SIGNS = '[:：\t\u3000,，、|–—-]';
const LONGEST_HEAD = 40;

const wordsOf = (text: string) => text.trim().split(' ').length;

/** "Safety." before a plain sentence has a look of its own, but two sentences share one. */
function measureShortLead(text: string, own: string): number {
  const [lead = ''] = /\. *$/.test(own) ? (/^.*?\. +/.exec(text) ?? []) : [];
  const isShort = own.length <= LONGEST_HEAD && wordsOf(lead) <= wordsOf(own) + 1;
  return isShort ? lead.length : 0;
}

/** How much of a text looks like the first of these stretches: up to the same sign. */
function measureHead(text: string, stretches: readonly Stretch[]): number {
  const [own = '', next] = stretches.map((one) => one.text);
  if (next === undefined) return 0;
  const [, inside] = new RegExp(`(${SIGNS}) *$`).exec(own) ?? [];
  const sign = inside ?? new RegExp(`^ *(${SIGNS})`).exec(next)?.[1];
  if (!sign || own.length > LONGEST_HEAD) return measureShortLead(text, own);
  const count = own.split(sign).length - (inside ? 1 : 0);
  const words = text.split(sign).slice(0, count).join(sign);
  if (words.length === text.length) return 0;
  const { length } = inside ? words + sign : words.trimEnd();
  // The blank behind it belongs to the one or the other.
  return own.endsWith(' ') ? length + text.slice(length).search(/[^ ]|$/) : length;
}

/** Where the first look of an old text ends, and where it would end in a new one. */
export function findLead(paragraph: Element, text: string): [number, number] | undefined {
  const stretches = readStretches(paragraph);
  const [own = ''] = stretches.map((one) => one.text);
  const length = xmlText(paragraph).startsWith(own) ? measureHead(text, stretches) : 0;
  return length > 0 ? [own.length, length] : undefined;
}

function cutText(text: string, stretches: readonly Stretch[]): Stretch[] {
  const length = measureHead(text, stretches);
  const [first, ...others] = stretches;
  if (length > 0) {
    const head = { text: text.slice(0, length), look: first!.look };
    return [head, ...cutText(text.slice(length), others)];
  }
  // The beginning "Date:" says nothing of a text without one.
  const bodies = stretches.filter((one) => !/[:：] *$/.test(one.text));
  const main = (bodies.length > 0 ? bodies : stretches).reduce<Stretch | undefined>(
    (best, one) => (best && best.text.length >= one.text.length ? best : one),
    undefined,
  );
  return text ? [{ text, look: main?.look }] : [];
}

/** A heading without a style is mostly a paragraph that is all bold. */
export function isBold(paragraph: Element): boolean {
  const stretches = readStretches(paragraph);
  return stretches.length > 0 && stretches.every(({ look }) => isBoldLook(look));
}

/** In Word a tab is an element of its own. */
function appendText(run: Element, text: string): void {
  const pieces = isWord(run) ? text.split(/(\t)/) : [text];
  for (const piece of pieces.filter(Boolean)) {
    const element = addChild(run, piece === '\t' ? 'tab' : 't');
    if (piece === '\t') continue;
    element.textContent = piece;
    if (isWord(run)) preserveSpace(element);
  }
}

/** Puts a text into a paragraph without one. */
export function fillParagraph(paragraph: Element, text: string, model = paragraph): void {
  const stretches = readStretches(model);
  const looks = stretches.length > 0 ? stretches : [{ text: '', look: lookOfEnd(model) }];
  const end = settingIn(paragraph, 'endParaRPr') ?? null;
  for (const { text: piece, look } of cutText(text, looks)) {
    const run = createLike(paragraph, 'r');
    if (look) run.appendChild(look.cloneNode(true));
    appendText(run, piece);
    paragraph.insertBefore(run, end);
  }
  settleBold(paragraph);
}

export function paragraphLike(model: Element, text: string): Element {
  const paragraph = createLike(model, 'p');
  for (const name of ['pPr', 'endParaRPr']) {
    const settings = settingIn(model, name);
    if (settings) paragraph.appendChild(copyLook(settings));
  }
  fillParagraph(paragraph, text, model);
  return paragraph;
}
