import { expect, test } from 'vitest';
import { redactSharedText } from './phoneSharing.ts';

test.each([
  ['pass\u200Bword: x', '[凭据已隐藏]'],
  ['"accessToken": "abc"\n好', '"access[凭据已隐藏]\n好'],
  ['用 bearer abc 登录', '用 [凭据已隐藏] 登录'],
  ['sk-abcdefgh12 和 xoxb-12345678', '[凭据已隐藏] 和 [凭据已隐藏]'],
  ['见 C:\\报告\\a.xlsx 第一页', '见 [路径已隐藏]'],
  ['见 \\\\server\\share\\a.xlsx', '见 [路径已隐藏]'],
  ['~/a\n一/二\n三', '[路径已隐藏]\n一[路径已隐藏]\n三'],
  ['![](data:image/png;base64,AAAA)', '![]([附件已隐藏])'],
  ['前<think a="1">想\n</think>后<tool_call>{}', '前后'],
  ['<thi<think></think>nk>想', ''],
  ['好<|tool_calls>{}', '好'],
  ['-----BEGIN RSA PRIVATE KEY-----\nabc', '[私钥已隐藏]'],
  ['  <b>C:1</b> a\\b\t👩 ', '<b>C:1<[路径已隐藏]'],
])('%j is shared as %j', (text, shared) => {
  expect(redactSharedText(text)).toBe(shared);
  expect(redactSharedText(shared)).toBe(shared);
});

test.each(['data:', '<think ', 'data:;base64', 'token ', '-----BEGIN '])(
  'a text of one megabyte full of %j is read at once',
  (beginning) => {
    // The time of the processor, which other programs may keep busy.
    const start = process.cpuUsage();
    redactSharedText(beginning.repeat(1_000_000 / beginning.length));
    expect(process.cpuUsage(start).user).toBeLessThan(2_000_000);
  },
);
