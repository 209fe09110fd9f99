/** Whose look a new line takes. */
import type { Between } from './findSpot.ts';
import { BULLET, isTick, type LineForm } from './lineForm.ts';
import type { ShownLine } from './shownLines.ts';
import { findGroup, findNext, findText, type Near } from './textModels.ts';

function findHeading(near: readonly Near[], wanted: LineForm): ShownLine {
  const level = near.filter(({ line }) => line.form.heading === wanted.heading);
  // The title of the document is written like a chapter, but is no model for one.
  const chapters = level.filter(({ line }) => !line.isTitle);
  const fitting = chapters.length > 0 ? chapters : level;
  const found = fitting.find(({ line }) => line.form.kind === wanted.kind) ?? fitting[0];
  if (found) return found.line;
  const marks = near.map(({ line }) => '#'.repeat(line.form.heading)).filter(Boolean);
  const known = [...new Set(marks)].sort().join(', ');
  throw new Error(
    `No heading here begins with ${'#'.repeat(wanted.heading)}; ` +
      (known ? `there are ${known}.` : 'write the line without it, or with ** round it.'),
  );
}

function findItem(near: readonly Near[], { kind, depth, label }: LineForm): ShownLine | undefined {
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
  const goesOn = above?.line.counted && above.line.form.kind !== BULLET && kind !== BULLET;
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
