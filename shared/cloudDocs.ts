import type { CloudDocProvider } from './embeddedViews.ts';

/** A document of one of the cloud services. */
export interface CloudDocRef {
  readonly provider: CloudDocProvider;
  readonly url: string;
  /** Origin and path without a slash at its end: equal for all links to one document. */
  readonly key: string;
}

export const cloudDocServices = {
  tencent: { name: '腾讯文档', hint: '微信或 QQ 登录' },
  feishu: { name: '飞书文档', hint: '飞书扫码登录' },
  wps: { name: 'WPS 云文档', hint: '微信扫码或 WPS 登录' },
} as const satisfies Record<CloudDocProvider, object>;
