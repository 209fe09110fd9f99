/** Whose look a new line takes. */
import type { Element } from '@xmldom/xmldom';
import { xmlElements } from '../../xmlParts.ts';
import { BOLD } from './boldText.ts';
import { isBold } from './copiedLooks.ts';
import type { Between } from './findSpot.ts';
import { BULLET, isTick, type LineForm, wayOf } from './lineForm.ts';
import { dropSetting, settingIn, spell, valueIn } from './settings.ts';
import type { ShownLine } from './shownLines.ts';

/** Further away nobody looks for a model of a text. */
const NEAREST_TEXTS = 60;

interface Near {
  readonly line: ShownLine;
  /** In lines. */
  readonly distance: number;
}

const LEAD = new RegExp(`^${BOLD}?([^:：${BOLD}]{1,12}[:：])`);
const leadOf = ({ text }: LineForm) => LEAD.exec(text)?.[1];
const STRONG = new RegExp(`^${BOLD}[^${BOLD}]+${BOLD}$`);
const isStrong = ({ text }: LineForm) => STRONG.test(text);
/** Neither a title nor a line of an address. */
export const isSentence = ({ text }: LineForm) => text.length > 30 || /[.。!！?？]$/.test(text);

const ASIDE = /quote|caption/i;

/** The first text under a table has a space of its own, and is a text like others. */
function spellClose(settings: Element | undefined): string {
  const own = settings?.cloneNode(true) as Element | undefined;
  dropSetting(own, 'spacing');
  return own?.firstChild ? spell(own) : '';
}

/** Most text nearby is set like this, and notes are not. */
function findUsual(texts: readonly Near[]): ShownLine | undefined {
  const looks = Map.groupBy(texts, ({ line }) => spellClose(settingIn(line.element, 'pPr')));
  const weights = Array.from(looks.values(), (some) => {
    const weight = some.reduce(
      (sum, { line, distance }) => sum + line.text.length / (distance + 10),
      0,
    );
    return { line: some[0]!.line, weight };
  });
  return weights.sort((one, other) => other.weight - one.weight)[0]?.line;
}

const tabsOf = ({ text }: LineForm) => text.split('\t').length;
const isText = ({ form }: ShownLine) => form.heading === 0 && !form.kind && !form.cells;
const lookOf = ({ element }: ShownLine) =>
  spell(settingIn(element, 'pPr')) + spell(settingIn(xmlElements(element, 'r')[0], 'rPr'));

/** What follows its model too, as the description of a dish follows its name and price. */
function findNext(
  lines: readonly ShownLine[],
  above: ShownLine | undefined,
  wanted: LineForm,
): ShownLine | undefined {
  const old = lines.filter((line) => !line.model);
  const at = above?.model ? old.indexOf(above.model) : -1;
  const next = at < 0 ? undefined : old[at + 1];
  if (!next || !isText(next) || tabsOf(next.form) !== tabsOf(wanted)) return undefined;
  const [first, second] = [lookOf(old[at]!), lookOf(next)];
  const looks = old.slice(Math.max(0, at - NEAREST_TEXTS), at + NEAREST_TEXTS).map(lookOf);
  const times = looks.filter((look, index) => look === first && looks[index + 1] === second);
  return times.length > 1 ? next : undefined;
}

function findText(near: readonly Near[], wanted: LineForm): ShownLine | undefined {
  const all = near.filter(({ line }) => isText(line)).slice(0, NEAREST_TEXTS);
  const [lead, tabs] = [leadOf(wanted), tabsOf(wanted)];
  const alike =
    all.find(({ line }) => lead && leadOf(line.form) === lead) ??
    all.find(({ line }) => tabs > 1 && tabsOf(line.form) === tabs) ??
    all.find(({ line, distance }) => lead && distance < 2 && leadOf(line.form));
  if (alike) return alike.line;
  const texts = all.filter(
    ({ line: { element, form } }) =>
      form.depth === wanted.depth && !ASIDE.test(valueIn(settingIn(element, 'pPr'), 'pStyle')),
  );
  const fitting = texts.filter(({ line }) => isBold(line.element) === isStrong(wanted));
  const [nearest] = fitting;
  if (nearest && ![wanted, nearest.line.form].some(isSentence)) return nearest.line;
  const sentences = (nearest ? fitting : texts).filter(({ line }) => isSentence(line.form));
  return findUsual(sentences) ?? (nearest ?? all[0])?.line;
}

/** A short line above others may be a heading without a style, which looks like the others. */
function findGroup(
  { above, below, next }: Between,
  wanted: LineForm,
  near: readonly Near[],
): ShownLine | undefined {
  if (!next || next.heading > 0 || wanted.kind || isSentence(wanted)) return undefined;
  if (!above && below && isText(below) && !isSentence(below.form)) return below;
  if (!wanted.isApart || /\p{P}$/u.test(wanted.text)) return undefined;
  const [first, ...others] = near
    .slice(0, NEAREST_TEXTS)
    .map(({ line }) => line)
    .filter((line) => isText(line) && !isSentence(line.form) && isBold(line.element));
  return others.some((line) => lookOf(line) === lookOf(first!)) ? first : undefined;
}

function findHeading(near: readonly Near[], wanted: LineForm): ShownLine | undefined {
  const level = near
    .map(({ line }) => line)
    // The title of the document is written like a chapter, but is no model for one.
    .filter((line) => line.form.heading === wanted.heading && !line.isTitle);
  return level.find((line) => line.form.kind === wanted.kind) ?? level[0];
}

function findItem(near: readonly Near[], wanted: LineForm): ShownLine | undefined {
  const { kind, depth, label } = wanted;
  const alike = near.filter(
    ({ line: { form }, distance }) =>
      form.heading === 0 &&
      form.kind === kind &&
      // Beside a box to tick "-" means one, too.
      (distance === 0 || isTick(label) || !isTick(form.label)),
  );
  const found = alike.find(({ line }) => line.form.depth === depth) ?? alike[0];
  if (found) return found.line;
  // "3、" goes on with "2." where the document counts.
  const [above] = near.filter(({ distance }) => distance === 0);
  const goesOn = above?.line.counted && kind !== BULLET && wayOf(above.line.form) === wayOf(wanted);
  return goesOn ? above.line : undefined;
}

/** The nearest line that begins alike. */
export function findModel(
  lines: readonly ShownLine[],
  between: Between,
  wanted: LineForm,
  holder: ShownLine['holder'],
): ShownLine | undefined {
  const { above, below } = between;
  const at = lines.indexOf((above ?? below)!);
  const near = lines
    .map((line, index) => ({ line, distance: Math.abs(index - at) }))
    // The text of a page looks like none in its tables and boxes.
    .filter(
      ({ line }) => !line.form.cells && (line.holder === holder || holder.localName !== 'body'),
    )
    .sort(
      (one, other) =>
        Number(other.line.holder === holder) - Number(one.line.holder === holder) ||
        one.distance - other.distance,
    );
  if (wanted.heading > 0) return findHeading(near, wanted);
  // A text stays like those of its box, where the others have other places and sizes.
  const own = near.filter(({ line }) => holder.localName !== 'body' && line.holder === holder);
  const texts = own.length > 0 ? own : near;
  if (wanted.kind) return findItem(near, wanted) ?? own[0]?.line ?? findText(near, wanted);
  return (
    findNext(lines, above, wanted) ??
    findGroup(between, wanted, texts) ??
    findText(texts, wanted) ??
    own[0]?.line
  );
}
