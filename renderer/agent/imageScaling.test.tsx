/*
 * Checks `downscaleImageDataUrl` on images drawn in a real canvas, decoding each result again to
 * read its size and pixels.
 */
import { expect, test } from 'vitest';
import { downscaleImageDataUrl } from './imageScaling.ts';

/**
 * Nothing is drawn, so each pixel is fully transparent.
 */
function pngOf(width: number, height: number): string {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  return canvas.toDataURL('image/png');
}

// 1024 / 3000 scales 1500 to 512; for 800 the factor 1.28 is capped at 1.
test.each([
  [3000, 1500, 1024, 512],
  [800, 600, 800, 600],
])('an image of %i × %i becomes a JPEG of %i × %i', async (width, height, newWidth, newHeight) => {
  const scaled = await downscaleImageDataUrl(pngOf(width, height));
  const image = new Image();
  image.src = scaled;
  await image.decode();
  expect([scaled.slice(0, 16), image.width, image.height]).toEqual([
    'data:image/jpeg;',
    newWidth,
    newHeight,
  ]);
});

// Without the white fill the pixel would be black.
test('a transparent ground becomes white', async () => {
  const image = new Image();
  image.src = await downscaleImageDataUrl(pngOf(8, 8));
  await image.decode();
  const context = document.createElement('canvas').getContext('2d')!;
  context.drawImage(image, 0, 0);
  expect([...context.getImageData(4, 4, 1, 1).data]).toEqual([255, 255, 255, 255]);
});

// The failure must come as a rejection, from the image's error event.
test('what is no image is refused', async () => {
  await expect(downscaleImageDataUrl('data:image/png;base64,AAAA')).rejects.toThrow(
    'Failed to load image',
  );
});
