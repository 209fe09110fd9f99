/*
 * Checks with tables of addresses which links count as cloud documents, which hosts a service's
 * view may show and how a Tencent document is named.
 */
import { expect, test } from 'vitest';
import { classifyCloudDocLink, cloudDocAllowedHost, tencentDocumentUrl } from './cloudDocs.ts';

test.each([
  ['HTTPS://Docs.QQ.com/Sheet/Ab_1-/?tab=2', 'tencent', 'https://docs.qq.com/Sheet/Ab_1-'],
  ['https://shop.feishu.cn/share/base/x#top', 'feishu', 'https://shop.feishu.cn/share/base/x'],
  ['https://www.kdocs.cn/wo/sl/x', 'wps', 'https://www.kdocs.cn/wo/sl/x'],
])('%s is a document', (link, provider, key) => {
  // The key drops query, fragment and last slash but keeps the case of the path, so Sheet stays
  // Sheet.
  expect(classifyCloudDocLink(link)).toEqual({ provider, key, url: new URL(link).href });
});

// notfeishu.cn fails for want of a dot before feishu.cn; in the last row the query alone has the
// 8192 characters allowed.
test.each([
  'http://docs.qq.com/doc/x',
  'https://docs.qq.com:8443/doc/x',
  'https://me@docs.qq.com/doc/x',
  'https://team.docs.qq.com/doc/x',
  'https://docs.qq.com/doc/x/y',
  'https://docs.qq.com/wiki/x',
  'https://notfeishu.cn/docx/x',
  'https://feishu.cn.example.com/docx/x',
  `https://docs.qq.com/doc/x?${'a'.repeat(8_192)}`,
])('%.40s is no document', (link) => {
  expect(classifyCloudDocLink(link)).toBeUndefined();
});

test.each([
  ['tencent', 'https://team.docs.qq.com/any', 'team.docs.qq.com'],
  ['feishu', 'https://open.weixin.qq.com/connect', 'open.weixin.qq.com'],
  ['feishu', 'https://a.open.weixin.qq.com/connect', ''],
  ['feishu', 'https://docs.qq.com/doc/x', ''],
  ['wps', 'http://www.kdocs.cn/', ''],
  ['wps', 'https://www.kdocs.cn@example.com/', ''],
] as const)('the view of %s judges %s', (provider, address, host) => {
  expect(cloudDocAllowedHost(provider, address)).toBe(host);
});

test('a Tencent document is named without its query, and only on the main host', () => {
  const pages = ['docs.qq.com/doc/x?key=1', 'doc.weixin.qq.com/doc/x', 'docs.qq.com/mind/x'];
  // The link check accepts mind pages and doc.weixin.qq.com; this function takes neither.
  expect(pages.map((page) => tencentDocumentUrl(`https://${page}`))).toEqual([
    'https://docs.qq.com/doc/x',
    undefined,
    undefined,
  ]);
});
