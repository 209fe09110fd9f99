/*
 * Checks how a sample is labelled and cut, for text, broken text and binary content.
 */
import { expect, test } from 'vitest';
import { readTextSample } from './textSample.ts';

// Each 毛 takes 3 bytes, so 262144 bytes hold 87381 whole ones and one spare byte, which is
// dropped.
test.each([
  ['an empty file', '', '文本预览', ''],
  [
    'a log cut inside a character',
    '毛'.repeat(102_400),
    '文本预览 · 前 256 KB',
    '毛'.repeat(87_381),
  ],
  [
    'a file that ends inside a character',
    Uint8Array.of(0x41, 0xe6),
    '二进制预览 · 前 2 字节',
    '41 e6',
  ],
  ['a text with zeros', 'a\0'.repeat(9), '二进制预览 · 前 18 字节', `${'61 00 '.repeat(8)}\n61 00`],
  ['a long binary file', new Uint8Array(5_000), '二进制预览 · 前 1024 字节', expect.any(String)],
])('%s', async (_, content, label, text) => {
  expect(await readTextSample(new Blob([content]))).toEqual({ label, text });
});
