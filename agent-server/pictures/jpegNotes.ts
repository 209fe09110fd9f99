/** What a camera writes about a picture, in front of its points. */
export const EXIF = 'Exif\0';
const COLOUR_PROFILE = 'ICC_PROFILE\0';

/** The segments of this kind, whole. */
export function findNotes(jpeg: Uint8Array, kind: string): Buffer[] {
  const bytes = Buffer.from(jpeg.buffer, jpeg.byteOffset, jpeg.length);
  const found: Buffer[] = [];
  let at = 2;
  while (at + 4 <= bytes.length && bytes[at] === 0xff && (bytes[at + 1]! & 0xf0) === 0xe0) {
    const end = at + 2 + bytes.readUInt16BE(at + 2);
    if (bytes.toString('latin1', at + 4, at + 4 + kind.length) === kind)
      found.push(bytes.subarray(at, end));
    at = end;
  }
  return found;
}

/** Tells what the colours are; a profile of inks or greys fits only the old picture. */
export function findColourProfile(jpeg: Uint8Array): Buffer[] {
  const parts = findNotes(jpeg, COLOUR_PROFILE);
  return parts[0]?.toString('latin1', 34, 38) === 'RGB ' ? parts : [];
}

export function withNotes(jpeg: Uint8Array, notes: readonly Uint8Array[]): Uint8Array {
  return Buffer.concat([jpeg.subarray(0, 2), ...notes, jpeg.subarray(2)]);
}

const ORIENTATION = 0x0112;
const ENTRY_BYTES = 12;

/** How the camera was held, from 1 (upright) to 8. */
export function orientationOf(jpeg: Uint8Array): number {
  const [exif] = findNotes(jpeg, EXIF);
  const start = 10;
  if (!exif || exif.length < start + 8) return 1;
  const isLittle = exif.toString('latin1', start, start + 2) === 'II';
  const view = new DataView(exif.buffer, exif.byteOffset + start, exif.length - start);
  const first = view.getUint32(4, isLittle) + 2;
  for (let at = first; at + ENTRY_BYTES <= view.byteLength; at += ENTRY_BYTES) {
    if (view.getUint16(at, isLittle) === ORIENTATION) return view.getUint16(at + 8, isLittle);
  }
  return 1;
}
