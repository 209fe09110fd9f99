import { PhotonImage, resize, SamplingFilter } from '@silvia-odwyer/photon-node';
import { findImageSize } from '../../shared/office/preview/imageHeaders.ts';
import { EXIF, findNotes, withNotes } from './jpegNotes.ts';

/** Some providers take no longer ones among many, and most make them smaller still. */
const LONGEST_SIDE = 2_000;
/** A small file may unpack to more than the memory holds. */
export const MOST_PIXELS = 80_000_000;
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
  // The notes tell how the camera was held.
  return withNotes(jpeg.get_bytes_jpeg(JPEG_QUALITY), findNotes(bytes, EXIF).slice(0, 1));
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
