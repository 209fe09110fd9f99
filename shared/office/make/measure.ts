/** The reader's fonts are not known here, so widths are estimates on the generous side, in em. */

const WIDE = /[\u2010-\u{10FFFF}]/u;
/** A word, or one of the characters between which a line may always break. */
const UNBROKEN = /[\u2010-\u{10FFFF}]|[^\s\u2010-\u{10FFFF}]+|\s/gu;
/** 1,234.50, 1.234,50 and 1 234,50 are numbers, but dates and telephones are none. */
const NUMBER = String.raw`(?:\d[\d,]*(?:\.\d+)?|[1-9]\d{0,2}(?:[.\s]\d{3})+(?:,\d+)?)`;
const CURRENCY = '(?:[¥￥$€£]|EUR|USD|GBP|CHF|CNY|RMB)';
const FIGURE = new RegExp(
  String.raw`^[-+−±]?${CURRENCY}?\s?${NUMBER}\s?(?:%|${CURRENCY}|[万亿]?元?)$`,
);

function characterWidth(character: string): number {
  if (WIDE.test(character)) return 1;
  if (/[ .,:;'!|ijltfr()]/.test(character)) return 0.36;
  if (/[MWmw@%]/.test(character)) return 0.98;
  return /[A-Z]/.test(character) ? 0.74 : 0.62;
}

/** The width of a text is that of its longest line. */
export function textWidth(text: string): number {
  let [longest, width] = [0, 0];
  for (const character of text) {
    width = character === '\n' ? 0 : width + characterWidth(character);
    longest = Math.max(longest, width);
  }
  return longest;
}

export function countLines(text: string, lineWidth: number): number {
  let [lines, used] = [1, 0];
  for (const [piece] of text.matchAll(UNBROKEN)) {
    const width = textWidth(piece);
    if (piece === '\n' || (used > 0 && used + width > lineWidth && piece !== ' ')) {
      [lines, used] = [lines + 1, 0];
    }
    const overflow = Math.max(0, Math.ceil(width / lineWidth) - 1);
    lines += overflow;
    used += width - overflow * lineWidth;
  }
  return lines;
}

/** Not even a page has room for an address that is longer than this, in em. */
const LONGEST_WORD = 14;
const SHORT_TEXT = 4;
/** Headings and totals are bold, which makes all letters wider but the Chinese ones. */
const boldWidth = (text: string) => textWidth(text) * (WIDE.test(text) ? 1 : 1.1);

/** How narrow a column may get: words and figures stay whole, and no text stands taller than wide. */
function leastWidth(cells: readonly string[]): number {
  return cells.reduce((least, cell) => {
    const width = boldWidth(cell);
    if (FIGURE.test(cell.trim())) return Math.max(least, width);
    const words = cell.match(UNBROKEN) ?? [];
    const longest = words.reduce((most, word) => Math.max(most, boldWidth(word)), 0);
    const block = Math.max(Math.min(width, SHORT_TEXT), Math.sqrt(width));
    return Math.max(least, block, Math.min(longest, LONGEST_WORD));
  }, 0);
}

/** How much more of the width a longer text gets. With less, it gets high; with more, others wrap. */
const LEANING = 0.7;

/** Shares `total` among the columns. Where they are `cramped`, words and figures break. */
export function shareWidth(
  columns: readonly (readonly string[])[],
  total: number,
  padding: number,
): { widths: number[]; isCramped: boolean } {
  const needs = columns.map((cells) => ({
    least: padding + leastWidth(cells),
    // With this width every text stays on one line.
    most: padding + cells.reduce((most, cell) => Math.max(most, textWidth(cell)), 2),
  }));
  const widthsAt = (scale: number) =>
    needs.map(({ least, most }) => Math.max(least, Math.min(most, scale * most ** LEANING)));
  let [low, high] = [0, total];
  while (high - low > 0.01) {
    const middle = (low + high) / 2;
    if (sum(widthsAt(middle)) > total) high = middle;
    else low = middle;
  }
  const widths = widthsAt(low);
  const all = sum(widths);
  return { widths: widths.map((width) => (width * total) / all), isCramped: all > total };
}

export function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}

/** A column of figures stands flush right, so that its digits line up. */
export function holdsFigures(cells: readonly string[]): boolean {
  const filled = cells.filter((cell) => !/^[\s\-–—/]*$/.test(cell));
  return filled.length > 0 && filled.every((cell) => FIGURE.test(cell.trim()));
}

/** The largest size of the same shape within the room. */
export function fitInto(size: { width: number; height: number }, width: number, height: number) {
  const scale = Math.min(width / size.width, height / size.height);
  return { width: size.width * scale, height: size.height * scale };
}
