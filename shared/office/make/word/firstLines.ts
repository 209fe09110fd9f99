/** Where Chinese paragraphs begin: two characters further in, as in every notice and report. */

const INTRODUCTION = /[如以]下.*：$/;
/** The last two words of a letter stand below each other: 此致 敬礼, 顺颂 商祺. */
const SET_PHRASE = /^(?:特此|此致|.?[祝颂](?:\n|$))/;
/** A comma alone also stands in headings, names and addresses. */
const SENTENCE = /[。；！？]|……|，(?:.*：)?$/;

const atEdge = [
  // 尊敬的李老师： 各位同事， 王经理，
  /^(?:(?:尊敬|亲爱|各|全体).{0,25}|.{1,4})[，：]$/,
  /^(?:敬礼|.[祺安绥])[！。]?$/,
];

export function beginsFurtherIn(text: string): boolean {
  if (SET_PHRASE.test(text)) return true;
  // Verses and addresses have several lines, and some writers type the blanks themselves. Japanese
  // has rules of its own.
  if (/^\s|\n|[ぁ-ん]{2}/.test(text)) return false;
  if (INTRODUCTION.test(text)) return true;
  return SENTENCE.test(text) && !atEdge.some((pattern) => pattern.test(text));
}
