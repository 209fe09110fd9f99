import { PhotonImage, resize, SamplingFilter } from '@silvia-odwyer/photon-node';
import { findImageSize } from '../../shared/office/preview/imageHeaders.ts';

/** Some providers take no longer ones among many, and most make them smaller still. */
const LONGEST_SIDE = 2_000;
/** A small file may unpack to more than the memory holds. */
const MOST_PIXELS = 80_000_000;
const JPEG_QUALITY = 85;

/** A PNG or JPEG as a JPEG of a usual size; nothing when it cannot be read. */
export function scalePicture(bytes: Uint8Array): Uint8Array | undefined {
  const size = findImageSize(bytes, 'jpeg') ?? findImageSize(bytes, 'png');
  if (!size || size[0] * size[1] > MOST_PIXELS) return undefined;
  const image = PhotonImage.new_from_byteslice(bytes);
  const factor = Math.min(1, LONGEST_SIDE / Math.max(...size));
  const [width, height] = size.map((side) => Math.max(1, Math.round(side * factor))) as [
    number,
    number,
  ];
  const small = factor < 1 ? resize(image, width, height, SamplingFilter.Triangle) : image;
  const jpeg = new PhotonImage(onWhite(small.get_raw_pixels()), width, height);
  return withOrientation(jpeg.get_bytes_jpeg(JPEG_QUALITY), bytes);
}

/** JPEG knows no transparency: without a ground, dark text would stand on black. */
function onWhite(points: Uint8Array): Uint8Array {
  for (let at = 3; at < points.length; at += 4) {
    const alpha = points[at]! / 255;
    if (alpha === 1) continue;
    for (let colour = at - 3; colour < at; colour++) {
      points[colour] = points[colour]! * alpha + 255 * (1 - alpha);
    }
    points[at] = 255;
  }
  return points;
}

/** Cameras store how a picture was held beside its points. */
function withOrientation(jpeg: Uint8Array, original: Uint8Array): Uint8Array {
  const bytes = Buffer.from(original.buffer, original.byteOffset, original.length);
  let at = 2;
  while (at + 4 <= bytes.length && bytes[at] === 0xff && (bytes[at + 1]! & 0xf0) === 0xe0) {
    const end = at + 2 + bytes.readUInt16BE(at + 2);
    if (bytes.toString('latin1', at + 4, at + 8) === 'Exif') {
      return Buffer.concat([jpeg.subarray(0, 2), bytes.subarray(at, end), jpeg.subarray(2)]);
    }
    at = end;
  }
  return jpeg;
}
