/** Totals name periods such as 本月, 全年 and 2026年第四季度. */
const PERIOD = '[本当全上下半第\\d一二三四五六七八九十]*[日周月季年期][度份]?';
const totals = [
  String.raw`(?:${PERIOD})*[合总小共]\s*计`,
  '(?:grand |sub)?totals?',
  'gesamt|(?:gesamt|zwischen|end)?summe|(?:gesamt|rechnungs|end)betrag',
];
export const TOTAL = new RegExp(String.raw`^(?:${totals.join('|')})\s*[:：]?$`, 'i');

/** What is summed up, as in 合计金额, 总人数 or 平均工时. */
const AMOUNT =
  '(?:[额数量和值价分]|金额|单价|数量|人数|件数|天数|工时|时长|成绩|年龄|费用|收入|支出|成本|人民币)';
const summaries = [
  String.raw`.*(?:[合总小共累]\s*计|汇总|平均)${AMOUNT}?`,
  `.*总${AMOUNT}`,
  '.*(?:均[值价]|最[高低大小][值分价])',
  String.raw`(?:(?:grand|net|overall|\w+ly) )?(?:sub[- ]?)?(?:totals?|sum|average|avg\.?|maximum|minimum)`,
  '(?:total|average) (?:amount|cost|due|hours|price|qty|quantity|revenue|sales)',
];
/**
 * What stands at the beginning of any row that sums up those above it: 本月合计（元）, 平均分. The whole
 * text counts, since 最高法院 and "Total Wine" are customers.
 */
export const SUMMARY = new RegExp(
  String.raw`^(?:${summaries.join('|')})\s*(?:[(（][^()（）]*[)）]\s*)?(?:[:：].*)?$`,
  'i',
);
