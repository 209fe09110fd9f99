/** What the operations on official accounts check and convert alike. */
import { FIRST_STATISTICS_DATE, yesterdayInShanghai } from '../../../shared/publishingChannels.ts';
import { weChatOrigin } from '../../cloud/serviceOrigin.ts';
import type { JsonObject } from '../../../shared/jsonObject.ts';
import { pictureTypeOf } from '../localFiles.ts';

export const LARGEST_IMAGE = 2 * 1024 * 1024;

/** `maximum` counts code points, so that a plain emoji is one. */
export function trimmedText(value: unknown, maximum: number, message: string): string {
  const text = typeof value === 'string' ? value.trim() : '';
  if (!text || Array.from(text).length > maximum) throw new Error(message);
  return text;
}

/** Whoever passes an id on may have made a number of it. */
const idText = (value: unknown) => (Number.isSafeInteger(value) ? String(value) : value);

export function checkMediaId(value: unknown, message: string): string {
  const id = idText(value);
  if (typeof id !== 'string' || !/^[\w-]{1,256}$/.test(id)) throw new Error(message);
  return id;
}

export function checkWeChatTaskId(value: unknown): string {
  const id = idText(value);
  if (typeof id === 'string' && /^\d{1,22}$/.test(id)) return id;
  throw new Error('未收到有效的微信任务编号，请先到公众号后台核对。');
}

/** Whether the text is a day of the calendar, written YYYY-MM-DD. */
export function isCalendarDate(text: unknown): text is string {
  if (typeof text !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(text)) return false;
  const time = Date.parse(`${text}T00:00:00Z`);
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(text);
}

export function checkStatisticsDate(value: unknown): string {
  const isKnown = isCalendarDate(value) && value >= FIRST_STATISTICS_DATE;
  if (isKnown && value <= yesterdayInShanghai()) return value;
  throw new Error('请选择 2025 年 11 月 1 日至昨天之间的日期。');
}

/** Finds only articles on WeChat's own site, which it names by http or https. */
export function articleAddress(value: unknown): string | undefined {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (!url?.protocol.startsWith('http') || url.host !== new URL(weChatOrigin).host)
    return undefined;
  return weChatOrigin + url.pathname + url.search + url.hash;
}

const escapes: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };

export function plainTextToArticleHtml(text: string): string {
  return text
    .replace(/[&<>]/g, (character) => escapes[character]!)
    .split(/\r?\n/)
    .map((line) => (line.trim() ? `<p>${line}</p>` : '<p><br></p>'))
    .join('');
}

const coverNames: Record<string, string> = {
  'image/png': 'cover.png',
  'image/jpeg': 'cover.jpg',
};

/** The picture of a cover, which `image` holds as base64. */
export function checkCoverImage({ image }: JsonObject) {
  if (typeof image !== 'string' || image.length > Math.ceil(LARGEST_IMAGE / 3) * 4) {
    throw new Error('封面请选择 2 MiB 以内的 JPG 或 PNG 图片。');
  }
  const bytes = Buffer.from(image, 'base64');
  if (bytes.length > LARGEST_IMAGE) throw new Error('封面图片超过 2 MiB。');
  const type = pictureTypeOf(bytes) ?? '';
  const name = coverNames[type];
  if (!name) throw new Error('封面文件格式无效，请选择 JPG 或 PNG。');
  return { bytes, type, name };
}
