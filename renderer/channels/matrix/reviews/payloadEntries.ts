/** Reads what a request would publish. An agent may have put anything there. */

import { isObject } from '../../../../shared/jsonObject.ts';

type Fields = Readonly<Record<string, unknown>>;

export interface PayloadEntry {
  readonly title: string;
  readonly isTraffic: boolean;
  readonly account: string;
  readonly pictureCount: number;
  /** Empty for pictures. */
  readonly videoId: string;
  /** UTC text; empty for as soon as possible. */
  readonly schedule: string;
  readonly productIds: readonly string[];
  /** What the post itself calls its product. */
  readonly productTitle: string;
  /** Who will see it; empty for creators. */
  readonly audience: string;
}

/** Only texts and numbers can be drawn. */
const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

const audiences: Fields = { SELF_ONLY: '仅自己可见', PUBLIC_TO_EVERYONE: '公开发布' };

function audienceOf({ postType, privacyLevel }: Fields): string {
  if (postType === 2) return '保存草稿';
  const level = textOf(privacyLevel);
  return Object.hasOwn(audiences, level)
    ? textOf(audiences[level])
    : `可见性 ${level || '渠道默认'}`;
}

function readEntry(fields: Fields): PayloadEntry {
  const { images, authType } = fields;
  const isTraffic = authType === 2;
  const pictures = Array.isArray(images) ? images.filter(isObject) : [];
  const products = [fields, ...pictures].map(({ productId }) => textOf(productId));
  return {
    title: textOf(fields['videoTitle']) || textOf(fields['postTitle']),
    isTraffic,
    account: textOf(fields['authId']),
    pictureCount: Array.isArray(images) ? images.length : 0,
    videoId: Array.isArray(images) ? '' : textOf(fields['fileId']) || textOf(fields['videoId']),
    schedule: textOf(fields['scheduledReleaseTime']),
    productIds: [...new Set(products.filter(Boolean))],
    productTitle: textOf(fields['productTitle']),
    audience: isTraffic ? audienceOf(fields) : '',
  };
}

/** One entry for each task, or for the image post itself. */
export function payloadEntries(payload: unknown): PayloadEntry[] {
  const tasks = isObject(payload) ? payload['tasks'] : undefined;
  const entries = Array.isArray(tasks) ? tasks : [payload];
  return entries.filter(isObject).map(readEntry);
}
