/*
 * Turns a chosen picture into a square JPEG data URL of limited length. The checks go from cheap
 * to costly: type and file size, then the number of pixels, and only then the decoding, cropping
 * and encoding. A refusal is an error whose text can be shown to the user.
 */
import { countPixels, MOST_PIXELS } from '../../lib/pictureSize.ts';

export const avatarTypes = ['image/jpeg', 'image/png', 'image/webp'];
const MOST_FILE_BYTES = 12 * 1024 * 1024;
const SIDE_PX = 256;
/**
 * Compared with the length of the whole URL. Base64 spends four characters on three bytes, so the
 * JPEG itself may have about 98,000 bytes.
 */
const MOST_CHARACTERS = 131_072;
const qualities = [0.9, 0.75, 0.55, 0.35];
const UNREADABLE = '无法读取头像。';

/** The square in the middle of a picture, as a small JPEG data URL. */
export async function cropAvatar(file: Blob): Promise<string> {
  if (!avatarTypes.includes(file.type) || file.size > MOST_FILE_BYTES) {
    throw new Error('请选择 12 MB 以内的 JPEG、PNG 或 WebP 图片。');
  }
  const unreadable = (cause: unknown) => {
    throw new Error(UNREADABLE, { cause });
  };
  // Counted before the decoding, because a small file can unpack into a huge bitmap.
  if ((await countPixels(file).catch(unreadable)) > MOST_PIXELS) {
    throw new Error('图片尺寸过大，请缩小后重试。');
  }
  const picture = await createImageBitmap(file).catch(unreadable);
  // Drawing and encoding may throw, and the bitmap's memory is released even then. Both are
  // synchronous, so the result is complete before the bitmap is closed.
  try {
    return encode(drawMiddle(picture));
  } finally {
    picture.close();
  }
}

function drawMiddle(picture: ImageBitmap): HTMLCanvasElement {
  const { width, height } = picture;
  const side = Math.min(width, height);
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = SIDE_PX;
  const surface = canvas.getContext('2d');
  if (!surface || side === 0) throw new Error(UNREADABLE);
  // JPEG would turn what is transparent black.
  surface.fillStyle = '#fff';
  surface.fillRect(0, 0, SIDE_PX, SIDE_PX);
  surface.imageSmoothingQuality = 'high';
  // For 4000 by 3000 the side is 3000, which gives left 500 and top 0. A picture smaller than 256
  // pixels is enlarged.
  const [left, top] = [(width - side) / 2, (height - side) / 2];
  surface.drawImage(picture, left, top, side, side, 0, 0, SIDE_PX, SIDE_PX);
  return canvas;
}

function encode(canvas: HTMLCanvasElement): string {
  // Goes from the best quality down and takes the first result that fits, so quality is given up
  // only as far as needed.
  for (const quality of qualities) {
    const url = canvas.toDataURL('image/jpeg', quality);
    // `toDataURL` falls back to PNG for a type it cannot write, and the prefix check keeps such a
    // result out.
    if (url.startsWith('data:image/jpeg;base64,') && url.length <= MOST_CHARACTERS) return url;
  }
  throw new Error('头像超过 128 KiB，请换一张图片。');
}
