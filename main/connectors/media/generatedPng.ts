import { nativeImage } from 'electron';

const LONGEST_BASE64 = 16_777_216;
const SMALLEST_BYTES = 57;
const LARGEST_BYTES = 12_582_912;
const LONGEST_SIDE = 4_096;
const MOST_PIXELS = 8_294_400;
/** The signature and the head of the chunk that names the size. */
const BEGIN = '89504e470d0a1a0a0000000d49484452';
const END = '0000000049454e44ae426082';

function readBytes(base64: unknown): Buffer | null {
  if (typeof base64 !== 'string' || base64.length > LONGEST_BASE64) return null;
  const bytes = Buffer.from(base64, 'base64');
  const isSound = bytes.length >= SMALLEST_BYTES && bytes.length <= LARGEST_BYTES;
  return isSound && bytes.toString('base64') === base64 ? bytes : null;
}

function readSize(png: Buffer): { width: number; height: number } | null {
  if (png.toString('hex', 0, BEGIN.length / 2) !== BEGIN) return null;
  if (png.toString('hex', png.length - END.length / 2) !== END) return null;
  const [width, height] = [png.readUInt32BE(16), png.readUInt32BE(20)];
  const isSound = width > 0 && height > 0 && Math.max(width, height) <= LONGEST_SIDE;
  return isSound && width * height <= MOST_PIXELS ? { width, height } : null;
}

/**
 * The picture as a data URL for a window, written anew so that only its points get there. Null when
 * the text is no PNG of a usual size.
 */
export function normalizeGeneratedPng(base64: unknown): string | null {
  const bytes = readBytes(base64);
  const size = bytes && readSize(bytes);
  if (!size) return null;
  const image = nativeImage.createFromBuffer(bytes);
  const { width, height } = image.getSize();
  if (image.isEmpty() || width !== size.width || height !== size.height) return null;
  const png = image.toPNG();
  if (png.length === 0 || png.length > LARGEST_BYTES) return null;
  return `data:image/png;base64,${png.toString('base64')}`;
}
