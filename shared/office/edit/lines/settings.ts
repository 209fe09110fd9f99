/** Settings of paragraphs, texts and cells. Word refuses a document in which they change places. */
import { type Element, XMLSerializer } from '@xmldom/xmldom';
import { childElements, xmlAttributeByLocalName } from '../../xmlParts.ts';
import { createLike } from '../xmlWriting.ts';

/** ECMA-376 prescribes this order. For texts, only the first settings are needed here. */
const orders: Readonly<Record<string, readonly string[]>> = {
  pPr: (
    'pStyle keepNext keepLines pageBreakBefore framePr widowControl numPr suppressLineNumbers pBdr ' +
    'shd tabs suppressAutoHyphens kinsoku wordWrap overflowPunct topLinePunct autoSpaceDE ' +
    'autoSpaceDN bidi adjustRightInd snapToGrid spacing ind contextualSpacing mirrorIndents ' +
    'suppressOverlap jc textDirection textAlignment textboxTightWrap outlineLvl divId cnfStyle rPr ' +
    'sectPr pPrChange'
  ).split(' '),
  rPr: ['rStyle', 'rFonts', 'b', 'bCs'],
  tcPr: (
    'cnfStyle tcW gridSpan hMerge vMerge tcBorders shd noWrap tcMar textDirection tcFitText vAlign ' +
    'hideMark'
  ).split(' '),
};

export const isWord = (element: Element) => !!element.namespaceURI?.includes('wordprocessingml');

export const settingIn = (parent: Element | undefined, name: string): Element | undefined =>
  parent && childElements(parent, name)[0];

/** Settings that are spelt alike are the same. */
export const spell = (settings: Element | undefined): string =>
  settings ? new XMLSerializer().serializeToString(settings) : '';

export const valueIn = (parent: Element | undefined, name: string): string =>
  xmlAttributeByLocalName(settingIn(parent, name), 'val');

export function setAttribute(element: Element, name: string, value: string): void {
  const { namespaceURI, prefix } = element;
  element.setAttributeNS(namespaceURI, prefix ? `${prefix}:${name}` : name, value);
}

/** Answers the new element. */
export function addChild(parent: Element, name: string, model = parent): Element {
  const child = createLike(model, name);
  parent.appendChild(child);
  return child;
}

/** The settings of an element, which stand before its content. */
export function settingsOf(element: Element, name: string): Element {
  const own = settingIn(element, name);
  return own ?? (element.insertBefore(createLike(element, name), element.firstChild) as Element);
}

/** Puts a setting in the place that it must have; an earlier one of its name gives way. */
export function putSetting(settings: Element, setting: Element): void {
  for (const old of childElements(settings, setting.localName!)) settings.removeChild(old);
  const order = orders[settings.localName!]!;
  const place = order.indexOf(setting.localName!);
  const next = childElements(settings).find(({ localName }) => {
    const other = order.indexOf(localName!);
    return other < 0 || other > place;
  });
  settings.insertBefore(setting, next ?? null);
}

export function dropSetting(settings: Element | undefined, name: string): void {
  for (const old of settings ? childElements(settings, name) : []) settings!.removeChild(old);
}
