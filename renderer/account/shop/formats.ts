import { appConfig } from '../../agent/bridge.ts';

const pointsFormat = new Intl.NumberFormat('zh-CN', { maximumFractionDigits: 4 });
const timeFormat = new Intl.DateTimeFormat('zh-CN', { dateStyle: 'medium', timeStyle: 'medium' });

export const formatPoints = (points: number): string => pointsFormat.format(points);

/** On orders and payments: ¥20.00. */
export const formatPriceFen = (fen: number): string => `¥${(fen / 100).toFixed(2)}`;

/** On cards and in the checkout: ¥20, but ¥19.90. */
export const formatYuan = (fen: number): string => formatPriceFen(fen).replace(/\.00$/, '');

export const formatSeconds = (seconds: number): string =>
  Number.isFinite(seconds) ? timeFormat.format(seconds * 1_000) : '—';

export const customerServiceWeChat = (): string => appConfig.get('ORVANE_SUPPORT_WECHAT') ?? '';
