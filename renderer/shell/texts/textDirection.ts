const RIGHT_TO_LEFT =
  /[\u0590-\u05ff\u061b\u061c\u061f-\u064a\u066e-\u066f\u0671-\u06d3\u06e5-\u06e6\u06fa-\u06fc\u06ff-\u082f\u0840-\u085f\u0870-\u089f\u08a0-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/g;
const LEFT_TO_RIGHT =
  /[\u0900-\u0effA-Za-z\u00c0-\u024f\u0370-\u058f\u10a0-\u10ff\u1e00-\u1fff\u3040-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7af\uf900-\ufaff]/g;

export type TextDirection = 'ltr' | 'rtl';

const countOf = (text: string, letters: RegExp): number => text.match(letters)?.length ?? 0;

/** The direction most letters of a text ask for; none for a text without letters. */
export function detectTextDirection(text: string | undefined): TextDirection | undefined {
  if (!text) return undefined;
  // Most texts hold no such letter: then the first other letter decides, however long the text is.
  if (text.search(RIGHT_TO_LEFT) < 0) return text.search(LEFT_TO_RIGHT) < 0 ? undefined : 'ltr';
  return countOf(text, RIGHT_TO_LEFT) > countOf(text, LEFT_TO_RIGHT) ? 'rtl' : 'ltr';
}
