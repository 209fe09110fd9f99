export type ImageFormat = 'png' | 'jpeg';

type Size = readonly [width: number, height: number];

export const LONGEST_IMAGE_SIDE = 4_096;
export const MOST_IMAGE_PIXELS = 8_000_000;

/** Baseline, extended and progressive; a browser shows no other kind. */
const JPEG_FRAMES = [0xc0, 0xc1, 0xc2];
const JPEG_START_OF_SCAN = 0xda;
const JPEG_END = 0xd9;

function findPngSize(view: DataView): Size | undefined {
  const isPng =
    view.byteLength >= 24 &&
    view.getUint32(0) === 0x89504e47 &&
    view.getUint32(4) === 0x0d0a1a0a &&
    view.getUint32(12) === 0x49484452;
  return isPng ? [view.getUint32(16), view.getUint32(20)] : undefined;
}

function findJpegSize(view: DataView): Size | undefined {
  const end = view.byteLength;
  if (end < 14 || view.getUint16(0) !== 0xffd8) return undefined;
  let at = 2;
  while (end - at >= 10 && view.getUint8(at) === 0xff) {
    while (at < end && view.getUint8(at) === 0xff) at += 1;
    if (end - at <= 8) break;
    const marker = view.getUint8(at);
    at += 1;
    const length = view.getUint16(at);
    if (marker === JPEG_START_OF_SCAN || marker === JPEG_END) break;
    if (length < 2 || at + length > end) break;
    if (JPEG_FRAMES.includes(marker)) {
      return length >= 8 ? [view.getUint16(at + 5), view.getUint16(at + 3)] : undefined;
    }
    at += length;
  }
  return undefined;
}

export function findImageSize(bytes: Uint8Array, format: ImageFormat): Size | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  return format === 'png' ? findPngSize(view) : findJpegSize(view);
}

/** A small file may unpack to a huge picture: its header is asked before a browser gets it. */
export function validateEmbeddedImage(bytes: Uint8Array, format: ImageFormat): boolean {
  const size = findImageSize(bytes, format);
  if (!size) return false;
  const [width, height] = size;
  const fits = (side: number) => side >= 1 && side <= LONGEST_IMAGE_SIDE;
  return fits(width) && fits(height) && width * height <= MOST_IMAGE_PIXELS;
}
