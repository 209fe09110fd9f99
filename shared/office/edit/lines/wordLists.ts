/** Which list of a Word file a new item belongs to. */
import type { Document, Element } from '@xmldom/xmldom';
import type { OfficePackage } from '../../officePackage.ts';
import { childElements, xmlAttributeByLocalName, xmlElements } from '../../xmlParts.ts';
import { createLike, writeXmlPart } from '../xmlWriting.ts';
import type { Spot } from './findSpot.ts';
import { elementAfter, elementBefore } from './neighbours.ts';
import {
  addChild,
  dropSetting,
  putSetting,
  setAttribute,
  settingIn,
  settingsOf,
  valueIn,
} from './settings.ts';

interface ListPlace {
  readonly id: string;
  readonly depth: string;
}

/** What a list alone has: its name, its ties to styles. */
const OF_ONE_LIST = ['nsid', 'tmpl', 'name', 'styleLink', 'numStyleLink'];

/** How far an item lies behind the one above it, in twentieths of a point. */
const DEPTH = 360;

export class WordLists {
  readonly #file: OfficePackage;
  readonly #path: string;
  readonly #numbering: Document;
  readonly #styles: ReadonlyMap<string, Element>;

  /** `path` is where `numbering` stands in the file. */
  constructor(file: OfficePackage, path: string, numbering: Document, styles: Document | null) {
    this.#file = file;
    this.#path = path;
    this.#numbering = numbering;
    this.#styles = new Map(
      (styles ? xmlElements(styles, 'style') : []).map((style) => [
        xmlAttributeByLocalName(style, 'styleId'),
        style,
      ]),
    );
  }

  /** A paragraph is in a list by its own settings or by those of its style. */
  placeOf(paragraph: Element): ListPlace | undefined {
    const settings = settingIn(paragraph, 'pPr');
    const own = settingIn(settings, 'numPr');
    const [level, passed] = [valueIn(own, 'ilvl'), new Set<string>()];
    let id = valueIn(own, 'numId');
    for (let next = valueIn(settings, 'pStyle'); !id && next && !passed.has(next);) {
      passed.add(next);
      const style = this.#styles.get(next);
      id = valueIn(settingIn(settingIn(style, 'pPr'), 'numPr'), 'numId');
      next = valueIn(style, 'basedOn');
    }
    return id && id !== '0' ? { id, depth: level || '0' } : undefined;
  }

  #find(name: string, attribute: string, id: string): Element | undefined {
    const all = childElements(this.#numbering.documentElement!, name);
    return all.find((one) => xmlAttributeByLocalName(one, attribute) === id);
  }

  /** How a list counts. */
  #kindOf(id: string): Element | undefined {
    const kind = valueIn(this.#find('num', 'numId', id), 'abstractNumId');
    const found = this.#find('abstractNum', 'abstractNumId', kind);
    const link = valueIn(found, 'numStyleLink');
    const source = link && xmlElements(this.#numbering, 'abstractNum');
    return (source || []).find((one) => valueIn(one, 'styleLink') === link) ?? found;
  }

  #levelAt({ id, depth }: ListPlace): Element | undefined {
    const levels = xmlElements(this.#kindOf(id) ?? this.#numbering, 'lvl');
    return levels.find((one) => xmlAttributeByLocalName(one, 'ilvl') === depth);
  }

  #looksAt(place: ListPlace): string {
    const level = this.#levelAt(place);
    return ['numFmt', 'lvlText'].map((name) => valueIn(level, name)).join(' ');
  }

  moveTo(item: Element, depth: number): void {
    const place = this.placeOf(item);
    if (!place) return;
    const wanted = { ...place, depth: String(depth) };
    if (this.#levelAt(wanted)) {
      this.#place(item, wanted);
      dropSetting(settingIn(item, 'pPr'), 'ind');
      return;
    }
    // Lists of some programs have one depth only, and deeper items are moved in by hand.
    const usual = settingIn(settingIn(this.#levelAt(place), 'pPr'), 'ind');
    const moved = (usual?.cloneNode(true) ?? createLike(item, 'ind')) as Element;
    const left =
      Number(xmlAttributeByLocalName(moved, 'left')) + DEPTH * (depth - Number(place.depth));
    setAttribute(moved, 'left', String(left));
    putSetting(settingsOf(item, 'pPr'), moved);
  }

  /** The new item goes on with a list beside it, unless it is the first of one and below another. */
  join(item: Element, { place: at, isBehind }: Spot, isFirst: boolean): void {
    const own = this.placeOf(item);
    if (!own) return;
    const [near, far] = [at, (isBehind ? elementAfter : elementBefore)(at)].map((one) => {
      const place = one && this.placeOf(one);
      return place && this.#looksAt({ ...own, id: place.id }) === this.#looksAt(own)
        ? place
        : undefined;
    });
    const isOther = isFirst && isBehind && near?.depth === own.depth;
    const beside = isOther ? undefined : (near ?? far);
    const id = beside?.id ?? (isFirst ? this.#startLike(own) : own.id);
    if (id !== own.id) this.#place(item, { ...own, id });
  }

  #place(item: Element, { id, depth }: ListPlace): void {
    const list = createLike(item, 'numPr');
    setAttribute(addChild(list, 'ilvl'), 'val', depth);
    setAttribute(addChild(list, 'numId'), 'val', id);
    putSetting(settingsOf(item, 'pPr'), list);
  }

  /** Lists of one kind count on together, so the new one gets a kind of its own. */
  #startLike({ id, depth }: ListPlace): string {
    const [model, list] = [this.#kindOf(id), this.#find('num', 'numId', id)];
    if (!model || !list) return id;
    const kind = this.#addCopy(model, 'abstractNum', 'abstractNumId');
    for (const name of OF_ONE_LIST) dropSetting(kind.element, name);
    for (const level of childElements(kind.element, 'lvl')) {
      dropSetting(level, 'pStyle');
      const start = settingIn(level, 'start');
      if (start && xmlAttributeByLocalName(level, 'ilvl') === depth)
        setAttribute(start, 'val', '1');
    }
    const started = this.#addCopy(list, 'num', 'numId');
    for (const start of xmlElements(started.element, 'startOverride'))
      start.parentNode!.removeChild(start);
    setAttribute(settingIn(started.element, 'abstractNumId')!, 'val', kind.id);
    writeXmlPart(this.#file.zip, this.#path, this.#numbering);
    return started.id;
  }

  #addCopy(model: Element, name: string, attribute: string) {
    const all = childElements(this.#numbering.documentElement!, name);
    const numbers = all.map((one) => Number(xmlAttributeByLocalName(one, attribute)));
    const element = model.cloneNode(true) as Element;
    element.removeAttribute('w16cid:durableId');
    const id = String(Math.max(...numbers) + 1);
    setAttribute(element, attribute, id);
    all.at(-1)!.parentNode!.insertBefore(element, all.at(-1)!.nextSibling);
    return { element, id };
  }
}
