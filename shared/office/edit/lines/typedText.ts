/** How the text of a line is written beside others: the document may number it by itself. */
import { BULLET, FIRST_WIDE, foldWidth, isTick, type LineForm, TO_WIDE } from './lineForm.ts';
import type { ShownLine } from './shownLines.ts';

/** The label of a new line, written like another of its kind: "(3)" becomes "（3）" beside "（2）". */
function labelLike(label: string, model: string): string {
  // The "4" of "Article 4.", but all of "第四条".
  const number = /[\p{L}\p{N}.]*[\p{L}\p{N}](?=[^\p{L}\p{N}]*$)/u;
  const [own] = number.exec(foldWidth(label)) ?? [];
  const place = number.exec(foldWidth(model));
  if (!own || !place) return model;
  const [start, end] = [place.index, place.index + place[0].length];
  const isWide = model.charCodeAt(start) >= FIRST_WIDE;
  const written = isWide
    ? own.replace(/[!-~]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) + TO_WIDE))
    : own;
  return model.slice(0, start) + written + model.slice(end);
}

/** What is typed, without a number or a bullet that the document works out by itself. */
export function typedText(
  wanted: LineForm,
  model: ShownLine | undefined,
  isSlide: boolean,
): string {
  const { label, kind, text } = wanted;
  if (model?.counted && isTick(label) && label.trim() !== model.counted) return label + text;
  if (model?.counted) return label ? text : withoutNumber(text, model.form);
  if (!label || (isSlide && kind === BULLET && !model?.form.label)) return text;
  // Each box is ticked or not by itself.
  const isOwn = /^[☑☒]|^☐ *[☑☒]/.test(label + model?.form.label);
  if (kind === model?.form.kind && !isOwn) return labelLike(label, model.form.label) + text;
  return (kind === BULLET ? label.replace(/^[*-]/, BULLET) : label) + text;
}

/** Some labels are known as such only beside others of their list, as the "4" of "4 Budget" is. */
function withoutNumber(text: string, { label }: LineForm): string {
  const words = text.split(' ');
  const count = label.trim().split(' ').length;
  const alike = (one: string) => one.replace(/\d+|[IVX]+/g, '0');
  const isLabel = alike(words.slice(0, count).join(' ')) === alike(label.trim());
  return isLabel && /\d|[IVX]/.test(label) ? words.slice(count).join(' ') : text;
}
