/** Text first gets smaller, as far as it can be read in a room; then it goes on to a further slide. */
import { countLines, shareWidth, sum } from '../measure.ts';
import { withoutMarks } from './slideContent.ts';
import { type Box, BULLET_INDENT_POINTS, LINE_SPACING, type TextBox } from './slideLayouts.ts';

export const POINTS_PER_INCH = 72;
const LINE_EM = 1.25;
const TABLE_SIZES = [18, 16, 14, 13, 12, 11, 10, 9];
/** Only a table with many columns gets smaller than this. */
const SMALL_TABLE_SIZE = 12;
/** A table that needs several slides anyway is not made smaller than this for it. */
const LONG_TABLE_SIZE = 14;
/** So many points or rows can be added to what has been spread over its slide. */
const SPARE_ITEMS = 2;
/** The rows of a short table get taller by this factor at most. */
const MOST_STRETCH = 1.4;
export const CELL_PADDING_EM = { x: 0.6, y: 0.35 };

export interface Bullet {
  readonly text: string;
  readonly isInner: boolean;
  /** Only points that are counted have a number. */
  readonly number?: number;
}

/** The gaps between points, in em. With the widest, a few of them spread over the slide. */
const GAPS = [2, 1.5, 1.1];
const LEAST_GAP = 0.7;

/** A number needs more room than a dot. */
export const indentOf = ({ number }: Bullet) => (number ? 1.8 : 1) * BULLET_INDENT_POINTS;

export const bulletLook = ({ isInner }: Bullet, size: number, gap = LEAST_GAP) => ({
  size: isInner ? size - 2 : size,
  spaceBefore: Math.round(size * (isInner ? 0.3 : gap)),
});

const withSpare = (height: number, count: number) => (height * (count + SPARE_ITEMS)) / count;

/** Some of the width is left over, since punctuation may not begin a line. */
function textHeight(text: string, size: number, widthPoints: number): number {
  return countLines(withoutMarks(text), Math.max(1, widthPoints / size - 0.3)) * size * LINE_EM;
}

export function fitText(text: string, { w, h, sizes }: TextBox, name: string): number {
  const size = sizes.find(
    (size) => textHeight(text, size, w * POINTS_PER_INCH) <= h * POINTS_PER_INCH,
  );
  if (!size) throw new Error(`The ${name} is too long; shorten it.`);
  return size;
}

/** As few pages as hold the items, about equally full. */
function paginate<T>(items: readonly T[], heightOf: (item: T) => number, room: number): T[][] {
  const fill = (limit: number) => {
    const pages: T[][] = [[]];
    let used = 0;
    for (const item of items) {
      if (used > 0 && used + heightOf(item) > limit) [pages[pages.length], used] = [[], 0];
      pages.at(-1)!.push(item);
      used += heightOf(item);
    }
    return pages;
  };
  const fullest = fill(room);
  for (let limit = sum(items.map(heightOf)) / fullest.length; limit < room; limit += 4) {
    const pages = fill(limit);
    if (pages.length === fullest.length) return pages;
  }
  return fullest;
}

export function fitBullets(bullets: readonly Bullet[], box: TextBox) {
  const room = box.h * POINTS_PER_INCH;
  const heightOf = (some: readonly Bullet[], outerSize: number, gap?: number) =>
    sum(
      some.map((bullet) => {
        const { size, spaceBefore } = bulletLook(bullet, outerSize, gap);
        const width = box.w * POINTS_PER_INCH - indentOf(bullet) * (bullet.isInner ? 2 : 1);
        return textHeight(bullet.text, size, width) * LINE_SPACING + spaceBefore;
      }),
    );
  const smallest = box.sizes.at(-1)!;
  const pageCount = (size: number) =>
    paginate(bullets, (bullet) => heightOf([bullet], size), room).length;
  const fitsAlone = (size: number) => bullets.every((bullet) => heightOf([bullet], size) <= room);
  const fewest = pageCount(smallest);
  const size = box.sizes.find((size) => fitsAlone(size) && pageCount(size) <= fewest) ?? smallest;
  const long = bullets.findIndex((bullet) => heightOf([bullet], size) > room);
  if (long >= 0)
    throw new Error(`Bullet ${long + 1} is longer than a slide; move detail to notes.`);

  const families: Bullet[][] = [];
  for (const bullet of bullets) {
    const last = families.at(-1);
    if (last && bullet.isInner && heightOf([...last, bullet], size) <= room) last.push(bullet);
    else families.push([bullet]);
  }
  const pages = paginate(families, (family) => heightOf(family, size), room).map((page) =>
    page.flat(),
  );
  const gap = GAPS.find((gap) =>
    pages.every((page) => withSpare(heightOf(page, size, gap), page.length) <= room),
  );
  return { size, gap, pages };
}

export interface TableRow {
  readonly cells: readonly string[];
  /** In points. */
  readonly height: number;
}

function measureTable(table: readonly (readonly string[])[], box: Box, size: number) {
  const columns = table[0]!.map((_, at) => table.map((row) => withoutMarks(row[at]!)));
  const padding = CELL_PADDING_EM.x * 2;
  const room = (box.w * POINTS_PER_INCH) / size;
  const { widths, isCramped } = shareWidth(columns, room, padding + 0.5);
  const rows = table.map((cells): TableRow => {
    const heights = cells.map((cell, at) => textHeight(cell, size, (widths[at]! - padding) * size));
    return { cells, height: Math.max(...heights) + (CELL_PADDING_EM.y * 2 + 0.25) * size };
  });
  const inches = widths.map((width) => (width * size) / POINTS_PER_INCH);
  return { size, rows, widths: inches, isCramped };
}

/** Every page begins with the row of headings. */
export function fitTable(table: readonly (readonly string[])[], box: Box) {
  const room = box.h * POINTS_PER_INCH;
  const all = TABLE_SIZES.map((size) => measureTable(table, box, size));
  const legible = all.filter(({ isCramped }) => !isCramped);
  const choices = legible.length > 0 ? legible : all.slice(-1);
  const fitsAlone = ({ rows, size }: (typeof all)[number]) =>
    size >= SMALL_TABLE_SIZE && sum(rows.map(({ height }) => height)) <= room;
  const { rows, size, widths } =
    choices.find(fitsAlone) ?? choices.find(({ size }) => size <= LONG_TABLE_SIZE)!;
  const [header, ...body] = rows as [TableRow, ...TableRow[]];
  const left = room - header.height;
  if (left < 0 || body.some(({ height }) => height > left)) {
    throw new Error('A row of the table is taller than a slide; shorten its cells.');
  }
  const pages = paginate(body, ({ height }) => height, left).map((page) => [header, ...page]);
  const fullest = Math.max(
    ...pages.map((page) => withSpare(sum(page.map(({ height }) => height)), page.length)),
  );
  const stretch = Math.max(1, Math.min(MOST_STRETCH, room / fullest));
  return { size, widths, pages, stretch };
}
