/** Bold text. Until it stands in its paragraph, what was typed has `BOLD` at both of its ends. */
import type { Element, Node } from '@xmldom/xmldom';
import { childElements, xmlElements } from '../../xmlParts.ts';
import { createLike } from '../xmlWriting.ts';
import { isWord, putSetting, settingIn, settingsOf, valueIn } from './settings.ts';

/** No document can hold this character, and nobody can type it. */
export const BOLD = '\u0001';

export const withoutBold = (text: string) => text.replaceAll(BOLD, '');

export const isBoldLook = (look: Element | undefined) =>
  look?.getAttribute('b') === '1' ||
  (!!settingIn(look, 'b') && !/^(?:0|false|off)$/.test(valueIn(look, 'b')));

function makeBold(run: Element): void {
  const look = settingsOf(run, 'rPr');
  if (isBoldLook(look)) return;
  if (isWord(run)) for (const name of ['b', 'bCs']) putSetting(look, createLike(run, name));
  else look.setAttribute('b', '1');
}

/** Gives what stands in a run from this place on a run of its own, and answers the text there. */
function cutRun(text: Element, at: number): Element {
  const run = text.parentNode as Element;
  const own = run.cloneNode(false) as Element;
  const look = settingIn(run, 'rPr');
  if (look) own.appendChild(look.cloneNode(true));
  const rest = own.appendChild(text.cloneNode(true)) as Element;
  rest.textContent = text.textContent!.slice(at);
  text.textContent = text.textContent!.slice(0, at);
  while (text.nextSibling) own.appendChild(text.nextSibling);
  run.parentNode!.insertBefore(own, run.nextSibling);
  return rest;
}

function finish(text: Element, isStrong: boolean): void {
  const run = text.parentNode as Element;
  if (text.textContent && isStrong) makeBold(run);
  if (text.textContent) return;
  run.removeChild(text);
  if (childElements(run).every(({ localName }) => localName === 'rPr'))
    run.parentNode!.removeChild(run);
}

/** Makes bold what stands between two `BOLD`. */
export function settleBold(node: Node): void {
  let isStrong = false;
  for (const text of xmlElements(node, 't')) {
    let rest = text;
    for (let at = rest.textContent!.indexOf(BOLD); at >= 0; at = rest.textContent!.indexOf(BOLD)) {
      const next = cutRun(rest, at);
      next.textContent = next.textContent!.slice(1);
      finish(rest, isStrong);
      isStrong = !isStrong;
      rest = next;
    }
    if (isStrong || rest !== text) finish(rest, isStrong);
  }
}
