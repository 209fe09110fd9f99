/*
 * Checks in a real browser that `ForeignImage` draws a small picture and refuses one with too many
 * pixels. The pictures are PNG files built by hand, so that a huge one stays cheap to make. Each
 * is rendered twice from one address, because the second time the browser may already have it
 * loaded.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { ForeignImage } from './ForeignImage.tsx';

/** In black and white even a huge picture takes a few kilobytes. */
async function squareOf(side: number): Promise<string> {
  // Width, height and one bit per pixel; the bytes left at zero mean greyscale without
  // interlacing.
  const header = new DataView(new ArrayBuffer(13));
  header.setUint32(0, side);
  header.setUint32(4, side);
  header.setUint8(8, 1);
  // Each row is a filter byte plus its pixels, eight to a byte: side 20 gives (1 + 3) * 20 = 80
  // zero bytes.
  const rows = new Blob([new Uint8Array((1 + Math.ceil(side / 8)) * side)]);
  const packed = rows.stream().pipeThrough(new CompressionStream('deflate'));
  const chunks = [
    chunk('IHDR', new Uint8Array(header.buffer)),
    chunk('IDAT', new Uint8Array(await new Response(packed).arrayBuffer())),
    chunk('IEND', new Uint8Array()),
  ];
  const signature = Uint8Array.of(137, 80, 78, 71, 13, 10, 26, 10);
  return URL.createObjectURL(new Blob([signature, ...chunks], { type: 'image/png' }));
}

/**
 * A PNG chunk: data length, four-letter name, data, then a CRC-32 over name and data but not the
 * length.
 */
function chunk(name: string, data: Uint8Array): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(12 + data.length);
  const view = new DataView(bytes.buffer);
  view.setUint32(0, data.length);
  bytes.set(new TextEncoder().encode(name), 4);
  bytes.set(data, 8);
  let sum = -1;
  for (const byte of bytes.subarray(4, 8 + data.length)) {
    sum ^= byte;
    for (let bit = 0; bit < 8; bit += 1) sum = (sum >>> 1) ^ (0xedb88320 & -(sum & 1));
  }
  view.setInt32(8 + data.length, ~sum);
  return bytes;
}

// 9,000 * 9,000 is 81 million pixels, above the default limit of 64 million, so no `src` remains
// and `onError` is called once.
test.each([
  [20, 1],
  [9_000, 0],
])('a picture of %i points to a side is drawn %i times', async (side, times) => {
  const src = await squareOf(side);
  for (const _time of ['first', 'again, from the memory of the browser']) {
    const onError = vi.fn();
    const screen = await renderScreen(<ForeignImage src={src} alt="Result" onError={onError} />);
    await expect.element(page.getByRole('img', { name: 'Result' })).toBeVisible();
    expect(document.querySelectorAll('img[src]')).toHaveLength(times);
    expect(onError).toHaveBeenCalledTimes(1 - times);
    await screen.unmount();
  }
});
