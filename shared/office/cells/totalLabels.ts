/** What stands at the beginning of a row of totals. */
export const TOTAL = /^(?:[合总小共]\s*计|(?:grand |sub)?total)\s*[:：]?$/i;

const summaries = [
  String.raw`.*(?:[合总小共累]\s*计|汇总)(?:[数额]|金额|人民币)?`,
  '.*总(?:[额数量和价分]|金额|数量)',
  '.*(?:平均(?:[值数分价]|单价)?|均[值价]|最[高低大小][值分价])',
  String.raw`(?:(?:grand|net|overall|\w+ly) )?(?:sub-?)?(?:totals?|sum|average|avg\.?|maximum|minimum)`,
  '(?:total|average) (?:amount|cost|due|hours|price|quantity|revenue|sales)',
];
/**
 * What stands at the beginning of any row that sums up those above it: 本月合计（元）, 平均分. The whole
 * text counts, since 最高法院 and "Total Wine" are customers.
 */
export const SUMMARY = new RegExp(
  String.raw`^(?:${summaries.join('|')})\s*(?:[(（][^()（）]*[)）]\s*)?(?:[:：].*)?$`,
  'i',
);
