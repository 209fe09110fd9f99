/*
 * Reads WeChat's article statistics, either for a single date or for up to seven days counted back
 * from an end date. The longer reading makes one request a day, newest first, and stops at the
 * first failure while keeping the days it already has. Its result names the days checked and where
 * to continue, so that an unread day is not mistaken for a day without sends. `articleLists.ts`
 * uses it as well when the list of published articles is empty.
 */
import {
  FIRST_STATISTICS_DATE,
  yesterdayInShanghai,
} from '../../../../shared/publishingChannels.ts';
import { isObject, type JsonObject } from '../../../../shared/jsonObject.ts';
import { errorMessage } from '../../../lib/errorTexts.ts';
import { checkStatisticsDate } from '../weChatTexts.ts';
import type { PublishingCall, WeChatAccount } from './publishingOperations.ts';

const DAY_MS = 86_400_000;

/**
 * The flag is understood both as a boolean and as text; anything else counts as not delayed.
 */
const isDelayed = ({ is_delay: delay }: JsonObject) => delay === true || delay === 'true';

/**
 * A bare date is parsed as UTC and `toISOString` writes UTC, so the computer's time zone cannot
 * shift the day. One day before the first of a month gives the last of the month before.
 */
const daysBefore = (date: string, days: number) =>
  new Date(Date.parse(date) - days * DAY_MS).toISOString().slice(0, 10);

/**
 * Begin and end are the same date, so the answer covers exactly one day. `noList` is the caller's
 * message for an answer without a list.
 */
async function readDay(account: WeChatAccount, date: string, noList: string) {
  const payload = { begin_date: date, end_date: date };
  const answer = await account.call('datacube/getarticletotaldetail', payload);
  const { list } = answer;
  if (!Array.isArray(list)) throw new Error(noList);
  return { list: list as unknown[], delayed: isDelayed(answer) };
}

export async function readMetrics({ data, openAccount }: PublishingCall): Promise<unknown> {
  const date = checkStatisticsDate(data['date']);
  return readDay(await openAccount(), date, '微信没有返回有效的文章数据。');
}

/**
 * The id and the address are each accepted under two names, the first one winning.
 */
function readRecord(date: string, row: JsonObject) {
  const { title, msgid, msg_id, url, article_url } = row;
  return { date, title, msgid: msgid ?? msg_id, url: url ?? article_url };
}

/** What was sent to followers on each of the `days` up to `end`, the newest first. */
export async function readMassSendStatistics(
  account: WeChatAccount,
  end: string,
  days: unknown,
  assertActive: () => void,
) {
  // Text such as "7" is refused too, because `Number.isInteger` does not convert.
  if (!Number.isInteger(days) || Number(days) < 1 || Number(days) > 7) {
    throw new Error('一次可核对 1 至 7 天的群发数据。');
  }
  // Index 0 is `end` itself: three days give `end`, the day before it and the day before that.
  const dates = Array.from({ length: Number(days) }, (_, index) => daysBefore(end, index));
  const checked: string[] = [];
  const delayed: string[] = [];
  const records: ReturnType<typeof readRecord>[] = [];
  let unavailable: string | undefined;
  // Dates written as year, month and day sort as text in calendar order, so plain comparison is
  // enough.
  for (const date of dates.filter((day) => day >= FIRST_STATISTICS_DATE)) {
    assertActive();
    try {
      const day = await readDay(account, date, '微信未提供有效的群发统计。');
      checked.push(date);
      if (day.delayed) delayed.push(date);
      records.push(...day.list.filter(isObject).map((row) => readRecord(date, row)));
    } catch (error) {
      // If the call has ended meanwhile, that must stop the reading here and not be reported as
      // missing statistics.
      assertActive();
      const text = errorMessage(error);
      // Only a message that carries a WeChat error code is passed on; other failures get a general
      // text.
      const isCode = /^微信接口返回错误码 -?\d/.test(text);
      unavailable = isCode ? text : '群发统计不可用，请核对公众号数据权限或稍后重试。';
      // Stopping here keeps `checked` free of gaps, which the calculation of `next` relies on.
      break;
    }
  }
  // After three checked days this is `end` minus three. If the fourth day failed, that is the very
  // day to try again. With no day checked, `nextEnd` is left out.
  const next = daysBefore(end, checked.length);
  return {
    source: 'datacube/getarticletotaldetail',
    checked,
    delayed,
    ...(unavailable !== undefined && { unavailable }),
    records,
    ...(checked.length > 0 && next >= FIRST_STATISTICS_DATE && { nextEnd: next }),
    scope:
      '按日期核对群发统计。不是全部发表历史，不包括今天，数据可能延迟或受权限限制。不要和发布列表相加。',
  };
}

export async function readMassHistory(call: PublishingCall): Promise<unknown> {
  const end = checkStatisticsDate(call.data['end'] ?? yesterdayInShanghai());
  const account = await call.openAccount();
  return readMassSendStatistics(account, end, call.data['days'] ?? 7, call.assertActive);
}
