/*
 * Reads, cuts and writes PNG pictures with zlib alone. readPng unpacks a file to a bitmap of four
 * bytes a point, cutOut and draw copy points between bitmaps, and writePng packs one again.
 */
import { crc32, deflateSync, inflateSync } from 'node:zlib';
import type { Rectangle, Size } from 'electron';

const PNG_START = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
/** Red, green, blue and alpha, a byte each. */
const POINT = 4;
const COLOURS = 2;
const COLOURS_AND_ALPHA = 6;

export interface Bitmap extends Size {
  readonly points: Buffer;
}

export const isPng = (bytes: Buffer): boolean => bytes.subarray(0, 8).equals(PNG_START);

/**
 * The size follows 8 bytes of signature, 4 of length and 4 of type, hence 16 and 20.
 */
export const pngSize = (png: Buffer): Size => ({
  width: png.readUInt32BE(16),
  height: png.readUInt32BE(20),
});

function packedRows(png: Buffer): Buffer {
  const pieces: Buffer[] = [];
  // Each chunk has 12 bytes besides its data: length, type and checksum, 4 each.
  for (let at = PNG_START.length; at < png.length; at += png.readUInt32BE(at) + 12) {
    const data = at + 8;
    const isPiece = png.toString('latin1', at + 4, data) === 'IDAT';
    if (isPiece) pieces.push(png.subarray(data, data + png.readUInt32BE(at)));
  }
  // The pieces are one compressed stream cut up, so they must be joined before inflating.
  return inflateSync(Buffer.concat(pieces));
}

/** What a row holds of each byte is the difference to one of these guesses. */
const guesses: readonly ((left: number, above: number, corner: number) => number)[] = [
  () => 0,
  (left) => left,
  (_left, above) => above,
  (left, above) => (left + above) >> 1,
  (left, above, corner) => {
    // Distances of left + above - corner to each neighbour. With left 10, above 20 and corner 15
    // they are 5, 5 and 0, so corner is the guess. On a tie left goes before above, and above
    // before corner.
    const [a, b, c] = [above - corner, left - corner, left + above - 2 * corner].map(Math.abs);
    if (a! <= b! && a! <= c!) return left;
    return b! <= c! ? above : corner;
  },
];

/** Reads the kinds that Chromium writes. */
export function readPng(png: Buffer): Bitmap {
  const { width, height } = pngSize(png);
  const [depth, kind, , , interlacing] = png.subarray(24);
  if (depth !== 8 || interlacing || (kind !== COLOURS && kind !== COLOURS_AND_ALPHA)) {
    throw new Error('Only PNG pictures with 8 bits a colour can be cut');
  }
  const step = kind === COLOURS ? 3 : 4;
  const rows = packedRows(png);
  const length = width * step;
  let above: Buffer = Buffer.alloc(length);
  // Filled with 255, so a picture without alpha comes out opaque.
  const points = Buffer.alloc(width * height * POINT, 255);
  for (let y = 0; y < height; y += 1) {
    // A byte in front of each row picks its guess. With 2 points of 3 bytes, rows begin at 0, 7,
    // 14.
    const start = y * (length + 1);
    const guess = guesses[rows[start]!]!;
    const row = rows.subarray(start + 1, start + 1 + length);
    for (let at = 0; at < length; at += 1) {
      const [left, corner] = at < step ? [0, 0] : [row[at - step]!, above[at - step]!];
      // The buffer keeps the sum modulo 256, as PNG requires: 250 + 10 becomes 4. It is written in
      // place because the next points read it as their left.
      row[at] = row[at]! + guess(left, above[at]!, corner);
      points[(y * width + Math.floor(at / step)) * POINT + (at % step)] = row[at]!;
    }
    above = row;
  }
  return { width, height, points };
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  // The checksum covers type and data, but not the length.
  sum.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, sum]);
}

export function writePng({ width, height, points }: Bitmap): Buffer {
  const length = width * POINT;
  const rows = Buffer.alloc((length + 1) * height);
  for (let y = 0; y < height; y += 1) {
    // The byte before each row stays 0, which stands for no guess, so points are stored as they
    // are.
    points.copy(rows, y * (length + 1) + 1, y * length, (y + 1) * length);
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, COLOURS_AND_ALPHA], 8);
  const chunks = [
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ];
  return Buffer.concat([PNG_START, ...chunks]);
}

/** Puts one picture onto another; what lies outside is lost. */
export function draw(picture: Bitmap, onto: Bitmap, left: number, top: number): void {
  // Columns of the picture that fall inside the target: 10 wide at left -3 onto 5 wide gives 3 to
  // 8.
  const [from, to] = [Math.max(0, -left), Math.min(picture.width, onto.width - left)];
  if (to <= from) return;
  for (let y = Math.max(0, -top); y < Math.min(picture.height, onto.height - top); y += 1) {
    const row = y * picture.width;
    const place = ((y + top) * onto.width + left + from) * POINT;
    picture.points.copy(onto.points, place, (row + from) * POINT, (row + to) * POINT);
  }
}

export function cutOut(picture: Bitmap, { x, y, width, height }: Rectangle): Bitmap {
  const cut = { width, height, points: Buffer.alloc(width * height * POINT) };
  // The shift by -x and -y brings the area's corner to 0, 0. What reaches beyond the picture stays
  // transparent.
  draw(picture, cut, -x, -y);
  return cut;
}
