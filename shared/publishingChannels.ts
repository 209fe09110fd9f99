export const channelPlatformNames = {
  xiaohongshu: '小红书',
  wechat: '微信公众号',
  douyin: '抖音',
} as const;

export type PublishingChannel = keyof typeof channelPlatformNames;

/** Where people publish by hand. */
export const creatorPortals: Readonly<Record<PublishingChannel, string>> = {
  xiaohongshu: 'https://creator.xiaohongshu.com/',
  wechat: 'https://mp.weixin.qq.com/',
  douyin: 'https://creator.douyin.com/',
};

/** WeChat has no figures by article for the days before. */
export const FIRST_STATISTICS_DATE = '2025-11-01';

const HOUR_MS = 3_600_000;

/** The last day with figures, in China's time whatever the time zone of this computer. */
export function yesterdayInShanghai(): string {
  return new Date(Date.now() + (8 - 24) * HOUR_MS).toISOString().slice(0, 10);
}
