/** Finds what was changed in a text. Texts are lists of whole characters, so none is ever cut. */

/** The old characters from `start` up to `end` give way to `text`. */
export interface TextChange {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

interface OldText {
  readonly characters: readonly string[];
  /** For each character, the number of the run that holds it. */
  readonly runOf: readonly number[];
}

/** A stretch of the old text and the stretch of the new one that stands in its place. */
interface Stretch {
  readonly oldStart: number;
  readonly oldEnd: number;
  readonly newStart: number;
  readonly newEnd: number;
}

interface Match {
  readonly oldStart: number;
  readonly newStart: number;
  readonly length: number;
}

/** So many steps take under a second. What is not told apart by then counts as rewritten. */
const MOST_STEPS = 100_000_000;
/** Any two sentences share a few words; as many as this were left standing on purpose. */
const PHRASE_LETTERS = 15;
const WORD_LETTERS = 3;
const LETTERS_PER_IDEOGRAPH = 3;
const FIRST_IDEOGRAPH = '\u2E80';

function withoutCommonEnds(before: readonly string[], after: readonly string[]): Stretch {
  let start = 0;
  let oldEnd = before.length;
  let newEnd = after.length;
  while (start < oldEnd && start < newEnd && before[start] === after[start]) start += 1;
  while (start < oldEnd && start < newEnd && before[oldEnd - 1] === after[newEnd - 1]) {
    oldEnd -= 1;
    newEnd -= 1;
  }
  return { oldStart: start, oldEnd, newStart: start, newEnd };
}

/** The longest piece that both sides of the stretch hold; of several, the one that moved least. */
function findLongestMatch(
  before: readonly string[],
  after: readonly string[],
  { oldStart, oldEnd, newStart, newEnd }: Stretch,
  budget: { steps: number },
): Match | undefined {
  const places = Map.groupBy(
    Array.from({ length: newEnd - newStart }, (_, index) => newStart + index),
    (place) => after[place],
  );
  // For each distance between the two texts: where its newest match ends, and how long it is.
  const distances = oldEnd - oldStart + newEnd - newStart;
  const ends = new Int32Array(distances);
  const lengths = new Int32Array(distances);
  const unmoved = oldEnd - oldStart;
  budget.steps -= distances * 20;
  let best: Match | undefined;
  let bestMove = 0;
  for (let at = oldStart; at < oldEnd && budget.steps > 0; at += 1) {
    const equals = places.get(before[at]) ?? [];
    budget.steps -= equals.length;
    for (const place of equals) {
      const distance = place - newStart + oldEnd - at;
      const length = ends[distance] === at ? lengths[distance]! + 1 : 1;
      ends[distance] = at + 1;
      lengths[distance] = length;
      if (best && length < best.length) continue;
      const move = Math.abs(distance - unmoved);
      if (length === best?.length && move >= bestMove) continue;
      best = { oldStart: at + 1 - length, newStart: place + 1 - length, length };
      bestMove = move;
    }
  }
  return best;
}

/** Whether a match is no chance: long, a good part of the stretch, or a word with its own run. */
function isTelling({ characters, runOf }: OldText, match: Match, stretch: Stretch): boolean {
  const [start, end] = [match.oldStart, match.oldStart + match.length];
  const letters = characters
    .slice(start, end)
    .reduce((sum, character) => sum + (character < FIRST_IDEOGRAPH ? 1 : LETTERS_PER_IDEOGRAPH), 0);
  const shorter = Math.min(stretch.oldEnd - stretch.oldStart, stretch.newEnd - stretch.newStart);
  const holdsWholeRun = runOf
    .slice(start, end)
    .some((run) => run !== runOf[start - 1] && run !== runOf[end]);
  return letters >= (holdsWholeRun ? WORD_LETTERS : PHRASE_LETTERS) || match.length * 4 >= shorter;
}

/**
 * In the order of the text. It holds on to the longest unchanged piece and goes on at both its
 * sides; the shortest list of changes would rather pick single letters out of a new sentence.
 */
export function findTextChanges(old: OldText, after: readonly string[]): TextChange[] {
  const before = old.characters;
  const changes: TextChange[] = [];
  const budget = { steps: MOST_STEPS };
  const open = [withoutCommonEnds(before, after)];
  for (let stretch = open.pop(); stretch; stretch = open.pop()) {
    const { oldStart, oldEnd, newStart, newEnd } = stretch;
    const match = findLongestMatch(before, after, stretch, budget);
    if (match && isTelling(old, match, stretch)) {
      const { length } = match;
      open.push(
        { oldStart: match.oldStart + length, oldEnd, newStart: match.newStart + length, newEnd },
        { oldStart, oldEnd: match.oldStart, newStart, newEnd: match.newStart },
      );
    } else if (oldStart < oldEnd || newStart < newEnd) {
      changes.push({ start: oldStart, end: oldEnd, text: after.slice(newStart, newEnd).join('') });
    }
  }
  return changes;
}
