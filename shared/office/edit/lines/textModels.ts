/** Which text a new one looks like that has neither a heading's signs nor a number or bullet. */
import type { Element } from '@xmldom/xmldom';
import { xmlElements } from '../../xmlParts.ts';
import { isBold } from './copiedLooks.ts';
import type { Between } from './findSpot.ts';
import type { LineForm } from './lineForm.ts';
import { dropSetting, settingIn, spell, valueIn } from './settings.ts';
import type { ShownLine } from './shownLines.ts';

/** Further away nobody looks for a model of a text. */
const NEAREST_TEXTS = 60;

export interface Near {
  readonly line: ShownLine;
  /** In lines. */
  readonly distance: number;
}

const leadOf = ({ text }: LineForm) => /^(?:\*\*)?([^:：*]{1,12}[:：])/.exec(text)?.[1];
const isStrong = ({ text }: LineForm) => /^\*\*[^*]+\*\*$/.test(text);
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
export function findNext(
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

export function findText(near: readonly Near[], wanted: LineForm): ShownLine | undefined {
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
export function findGroup(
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
