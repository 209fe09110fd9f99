import { appConfig } from '../../agent/bridge.ts';

export const formatPoints = (points: number | undefined): string =>
  points?.toLocaleString('zh-CN', { maximumFractionDigits: 4 }) ?? '—';

/** Orders and payments show a price as ¥20.00. */
export const formatPriceFen = (fen: number): string => `¥${(fen / 100).toFixed(2)}`;

/** Cards and the checkout show ¥20, but ¥19.90. */
export const formatYuan = (fen: number): string => formatPriceFen(fen).replace(/\.00$/, '');

export const formatSeconds = (seconds: number): string =>
  new Date(seconds * 1_000).toLocaleString('zh-CN');

export const customerServiceWeChat = (): string => appConfig.get('customerServiceId') ?? '';
