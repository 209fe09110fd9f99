/*
 * Runs downscaleImageDataUrl in a real browser page on pictures made on the spot, and decodes the
 * results again to look at their size and colours. PNG pictures go straight to the scaling worker,
 * while SVG drawings are first drawn in a frame. The last test checks that a drawing which never
 * finishes is given up and leaves the page responsive.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { downscaleImageDataUrl } from './imageScaling.ts';

// Also runs after a failed test, so that faked timers do not reach the next one.
afterEach(() => void vi.useRealTimers());

async function pngOf(width: number, height: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  // A canvas without a context cannot be turned into a blob. Nothing is drawn, so the picture
  // stays fully transparent.
  canvas.getContext('2d');
  return canvas.convertToBlob();
}

async function decode(url: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = url;
  await image.decode();
  return image;
}

function colourAt(image: HTMLImageElement, x: number, y: number): number[] {
  const context = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
  context.drawImage(image, 0, 0);
  return [...context.getImageData(x, y, 1, 1).data];
}

const svgOf = (content: string) =>
  new Blob([`<svg xmlns="http://www.w3.org/2000/svg" width="80" height="40">${content}</svg>`], {
    type: 'image/svg+xml',
  });

// The longest side decides: 1024 / 3000 makes 1500 into 512. The second row is already small
// enough and must not be enlarged.
test.each([
  [3000, 1500, 1024, 512],
  [800, 600, 800, 600],
])('an image of %i × %i becomes a JPEG of %i × %i', async (width, height, newWidth, newHeight) => {
  const scaled = await downscaleImageDataUrl(await pngOf(width, height));
  const image = await decode(scaled);
  expect([scaled.slice(0, 16), image.width, image.height]).toEqual([
    'data:image/jpeg;',
    newWidth,
    newHeight,
  ]);
});

test('a transparent ground becomes white, in drawings too', async () => {
  const white = [255, 255, 255, 255];
  const picture = await decode(await downscaleImageDataUrl(await pngOf(8, 8)));
  const drawing = await decode(
    await downscaleImageDataUrl(svgOf('<rect width="40" height="40"/>')),
  );
  // The square covers the left half of the 80 × 40 drawing, so x = 60 shows the ground and x = 20
  // the black shape.
  const colours = [colourAt(picture, 4, 4), colourAt(drawing, 60, 20), colourAt(drawing, 20, 20)];
  expect(colours).toEqual([white, white, [0, 0, 0, 255]]);
});

test('what is no image is refused', async () => {
  await expect(downscaleImageDataUrl(new Blob(['GIF']))).rejects.toThrow('unreadable');
});

test('a drawing that takes hours does not hold the window up', async () => {
  // Each group repeats the one before it ten times. After nine groups, the last alone stands for
  // 10^9 squares.
  const repeat = (id: string) => `<use href="#${id}"/>`.repeat(10);
  const groups = 'bcdefghij'.split('').map((id, index) => {
    return `<g id="${id}">${repeat('abcdefghi'[index]!)}</g>`;
  });
  const drawing = svgOf(`<g id="a"><rect width="9" height="9"/></g>${groups.join('')}`);
  // Only setTimeout is faked, and before the call that sets the time limit. Frames and
  // performance.now must stay real to measure the pauses.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const result = downscaleImageDataUrl(drawing);
  let longestPause = 0;
  for (let count = 0, last = performance.now(); count < 30; count += 1) {
    await new Promise(requestAnimationFrame);
    longestPause = Math.max(longestPause, performance.now() - last);
    last = performance.now();
  }
  // Fires the ten-second limit at once instead of waiting for it.
  vi.runAllTimers();
  await expect(result).rejects.toThrow('could not be drawn');
  // Far from those hours, and from what a busy machine needs for a frame.
  expect(longestPause).toBeLessThan(10_000);
});
