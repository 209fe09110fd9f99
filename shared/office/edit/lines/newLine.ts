/** Adds a line: a row or a paragraph, with the look of its neighbours. */
import type { Element } from '@xmldom/xmldom';
import { rowsOf } from '../../preview/blockReader.ts';
import { childElements, markedText } from '../../xmlParts.ts';
import { createLike } from '../xmlWriting.ts';
import { fillParagraph, paragraphLike } from './copiedLooks.ts';
import { findModel } from './findModel.ts';
import { type Between, findSpot, type Spot } from './findSpot.ts';
import { findApart, insertApart } from './gaps.ts';
import { passEndOn } from './groupEnd.ts';
import { BULLET, type LineForm } from './lineForm.ts';
import { insertBefore, insertBehind } from './neighbours.ts';
import { dropSetting, putSetting, setAttribute, settingIn, settingsOf } from './settings.ts';
import { holderOf, readLine, readRow, type ShownLine, type ShownPart } from './shownLines.ts';
import { tableOf } from './tableCells.ts';
import { makeRow } from './tableRows.ts';
import { placesOf, withoutCountedLabel } from './typedLines.ts';

/** What a change can see and use. */
export interface Room {
  readonly part: ShownPart;
  /** All lines near the change, in their order; a new one joins them. */
  readonly lines: ShownLine[];
  /** Numbers were typed as they stood before an earlier change, or not at all. */
  readonly isMoved: boolean;
}

function addRow(texts: readonly string[], { above, below }: Between, room: Room): ShownLine {
  const beside = above?.form.cells ? above : below;
  if (!beside?.form.cells) {
    throw new Error(
      'A new table cannot be made here. Add rows to a table that is there, or write them as a list.',
    );
  }
  const rows = rowsOf(tableOf(beside.element));
  const at = rows.indexOf(beside.element) + (beside === above ? 1 : 0);
  const row = makeRow(rows, at, texts, room.part);
  if (beside === above) insertBehind(beside.element, row);
  else insertBefore(beside.element, row);
  if (beside === above) passEndOn(beside.element, row);
  return readRow(room.part, row);
}

/** "2.1" is the first of its level, but no list begins with it. */
const isFirst = (label: string) =>
  placesOf(label).includes(1) && !/[\p{L}\p{N}][.-][\p{L}\p{N}]/u.test(label);

function joinList(
  item: Element,
  spot: Spot,
  { label, kind, depth }: LineForm,
  model: ShownLine | undefined,
  { part: { lists }, isMoved }: Room,
  above: ShownLine | undefined,
): void {
  // "2.1" says by itself how deep it is.
  const isOther = kind === BULLET || kind !== model?.form.kind;
  if (label && model?.counted && isOther && depth !== model.form.depth) lists?.moveTo(item, depth);
  // Markdown counts by itself, and lets people write "1." each time.
  const isRepeated = isMoved || (!!above?.model && above.form.label.trim() === label.trim());
  lists?.join(item, spot, isFirst(label) && !isRepeated);
}

/** On a slide the depth of a text and its bullet or number are settings of its own. */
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

function placeOnSlide(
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

/** How many lines stand above a new one. */
const placeIn = (lines: readonly ShownLine[], { above, below }: Between) =>
  above ? lines.indexOf(above) + 1 : lines.indexOf(below!);

/** Many people indent their paragraphs with blanks or a tab. A new one does as those beside it. */
function typedIndent(model: ShownLine | undefined, between: Between, { part, lines }: Room) {
  const indentOf = ({ element, form }: ShownLine) =>
    form.cells ? '' : /^[ \t\u3000]*/.exec(part.textOf(element))![0];
  const own = model ? indentOf(model) : '';
  const place = placeIn(lines, between);
  const beside = lines.slice(Math.max(0, place - 1), place + 1);
  return beside.some((line) => indentOf(line) === own) ? own : '';
}

function addParagraph(wanted: LineForm, between: Between, room: Room): ShownLine {
  const { part, lines } = room;
  const { above } = between;
  const spot = findSpot(wanted, between, part);
  const model = findModel(lines, between, wanted, holderOf(spot.place));
  // A new task is not done yet.
  const label = model?.form.label.replace(/[☑☒]/, '☐') ?? '';
  const open = model && { ...model, form: { ...model.form, label } };
  const text = typedIndent(model, between, room) + withoutCountedLabel(wanted, open, part.isSlide);
  if (part.isSlide && !markedText(spot.place).trim()) {
    fillParagraph(spot.place, text);
    return readLine(part, spot.place);
  }
  const paragraph = paragraphLike(model?.element ?? createLike(spot.place, 'p'), text);
  const headingStyle = model ? undefined : part.headingStyles?.get(wanted.heading);
  if (headingStyle) {
    const style = createLike(paragraph, 'pStyle');
    setAttribute(style, 'val', headingStyle);
    putSetting(settingsOf(paragraph, 'pPr'), style);
  }
  if (!wanted.heading) dropSetting(settingIn(paragraph, 'pPr'), 'pageBreakBefore');
  if (part.isSlide) placeOnSlide(paragraph, wanted, model);
  else if (!wanted.heading && !model?.form.heading)
    joinList(paragraph, spot, wanted, model, room, above);
  insertApart(paragraph, spot, findApart(lines, wanted, between, model));
  if (spot.isBehind) passEndOn(spot.place, paragraph, part.lists, above?.model?.element);
  const look = part.looks.get(model?.element as Element);
  part.looks.set(paragraph, {
    ...look,
    ...(wanted.heading && { heading: wanted.heading }),
    ...(wanted.label && { depth: wanted.depth }),
    ...(model?.counted && { label: wanted.label.trim() || model.counted }),
  });
  return { ...readLine(part, paragraph), model };
}

export function addLine(wanted: LineForm, between: Between, room: Room): ShownLine {
  if (room.part.isSlide && /^\[Slide \d+\]$/.test(wanted.text)) {
    throw new Error('A slide is added with copy_slide, one with each call.');
  }
  const { lines } = room;
  const line = wanted.cells
    ? addRow(wanted.cells, between, room)
    : addParagraph(wanted, between, room);
  lines.splice(placeIn(lines, between), 0, line);
  return line;
}
