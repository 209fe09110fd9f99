import type PptxGenJS from 'pptxgenjs';
import { languageOf } from '../design.ts';
import { type Bullet, bulletLook, indentOf } from './fitting.ts';
import { splitAtBold } from './slideContent.ts';
import { LINE_SPACING } from './slideLayouts.ts';

type Look = PptxGenJS.TextPropsOptions;

/** The runs of one paragraph; `paragraph` holds what belongs to it as a whole. */
export function paragraphRuns(
  text: string,
  look: Look,
  paragraph: Look = {},
): PptxGenJS.TextProps[] {
  const lang = languageOf(text);
  const runs = text.split(/\r?\n/).flatMap((line, lineIndex) =>
    splitAtBold(line)
      .map((piece, index) => ({
        text: piece,
        options: { ...look, lang, ...(index % 2 === 1 && { bold: true }) },
      }))
      .filter((run) => run.text !== '')
      .map((run, index) => ({
        ...run,
        options: { ...run.options, softBreakBefore: lineIndex > 0 && index === 0 },
      })),
  );
  return runs.map(({ text, options }, index) => ({
    text,
    options: { ...options, ...(index === 0 && paragraph), breakLine: index === runs.length - 1 },
  }));
}

const COUNT = /^(\d{1,2})[.)、．）](?:\s+|(?!\d|$))/;

/**
 * The slide counts on from the first number by itself, so each must follow the one before, or begin
 * anew behind another point: "3. Oktober" may be a date, and "3. 2. 1." counts down.
 */
function areCounted(numbers: readonly (number | undefined)[]): boolean {
  if (numbers.filter(Boolean).length === 1) return numbers.length === 1;
  let last = 0;
  return numbers.every((number, at) => {
    if (!number) return true;
    const isNext = at === 0 || number === last + 1 || (number === 1 && !numbers[at - 1]);
    last = number;
    return isNext;
  });
}

/** A mark that the writer put before a point would stand beside the slide's own. */
export function readBullets(lines: readonly string[]): Bullet[] {
  const bullets = lines
    .flatMap((line) => line.split(/\r?\n/))
    .filter((line) => line.trim() !== '')
    .map((line, index) => ({
      text: line.trim().replace(/^[-*•·]\s+/, ''),
      isInner: index > 0 && /^(?: {2}|[\t\u3000])/.test(line),
    }));
  const outer = bullets.filter(({ isInner }) => !isInner);
  const numberOf = ({ text }: Bullet) => Number(COUNT.exec(text)?.[1]);
  if (!areCounted(outer.map(numberOf))) return bullets;
  return bullets.map((bullet) => {
    const number = bullet.isInner ? 0 : numberOf(bullet);
    return number ? { ...bullet, number, text: bullet.text.replace(COUNT, '') } : bullet;
  });
}

export function bulletRuns(
  bullets: readonly Bullet[],
  outerSize: number,
  gap?: number,
): PptxGenJS.TextProps[] {
  // Points that are counted together all name their first number.
  let [numberStartAt, last] = [1, 0];
  return bullets.flatMap((bullet) => {
    if (bullet.number && bullet.number !== last + 1) numberStartAt = bullet.number;
    if (!bullet.isInner) last = bullet.number ?? NaN;
    const { size, spaceBefore } = bulletLook(bullet, outerSize, gap);
    const indent = indentOf(bullet);
    return paragraphRuns(
      bullet.text,
      { fontSize: size, color: 'tx1', align: 'left' },
      {
        bullet: bullet.number
          ? { indent, type: 'number', numberStartAt }
          : { indent, characterCode: bullet.isInner ? '2013' : '2022' },
        indentLevel: bullet.isInner ? 1 : 0,
        paraSpaceBefore: spaceBefore,
        lineSpacingMultiple: LINE_SPACING,
      },
    );
  });
}
