/** Bold text. In what was typed, `BOLD` stands at both of its ends. */
import type { Element } from '@xmldom/xmldom';
import { createLike } from '../xmlWriting.ts';
import { isWord, putSetting, settingIn, settingsOf, valueIn } from './settings.ts';

/** Unicode keeps it for a program's own use. */
export const BOLD = '\uFDD1';

/** Every other piece is bold. */
export const cutAtBold = (text: string) => text.split(BOLD);

export const isBoldLook = (look: Element | undefined) =>
  look?.getAttribute('b') === '1' ||
  (!!settingIn(look, 'b') && !/^(?:0|false|off)$/.test(valueIn(look, 'b')));

export function makeBold(run: Element): void {
  const look = settingsOf(run, 'rPr');
  if (isBoldLook(look)) return;
  if (isWord(run)) for (const name of ['b', 'bCs']) putSetting(look, createLike(run, name));
  else look.setAttribute('b', '1');
}

/** Gives what stands in a run from this place on a run of its own, and answers the text there. */
function cutRun(text: Element, at: number): Element {
  const run = text.parentNode as Element;
  const before = text.previousSibling;
  if (at === 0 && (!before || before.localName === 'rPr')) return text;
  const own = run.cloneNode(false) as Element;
  const look = settingIn(run, 'rPr');
  if (look) own.appendChild(look.cloneNode(true));
  const rest = text.cloneNode(false) as Element;
  rest.textContent = text.textContent!.slice(at);
  text.textContent = text.textContent!.slice(0, at);
  if (rest.textContent) own.appendChild(rest);
  while (text.nextSibling) own.appendChild(text.nextSibling);
  run.parentNode!.insertBefore(own, run.nextSibling);
  return rest;
}

export function makePartBold(text: Element, start: number, end: number): void {
  const length = text.textContent!.length;
  const part = cutRun(text, start);
  if (end < length || part.nextSibling) cutRun(part, end - start);
  makeBold(part.parentNode as Element);
}
