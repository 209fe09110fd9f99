/** Whose look a new line takes. */
import { xmlElements } from '../../xmlParts.ts';
import { BOLD } from './boldText.ts';
import { isBold } from './copiedLooks.ts';
import type { Between } from './findSpot.ts';
import { isTick, type LineForm, wayOf } from './lineForm.ts';
import { settingIn, spell } from './settings.ts';
import type { ShownLine } from './shownLines.ts';

/** Further away nobody looks for a model of a text. */
const NEAREST_TEXTS = 60;

interface Near {
  readonly line: ShownLine;
  readonly distance: number;
  readonly above: ShownLine | undefined;
  readonly below: ShownLine | undefined;
}

const endsLikeText = ({ text }: LineForm) => /[.。!！?？]$/.test(text);
/** Titles and lines of addresses are short and end without a full stop. */
export const isSentence = (form: LineForm) => form.text.length > 30 || endsLikeText(form);
/** "We need:" is no sentence, but stands in running text. */
const isRunning = (form: LineForm) => isSentence(form) || /[:：]$/.test(form.text);

const leadOf = ({ text }: LineForm) => /^[^:：]{1,12}[:：]/.exec(text)?.[0];
const tabsOf = ({ text }: LineForm) => text.split('\t').length;
const shapeOf = (form: LineForm | undefined) =>
  form && [form.heading, form.kind, !form.cells, tabsOf(form), isSentence(form)].join();
const lookOf = (line: ShownLine | undefined) =>
  line &&
  spell(settingIn(line.element, 'pPr')) +
    spell(settingIn(xmlElements(line.element, 'r')[0], 'rPr'));

/**
 * The text that is most like the new one. A short line is told by those round it: the name of a group
 * stands above its texts, the description of a dish below its price.
 */
function findText(
  near: readonly Near[],
  wanted: LineForm,
  above: ShownLine | undefined,
  next: LineForm | undefined,
): ShownLine | undefined {
  const texts = near
    .filter(({ line: { form } }) => form.heading === 0 && !form.kind && !form.cells)
    .slice(0, NEAREST_TEXTS);
  const looks = texts.map(({ line }) => lookOf(line));
  const lookAbove = lookOf(above);
  const isStrong = wanted.text.indexOf(BOLD, 1) === wanted.text.length - 1;
  // Alone below a sentence, a short line is text as well.
  const isAlone = !next && !!above && isRunning(above.form);
  const isShort = !wanted.kind && !isRunning(wanted) && !isAlone;
  const isAlike = ({ line }: Near) => !!leadOf(wanted) && leadOf(line.form) === leadOf(wanted);
  const isRepeated = texts.filter(isAlike).length > 1;
  const isText = (form: LineForm) => endsLikeText(form) && endsLikeText(wanted);
  const values = texts.map((near, at) => {
    const { line, distance, ...beside } = near;
    const signs: [weight: number, sign: boolean][] = [
      // The first line is mostly the title.
      [16, !!beside.above],
      [16, isShort && !!next && shapeOf(beside.below?.form) === shapeOf(next)],
      [8, isShort && lookOf(beside.above) === lookAbove],
      [8, isSentence(line.form) !== isShort],
      [8, tabsOf(line.form) === tabsOf(wanted)],
      [isStrong ? 16 : 4, isBold(line.element) === isStrong],
      [4, isShort && !leadOf(line.form) === !leadOf(wanted)],
      // "Q:" and "A:" take turns, each with a look of its own. "Phone:" far up in a letterhead is
      // alone, unlike "Note:" before a sentence.
      [16, isAlike(near) && (isRepeated || distance < 5 || isText(line.form))],
      // Most text is set like this, and notes are not.
      [2, !isShort && looks.indexOf(looks[at]!) !== looks.lastIndexOf(looks[at]!)],
    ];
    return signs.reduce((sum, [weight, sign]) => sum + (sign ? weight : 0), -distance / 1000);
  });
  const best = texts[values.indexOf(Math.max(...values))];
  // A bold title above a table or a list is no model for a text, but for the name of another list.
  const isName = isStrong || (isShort && !!next);
  const isTitle = best && !best.above && best.line !== above && isBold(best.line.element);
  return isTitle && !isName ? undefined : best?.line;
}

function findHeading(near: readonly Near[], wanted: LineForm): ShownLine | undefined {
  const level = near
    .map(({ line }) => line)
    // The title of the document is written like a chapter, but is no model for one.
    .filter((line) => line.form.heading === wanted.heading && !line.isTitle);
  return level.find((line) => line.form.kind === wanted.kind) ?? level[0];
}

function findItem(near: readonly Near[], wanted: LineForm): ShownLine | undefined {
  const alike = near.filter(
    ({ line: { form }, distance }) =>
      form.heading === 0 &&
      wayOf(form) === wayOf(wanted) &&
      // Beside a box to tick "-" means one, too.
      (distance === 0 || isTick(wanted.label) || !isTick(form.label)),
  );
  return (alike.find(({ line }) => line.form.depth === wanted.depth) ?? alike[0])?.line;
}

/** The nearest line that begins alike. */
export function findModel(
  lines: readonly ShownLine[],
  { above, below, next }: Between,
  wanted: LineForm,
  holder: ShownLine['holder'],
): ShownLine | undefined {
  const at = lines.indexOf((above ?? below)!);
  const near = lines
    .map((line, index) => ({
      line,
      distance: Math.abs(index - at),
      above: lines[index - 1],
      below: lines[index + 1],
    }))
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
  const item = wanted.kind ? (findItem(near, wanted) ?? own[0]?.line) : undefined;
  return (
    item ??
    findText(own.length > 0 ? own : near, wanted, above ?? lines[at - 1], next) ??
    own[0]?.line
  );
}
