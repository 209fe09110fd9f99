import type { ParagraphLook } from '../../../shared/office/word/paragraphLooks.ts';

/** They go from the title of a document down to its smallest headings. */
const headingSizes = [
  'text-[22px] leading-8',
  'text-[18px] leading-7',
  'text-[16px] leading-[26px]',
  'text-[15px] leading-[26px]',
];

export function headingClass(level: number): string {
  return `font-semibold ${headingSizes[level] ?? 'text-base leading-[26px]'}`;
}

/** In pixels. A label has as much room as one more list around it takes. */
export const LIST_STEP = 20;

export function listIndent({ depth = 0, label, heading }: ParagraphLook): number {
  return heading === undefined ? (depth + (label ? 1 : 0)) * LIST_STEP : 0;
}
