/** On a slide the depth of a text and its bullet or number are settings of its own. */
import type { Element } from '@xmldom/xmldom';
import { childElements } from '../../xmlParts.ts';
import { createLike } from '../xmlWriting.ts';
import { BULLET, type LineForm } from './lineForm.ts';
import { settingsOf } from './settings.ts';
import type { ShownLine } from './shownLines.ts';

function setDepth(settings: Element, depth: number): void {
  const old = Number(settings.getAttribute('lvl'));
  if (old === depth) return;
  settings.setAttribute('lvl', String(depth));
  const margin = (Number(settings.getAttribute('marL')) / (old + 1)) * (depth + 1);
  if (margin) settings.setAttribute('marL', String(Math.round(margin)));
}

function setSign(settings: Element, isBullet: boolean): void {
  const sign = createLike(settings, isBullet ? 'buChar' : 'buAutoNum');
  if (isBullet) sign.setAttribute('char', BULLET);
  else sign.setAttribute('type', 'arabicPeriod');
  const others = childElements(settings);
  const old = others.find(({ localName }) => /^bu(?:None|AutoNum|Char|Blip)$/.test(localName!));
  const next = others.find(({ localName }) => /^(?:tabLst|defRPr|extLst)$/.test(localName!));
  if (old) settings.replaceChild(sign, old);
  else settings.insertBefore(sign, next ?? null);
}

export function placeOnSlide(
  paragraph: Element,
  { label, kind, depth }: LineForm,
  model: ShownLine | undefined,
): void {
  const settings = settingsOf(paragraph, 'pPr');
  setDepth(settings, depth);
  const isBullet = kind === BULLET;
  if (label && model?.counted && isBullet !== (model.form.kind === BULLET))
    setSign(settings, isBullet);
}
