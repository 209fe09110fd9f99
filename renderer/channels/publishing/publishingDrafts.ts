import type { PublishingChannel } from '../../../shared/publishingChannels.ts';
import { storeText } from '../../lib/localTexts.ts';

/** What leaves the task board for one channel. */
export interface PublishingDraft {
  readonly title: string;
  readonly body: string;
  /** Notes for whoever publishes the text by hand. */
  readonly notes: string;
  /** Someone has confirmed title, body and attachments. */
  readonly approved: boolean;
}

export type PublishingDrafts = Readonly<Record<PublishingChannel, PublishingDraft>>;

interface ChannelFields {
  readonly body: string;
  readonly attachments: string;
  readonly notes: string;
}

/** What the fields of a draft are called, by channel in the order of the desk. */
export const channelFields: Readonly<Record<PublishingChannel, ChannelFields>> = {
  xiaohongshu: {
    body: '笔记正文',
    attachments: '封面、配图',
    notes: '封面文案、话题与配图顺序',
  },
  wechat: {
    body: '文章正文',
    attachments: '封面、文章配图',
    notes: '摘要、配图位置与转载说明',
  },
  douyin: {
    body: '口播稿与发布文案',
    attachments: '视频、封面、字幕',
    notes: '封面标题、字幕、拍摄与剪辑说明',
  },
};

export const publishingChannels = Object.keys(channelFields) as readonly PublishingChannel[];

const emptyDraft: PublishingDraft = { title: '', body: '', notes: '', approved: false };

export const hasContent = ({ title, body }: PublishingDraft): boolean =>
  title.trim() !== '' && body.trim() !== '';

/** All accounts on this machine have records of their own. */
export const publishingDraftsKey = (accountId: string): string =>
  `orvane:publishing-desk:v1:${accountId}`;

function parseRecord(text: string | null): Readonly<Record<string, unknown>> {
  try {
    const record: unknown = JSON.parse(text ?? '{}');
    return typeof record === 'object' && record !== null && !Array.isArray(record)
      ? (record as Record<string, unknown>)
      : {};
  } catch {
    return {};
  }
}

function readDraft(value: unknown): PublishingDraft {
  const { title, body, notes, approved } = (value ?? {}) as Partial<PublishingDraft>;
  const isDraft =
    typeof title === 'string' &&
    typeof body === 'string' &&
    typeof notes === 'string' &&
    typeof approved === 'boolean';
  return isDraft ? { title, body, notes, approved } : emptyDraft;
}

/** Whatever is not a draft counts as none. */
export function parsePublishingDrafts(text: string | null): PublishingDrafts {
  const record = parseRecord(text);
  return {
    xiaohongshu: readDraft(record['xiaohongshu']),
    wechat: readDraft(record['wechat']),
    douyin: readDraft(record['douyin']),
  };
}

/** Changes only this draft: another window may have written the others since. */
export function storePublishingDraft(
  key: string,
  channel: PublishingChannel,
  draft: PublishingDraft,
): void {
  const record = parseRecord(localStorage.getItem(key));
  storeText(key, JSON.stringify({ ...record, [channel]: draft }));
}
