/** Which old line lives on in which new one. */
import { BULLET, type LineForm, wayOf } from './lineForm.ts';
import type { ShownLine } from './shownLines.ts';
import { groupStarts } from './tableCells.ts';
import { isWord } from './settings.ts';

/** A line that stays has both, one that goes only `old`, a new one only `wanted`. */
export interface Step {
  readonly old?: ShownLine;
  readonly wanted?: LineForm;
}

/**
 * However little two lines have in common, one that was written anew keeps its place and its look.
 * A pair of letters that both have by chance counts for less.
 */
const LEAST = 0.2;

const lettersOf = ({ text }: LineForm) =>
  Array.from({ length: Math.max(0, text.length - 1) }, (_, at) => text.slice(at, at + 2));

/** Answers 1 for two texts with the same pairs of letters, and 0 if they share none. */
function likeness(one: readonly string[], other: ReadonlySet<string>): number {
  const common = one.filter((pair) => other.has(pair)).length;
  return (2 * common) / Math.max(1, one.length + other.size);
}

/**
 * An item that changes its list or its depth is another one. A missing number or bullet is forgiven, and
 * a number can be typed into a text, unless the document counts such lines.
 */
function staysItem(old: ShownLine, { label, kind, depth }: LineForm, isCounted: boolean) {
  const { form, counted, element } = old;
  if (!isWord(element) && form.depth !== depth) return false;
  if (!label) return true;
  if (!form.label) return !isWord(element) || (kind !== BULLET && !isCounted);
  return form.depth === depth && (!counted || (form.kind === BULLET) === (kind === BULLET));
}

const isSameKind = (old: ShownLine, wanted: LineForm, isCounted: boolean) =>
  old.form.heading === wanted.heading &&
  !old.form.cells === !wanted.cells &&
  (wanted.heading > 0 || staysItem(old, wanted, isCounted));

/** The first row of a merged group stays the one with the name of the group. */
const keepsGroup = ({ element, form }: ShownLine, { cells }: LineForm) =>
  !!cells && groupStarts(element).some((column) => cells[column] === form.cells?.[column]);

/** Pairs the lines that have most in common, in their order. `lines` are all that stand near. */
export function pairLines(
  old: readonly ShownLine[],
  wanted: readonly LineForm[],
  lines: readonly ShownLine[],
): Step[] {
  const [line, form] = [old[0], wanted[0]];
  // Where nothing else is new, the missing number or bullet is what was asked for.
  const isOnlyBare = old.length === 1 && wanted.length === 1 && !form!.label && line!.counted;
  if (isOnlyBare && isWord(line!.element) && form!.text === line!.form.text)
    return [{ old: line! }, { wanted: form! }];
  const ways = new Set(lines.filter((line) => line.counted).map((line) => wayOf(line.form)));
  const letters = wanted.map((form) => new Set(lettersOf(form)));
  const values = old.map((line) => {
    const own = lettersOf(line.form);
    return wanted.map((other, at) =>
      isSameKind(line, other, ways.has(wayOf(other)))
        ? LEAST +
          (line.form.kind === other.kind ? LEAST : 0) +
          likeness(own, letters[at]!) +
          Number(keepsGroup(line, other))
        : -1,
    );
  });
  // Each place holds what the best pairs from these two lines on are worth.
  const best = Array.from({ length: old.length + 1 }, () => wanted.map(() => 0).concat(0));
  for (let one = old.length - 1; one >= 0; one -= 1) {
    for (let other = wanted.length - 1; other >= 0; other -= 1) {
      const paired = values[one]![other]! + best[one + 1]![other + 1]!;
      best[one]![other] = Math.max(paired, best[one + 1]![other]!, best[one]![other + 1]!);
    }
  }
  const steps: Step[] = [];
  let [one, other] = [0, 0];
  while (one < old.length || other < wanted.length) {
    const value = best[one]![other]!;
    const isPair =
      one < old.length &&
      other < wanted.length &&
      values[one]![other]! > 0 &&
      value === values[one]![other]! + best[one + 1]![other + 1]!;
    if (isPair) steps.push({ old: old[one++]!, wanted: wanted[other++]! });
    else if (one < old.length && value === best[one + 1]![other]) steps.push({ old: old[one++]! });
    else steps.push({ wanted: wanted[other++]! });
  }
  return steps;
}
