import { fliph, PhotonImage, resize, rotate, SamplingFilter } from '@silvia-odwyer/photon-node';
import {
  findImageSize,
  type ImageFormat,
  validateEmbeddedImage,
} from '../../shared/office/preview/imageHeaders.ts';
import { COLOUR_PROFILE, findNotes, orientationOf, withNotes } from './jpegNotes.ts';
import { MOST_PIXELS } from './scalePicture.ts';

/** A preview shows several of this size. Letters in a screenshot need more points than a photo. */
const PHOTO = { bytes: 1_000_000, side: 2_000, quality: 85 };
const DRAWING = { bytes: 2_000_000, side: 3_000, quality: 90 };
const SMALLEST_SIDE = 1_000;

/** By how the camera was held: whether the sides are swapped, and then the degrees, clockwise. */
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

const longestSide = (image: PhotonImage) => Math.max(image.get_width(), image.get_height());

function scaled(image: PhotonImage, side: number): PhotonImage {
  const factor = side / longestSide(image);
  if (factor >= 1) return image;
  const [width, height] = [image.get_width(), image.get_height()].map((one) =>
    Math.max(1, Math.round(one * factor)),
  );
  return insteadOf(image, resize(image, width!, height!, SamplingFilter.Triangle));
}

function upright(image: PhotonImage, orientation: number): PhotonImage {
  const [isMirrored, degrees] = turns[orientation] ?? [false, 0];
  if (isMirrored) fliph(image);
  return degrees > 0 ? insteadOf(image, rotate(image, degrees)) : image;
}

const isTransparent = (image: PhotonImage) =>
  image.get_raw_pixels().some((value, at) => at % 4 === 3 && value < 255);

function scalePhoto(image: PhotonImage, orientation: number): Uint8Array {
  const small = upright(scaled(image, PHOTO.side), orientation);
  const jpeg = small.get_bytes_jpeg(PHOTO.quality);
  small.free();
  return jpeg;
}

/** A PNG if that is small enough: a JPEG blurs letters and knows no transparency. */
function scaleDrawing(image: PhotonImage, isClear: boolean, side = DRAWING.side): Uint8Array {
  const small = scaled(image, side);
  const png = small.get_bytes();
  if (isClear && png.length > DRAWING.bytes && side > SMALLEST_SIDE) {
    return scaleDrawing(small, isClear, side * 0.75);
  }
  const isPng = isClear || png.length <= DRAWING.bytes;
  const drawing = isPng ? png : small.get_bytes_jpeg(DRAWING.quality);
  small.free();
  return drawing;
}

function fit(bytes: Uint8Array, format: ImageFormat): Uint8Array {
  const [width, height] = findImageSize(bytes, format) ?? [0, 0];
  const orientation = format === 'jpeg' ? orientationOf(bytes) : 1;
  // Only a photo takes a byte for each point of a PNG.
  const isPhoto = format === 'jpeg' || bytes.length > width * height;
  const isSmall =
    bytes.length <= (isPhoto ? PHOTO : DRAWING).bytes && validateEmbeddedImage(bytes, format);
  if ((isSmall && orientation === 1) || width * height > MOST_PIXELS) return bytes;
  const image = PhotonImage.new_from_byteslice(bytes);
  const isClear = format === 'png' && isTransparent(image);
  if (isClear || !isPhoto) return scaleDrawing(image, isClear);
  const profile = format === 'jpeg' ? findNotes(bytes, COLOUR_PROFILE) : [];
  return withNotes(scalePhoto(image, orientation), profile);
}

/**
 * A picture as documents take it: upright in every program, and small enough for a preview. One
 * that cannot be read stays as it is.
 */
export function documentPicture(bytes: Uint8Array): Uint8Array {
  try {
    return fit(bytes, findImageSize(bytes, 'jpeg') ? 'jpeg' : 'png');
  } catch {
    return bytes;
  }
}
