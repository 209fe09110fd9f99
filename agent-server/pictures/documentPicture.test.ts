/*
 * Checks `documentPicture` with pictures drawn in memory, encoded as JPEG, PNG or WebP. The first
 * table holds pictures that must change, and reads the result back for its format, size, first
 * point and alpha. The second holds pictures that must come back as the very same array.
 */
import { PhotonImage } from '@silvia-odwyer/photon-node';
import { expect, test } from 'vitest';
import { documentPicture } from './documentPicture.ts';

/** The left half is red; `shade` gives the other colours of each point. */
function draw(width: number, height: number, shade: (at: number) => number, alpha = 255) {
  // Four bytes make a point, so `at >> 2` is its index and the remainder by `width` its column:
  // with width 60, byte 120 is point 30, the first that is not red.
  const points = new Uint8Array(width * height * 4).map((_, at) => {
    if (at % 4 === 3) return alpha;
    return at % 4 === 0 ? ((at >> 2) % width < width / 2 ? 255 : 0) : shade(at);
  });
  return new PhotonImage(points, width, height);
}
const noise = (at: number) => (Math.imul(at, 2_654_435_761) >>> 24) / 2;

/** A camera that was turned to its side stores the picture so. */
function turned(jpeg: Uint8Array): Uint8Array {
  const exif = '45786966000049492a00080000000100120103000100000006000000';
  return Buffer.concat([
    jpeg.subarray(0, 2),
    Buffer.from(`ffe1001e${exif}`, 'hex'),
    jpeg.subarray(2),
  ]);
}

// The first photo shows both steps: 3_000,000 points leave 2_121 by 1_414, still too many bytes,
// and one round of 0.8 gives 1_696 by 1_131. The noisy PNG exceeds the limit too, but its JPEG
// form fits at full size.
test.each([
  ['a photo', draw(3_000, 2_000, noise).get_bytes_jpeg(95), 'ffd8', [1_696, 1_131], 255],
  ['a turned photo', turned(draw(60, 40, () => 0).get_bytes_jpeg(95)), 'ffd8', [40, 60], 255],
  ['a photo as a PNG', draw(1_200, 900, noise).get_bytes(), 'ffd8', [1_200, 900], 255],
  ['a screenshot', draw(4_200, 1_400, () => 0).get_bytes(), '8950', [4_096, 1_365], 255],
  ['a picture of the web', draw(60, 40, () => 0).get_bytes_webp(), '8950', [60, 40], 255],
  ['a clear PNG', draw(4_200, 1_400, () => 0, 99).get_bytes(), '8950', [4_096, 1_365], 99],
])('%s gets a size for documents and stays what it is', (_, bytes, start, size, alpha) => {
  const made = documentPicture(bytes);
  const image = PhotonImage.new_from_byteslice(made);
  const points = image.get_raw_pixels();
  expect(made.length).toBeLessThan(1_500_000);
  expect(Buffer.from(made).toString('hex', 0, 2)).toBe(start);
  expect([image.get_width(), image.get_height()]).toEqual(size);
  // The first row is red at its left, and all along where the camera was turned.
  expect([points[0]! > 200, points[3]]).toEqual([true, alpha]);
});

test.each([
  ['a small photo', draw(300, 200, noise).get_bytes_jpeg(80)],
  ['a chat in one long screenshot', draw(500, 5_000, () => 0).get_bytes()],
])('%s stays as it is, byte for byte', (_, bytes) => {
  // `toBe` compares identity, so even an equal copy would fail.
  expect(documentPicture(bytes)).toBe(bytes);
});
