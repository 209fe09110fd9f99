/** The last item or row often has a space or line below it, which whoever is last takes over. */
import type { Element } from '@xmldom/xmldom';
import { elementAfter, elementBefore } from './neighbours.ts';
import { dropSetting, putSetting, settingIn, settingsOf } from './settings.ts';
import { columnCells } from './tableCells.ts';
import type { WordLists } from './wordLists.ts';

function copyEdge(from: Element | undefined, to: Element, holder: string, edge: string): void {
  const setting = settingIn(from && settingIn(from, holder), edge);
  if (setting) putSetting(settingsOf(to, holder), setting.cloneNode(true) as Element);
  else dropSetting(settingIn(to, holder), edge);
}

function copyEnd(from: Element, to: Element): void {
  if (from.localName === 'p') {
    copyEdge(from, to, 'pPr', 'spacing');
    return;
  }
  const cells = columnCells(from);
  for (const [column, cell] of columnCells(to))
    copyEdge(cells.get(column), cell, 'tcPr', 'tcBorders');
}

function isOneGroup(
  one: Element | undefined,
  other: Element | undefined,
  lists?: WordLists,
): boolean {
  if (one?.localName === 'tr') return other?.localName === 'tr';
  const list = one && lists?.placeOf(one)?.id;
  return !!list && !!other && lists?.placeOf(other)?.id === list;
}

/** The last but one looks like the others, unless it is the first, which may be a heading. */
function findUsual(
  last: Element,
  next: Element | undefined,
  lists?: WordLists,
): Element | undefined {
  const above = elementBefore(last);
  const isUsual =
    isOneGroup(last, above, lists) &&
    !isOneGroup(last, next, lists) &&
    (last.localName === 'p' || elementBefore(above!)?.localName === 'tr');
  return isUsual ? above : undefined;
}

/** `added` was placed behind `last`, which may itself be new and look like `model`. */
export function passEndOn(last: Element, added: Element, lists?: WordLists, model?: Element): void {
  const usual =
    isOneGroup(last, added, lists) &&
    (findUsual(last, elementAfter(added), lists) ??
      (model && findUsual(model, elementAfter(model), lists)));
  if (!usual) return;
  copyEnd(last, added);
  copyEnd(usual, last);
}

/** `last` is about to go. */
export function passEndBack(last: Element, lists?: WordLists): void {
  const usual = findUsual(last, elementAfter(last), lists);
  if (usual) copyEnd(last, usual);
}
