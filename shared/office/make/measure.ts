/** The reader's fonts are not known here, so widths are estimates on the generous side, in em. */

const WIDE = /[\u2010-\u{10FFFF}]/u;
/** A word, or one of the characters between which a line may always break. */
const UNBROKEN = /[\u2010-\u{10FFFF}]|[^\s\u2010-\u{10FFFF}]+|\s/gu;
const FIGURE = /^[-+−±]?[¥￥$€£]?\d[\d,]*(?:\.\d+)?\s?(?:%|[万亿]?元?)$/;

function characterWidth(character: string): number {
  if (WIDE.test(character)) return 1;
  if (/[ .,:;'!|ijltfr()]/.test(character)) return 0.36;
  if (/[MWmw@%]/.test(character)) return 0.98;
  return /[A-Z]/.test(character) ? 0.74 : 0.62;
}

/** Of the longest line. */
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

/** Shares `total` among the columns: short texts keep their line, long ones wrap. */
export function shareWidth(
  columns: readonly (readonly string[])[],
  total: number,
  padding: number,
) {
  const wanted = columns.map(
    (cells) => padding + cells.reduce((most, cell) => Math.max(most, textWidth(cell)), 2),
  );
  const all = sum(wanted);
  if (all <= total) return wanted.map((width) => (width * total) / all);
  const even = total / wanted.length;
  const kept = wanted.map((width) => Math.min(width, even));
  const lacks = wanted.map((width) => Math.sqrt(Math.max(0, width - even)));
  const share = (total - sum(kept)) / sum(lacks);
  return kept.map((width, index) => width + share * lacks[index]!);
}

export function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}

/** Such a column stands flush right, so that its digits line up. */
export function holdsFigures(cells: readonly string[]): boolean {
  const filled = cells.filter((cell) => !/^[\s\-–—/]*$/.test(cell));
  return filled.length > 0 && filled.every((cell) => FIGURE.test(cell.trim()));
}

/** The largest size of the same shape within the room. */
export function fitInto(size: { width: number; height: number }, width: number, height: number) {
  const scale = Math.min(width / size.width, height / size.height);
  return { width: size.width * scale, height: size.height * scale };
}
