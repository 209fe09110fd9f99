/** The kinds that providers take: how a file begins, and how it shows that it is whole. */
const pictures: readonly [type: string, start: RegExp, isWhole: (bytes: Buffer) => boolean][] = [
  ['image/png', /^89504e470d0a1a0a/, (bytes) => bytes.includes('IEND')],
  // A preview within the file has an end of its own, before the last scan begins.
  ['image/jpeg', /^ffd8ff/, (bytes) => bytes.includes('ffd9', scanOf(bytes), 'hex')],
  ['image/gif', /^474946383[79]61/, (bytes) => bytes.includes('003b', -16, 'hex')],
  ['image/webp', /^52494646.{8}57454250/, (bytes) => bytes.readUInt32LE(4) + 8 <= bytes.length],
];

function scanOf(jpeg: Buffer): number {
  let at = 2;
  while (at + 4 <= jpeg.length && jpeg[at + 1] !== 0xda) at += 2 + jpeg.readUInt16BE(at + 2);
  return at;
}

const kindOf = (bytes: Buffer) => {
  const first = bytes.toString('hex', 0, 12);
  return pictures.find(([, start]) => start.test(first));
};

/** Reads only the first of the encoded bytes. */
export const encodedPictureType = (base64: string): string | undefined =>
  kindOf(Buffer.from(base64.slice(0, 16), 'base64'))?.[0];

/**
 * The bytes tell the type, whatever the name says: a false picture goes out again with every
 * message, and providers refuse each of them.
 */
export function pictureType(bytes: Buffer): string | undefined {
  const [type, , isWhole] = kindOf(bytes) ?? [];
  return isWhole?.(bytes) ? type : undefined;
}
