import { fliph, PhotonImage, resize, rotate, SamplingFilter } from '@silvia-odwyer/photon-node';
import {
  findImageSize,
  type ImageFormat,
  LONGEST_IMAGE_SIDE,
  MOST_IMAGE_PIXELS,
} from '../../shared/office/preview/imageHeaders.ts';
import { findColourProfile, orientationOf, withNotes } from './jpegNotes.ts';
import { MOST_PIXELS } from './scalePicture.ts';

/** A preview shows four of these. */
const MOST_BYTES = 1_500_000;
/** What is left of a large photo; the letters in a screenshot need more. */
const PHOTO_PIXELS = 3_000_000;
const FEWEST_PIXELS = 300_000;
const JPEG_QUALITY = 88;

/** The notes of a camera about how it was held; the degrees go clockwise. */
const turns: Readonly<Record<number, readonly [isMirrored: boolean, degrees: number]>> = {
  2: [true, 0],
  3: [false, 180],
  4: [true, 180],
  5: [true, 270],
  6: [false, 90],
  7: [true, 90],
  8: [false, 270],
};

/** The points of a picture lie where nothing clears them away in time. */
function insteadOf(image: PhotonImage, next: PhotonImage): PhotonImage {
  image.free();
  return next;
}

function scaled(image: PhotonImage, factor: number): PhotonImage {
  if (factor >= 1) return image;
  const [width, height] = [image.get_width(), image.get_height()].map((side) =>
    Math.max(1, Math.floor(side * factor)),
  );
  return insteadOf(image, resize(image, width!, height!, SamplingFilter.CatmullRom));
}

function upright(image: PhotonImage, orientation: number): PhotonImage {
  const [isMirrored, degrees] = turns[orientation] ?? [false, 0];
  if (isMirrored) fliph(image);
  return degrees > 0 ? insteadOf(image, rotate(image, degrees)) : image;
}

function isTransparent(image: PhotonImage): boolean {
  const points = image.get_raw_pixels();
  for (let at = 3; at < points.length; at += 4) if (points[at]! < 255) return true;
  return false;
}

type Form = (image: PhotonImage) => Uint8Array;
const png: Form = (image) => image.get_bytes();
const jpeg: Form = (image) => image.get_bytes_jpeg(JPEG_QUALITY);

/** Takes the first of these forms that is small enough, with fewer points if none is. */
function shrink(image: PhotonImage, forms: readonly Form[]): Uint8Array {
  let made: Uint8Array = new Uint8Array();
  for (const form of forms) {
    made = form(image);
    if (made.length <= MOST_BYTES) break;
  }
  if (made.length > MOST_BYTES && image.get_width() * image.get_height() > FEWEST_PIXELS) {
    return shrink(scaled(image, 0.8), forms);
  }
  image.free();
  return made;
}

function fit(bytes: Uint8Array, format: ImageFormat): Uint8Array {
  const size = findImageSize(bytes, format) ?? [0, 0];
  const pixels = size[0] * size[1];
  const longest = Math.max(...size);
  const isPhoto = format === 'jpeg' && bytes.length > MOST_BYTES;
  // A chat as one long screenshot is in no preview, but would lose its letters if it were.
  const isLong = longest > 4 * Math.min(...size);
  const factor = Math.min(
    Math.sqrt((isPhoto && !isLong ? PHOTO_PIXELS : MOST_IMAGE_PIXELS) / pixels),
    isLong ? 1 : LONGEST_IMAGE_SIDE / longest,
  );
  const orientation = format === 'jpeg' ? orientationOf(bytes) : 1;
  const isFine = bytes.length <= MOST_BYTES && factor >= 1 && orientation === 1;
  if (isFine || pixels > MOST_PIXELS) return bytes;
  const image = upright(scaled(PhotonImage.new_from_byteslice(bytes), factor), orientation);
  if (format === 'jpeg') return withNotes(shrink(image, [jpeg]), findColourProfile(bytes));
  // A JPEG knows no transparency, and blurs letters a little.
  return shrink(image, isTransparent(image) ? [png] : [png, jpeg]);
}

/**
 * A picture as documents take it: upright in every program, small enough for a preview, and in a
 * format that all of them know. One that cannot be read stays as it is.
 */
export function documentPicture(bytes: Uint8Array): Uint8Array {
  try {
    if (findImageSize(bytes, 'jpeg')) return fit(bytes, 'jpeg');
    const isPng = findImageSize(bytes, 'png') !== undefined;
    return fit(isPng ? bytes : PhotonImage.new_from_byteslice(bytes).get_bytes(), 'png');
  } catch {
    return bytes;
  }
}
