/*
 * Feeds image data URLs to `decodeImageDataUrl` and compares either the extension or the message
 * of the refusal.
 */
import { expect, test } from 'vitest';
import { decodeImageDataUrl } from './images.ts';

const png = [137, 80, 78, 71, 13, 10, 26, 10, 0];
/**
 * Start and end marks of a JPEG; without the last byte the end mark is broken and the image is
 * refused.
 */
const jpeg = [255, 216, 1, 2, 255, 217];
const url = (type: string, bytes: number[]) =>
  `data:image/${type};base64,${Buffer.from(bytes).toString('base64')}`;

test.each([
  [url('png', png), 'png'],
  [url('jpeg', jpeg), 'jpg'],
  [url('webp', [...Buffer.from('RIFF1234WEBPdata')]), 'webp'],
  [url('png', jpeg), '图片数据无效'],
  [url('jpeg', jpeg.slice(0, -1)), '图片数据无效'],
  [url('gif', png), '图片格式或大小不受支持'],
  [`${url('png', png)}"`, '图片格式或大小不受支持'],
  ['data:image/png;base64,', '图片大小不受支持'],
  [undefined, '图片格式或大小不受支持'],
])('an image to save: %s', (dataUrl, expected) => {
  let outcome: string;
  try {
    outcome = decodeImageDataUrl(dataUrl).extension;
  } catch (error) {
    outcome = error instanceof Error ? error.message : '';
  }
  expect(outcome).toBe(expected);
});
