/*
 * Draws PNG pictures in plain code, without an image library: a captcha, a QR code, a demo
 * landscape and a desk. Each picture is a function that gives the ink at a point; inkPng calls it
 * once for each pixel and packs the results into a file with a palette that runs from ground to
 * ink. Letters and digits are lines of the pen, and their ink follows from the distance between a
 * pixel and the nearest piece of line.
 */
import { crc32, deflateSync } from 'node:zlib';
import { encode } from 'uqr';

type Colour = readonly [red: number, green: number, blue: number];

/** Draws a picture from a function that tells how much ink, 0 to 1, each point has. */
function inkPng(
  width: number,
  height: number,
  ground: Colour,
  ink: Colour,
  inkAt: (x: number, y: number) => number,
): Buffer {
  // One byte more than the width for each row: PNG puts a filter type before the pixels, and the
  // zero left by `alloc` means no filter. That is why x is shifted by one below.
  const rows = Buffer.alloc((width + 1) * height);
  for (let y = 0; y < height; y++) {
    // The buffer drops the fraction, so ink 0.5 is stored as 127. Ink must stay within 0 and 1, as
    // a larger value would wrap round to a light colour.
    for (let x = 0; x < width; x++) rows[y * (width + 1) + x + 1] = inkAt(x, y) * 255;
  }
  // The last three bytes stay zero, which stands for the standard compression and filtering and no
  // interlacing.
  const size = Buffer.alloc(13);
  size.writeUInt32BE(width, 0);
  size.writeUInt32BE(height, 4);
  // Eight bits for each point, which name one of 256 colours.
  size.set([8, 3], 8);
  // Step 0 is the ground and step 255 the full ink. For the captcha, red at step 127 is 230 - 174
  // * 127 / 255, about 143.
  const colours = Array.from({ length: 256 }, (_, step) => {
    return ground.map((value, part) => value + ((ink[part] ?? 0) - value) * (step / 255));
  });
  // The order is fixed by the format: size first, palette before the pixels, end mark last.
  return Buffer.concat([
    Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    pngChunk('IHDR', size),
    pngChunk('PLTE', Buffer.from(colours.flat())),
    pngChunk('IDAT', deflateSync(rows)),
    pngChunk('IEND', Buffer.alloc(0)),
  ]);
}

/**
 * The length counts the data alone, while the checksum covers the type as well. Eight bytes are
 * added for these two numbers, so the empty end chunk takes 12 bytes.
 */
function pngChunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const chunk = Buffer.alloc(body.length + 8);
  chunk.writeUInt32BE(data.length, 0);
  body.copy(chunk, 4);
  chunk.writeUInt32BE(crc32(body), body.length + 4);
  return chunk;
}

type Point = readonly [x: number, y: number];

/**
 * '5,0 8,1' becomes [[5, 0], [8, 1]]. The same point must not stand twice in a row, because
 * distanceToLine would then divide zero by zero.
 */
const parseLine = (line: string) =>
  line.split(' ').map((point) => point.split(',').map(Number) as unknown as Point);

/** Each digit as one line of the pen, in a box of 10 by 16. */
const digitLines = [
  '5,0 8,1 10,4 10.5,8 10,12 8,15 5,16 2,15 0,12 -.5,8 0,4 2,1 5,0',
  '1.5,3.5 5.5,0 5.5,16',
  '.5,4 1.5,1.5 4,0 7,.3 9,2 9.3,4.5 8,7.5 0,16 10,16',
  '.8,2 3,.2 6,0 8.6,1.4 9,4 7.5,6.8 4.5,7.5 8,8.3 9.8,11 9,14 6,16 3,15.8 .3,14',
  '7,16 7,0 0,11 10.5,11',
  '9,0 2,0 1.2,7.2 4.5,6 8,7 9.8,10.5 8.8,14 5.5,16 2.5,15.6 .3,14',
  '8.5,.8 5,.5 2,3.5 .3,8 .5,12.5 2.5,15.5 5.5,16 8.5,14.5 9.8,11.3 8.3,8 5,6.9 2,8.3 .5,11',
  '.3,0 10,0 3.8,16',
  '5,7.5 1.8,6 1.2,3 2.8,.6 5,0 7.2,.6 8.8,3 8.2,6 5,7.5 1.2,9.2 0,12 1.5,15 5,16 8.5,15 10,12 8.8,9.2 5,7.5',
  '1.5,15.2 5,15.5 8,12.5 9.7,8 9.5,3.5 7.5,.5 4.5,0 1.5,1.5 .2,4.7 1.7,8 5,9.1 8,7.7 9.5,5',
].map(parseLine);

/** How each place turns and lifts its digit. */
const places = [
  { turn: -0.16, lift: 1 },
  { turn: 0.12, lift: -2 },
  { turn: -0.09, lift: 2 },
  { turn: 0.17, lift: -1 },
];

/**
 * Turns the digit round the middle of its box, (5, 8), and enlarges it 2.3 times to about 23 by 37
 * pixels. The middles land at x = 40, 88, 136 and 184. A letter gives no points and so draws
 * nothing.
 */
function placeDigit(digit: string, index: number): Point[] {
  const { turn = 0, lift = 0 } = places[index] ?? {};
  const [cos, sin] = [Math.cos(turn) * 2.3, Math.sin(turn) * 2.3];
  return (digitLines[Number(digit)] ?? []).map(([x, y]) => [
    40 + index * 48 + (x - 5) * cos - (y - 8) * sin,
    36 + lift + (x - 5) * sin + (y - 8) * cos,
  ]);
}

/**
 * Takes the nearest of all pieces of the line. A line without pieces gives Infinity, which callers
 * turn into no ink.
 */
function distanceToLine([x, y]: Point, line: readonly Point[]): number {
  const distances = line.slice(1).map(([endX, endY], index) => {
    const [startX, startY] = line[index] ?? [0, 0];
    const [width, height] = [endX - startX, endY - startY];
    const along = ((x - startX) * width + (y - startY) * height) / (width ** 2 + height ** 2);
    // Keeps the nearest point on the piece itself. For a piece from (0, 0) to (10, 0) and the
    // point (13, 4), `along` is 1.3 and is cut to 1, so the distance is 5, measured from the end.
    const part = Math.min(1, Math.max(0, along));
    return Math.hypot(x - startX - part * width, y - startY - part * height);
  });
  return Math.min(...distances);
}

/** Twice as large as it is shown, for sharp screens. */
export function captchaPicture(digits: string): Buffer {
  const lines = Array.from(digits, placeDigit);
  return inkPng(224, 72, [230, 235, 241], [56, 70, 90], (x, y) => {
    // Only the digit whose middle is nearest is measured: x = 63 belongs to the first, x = 64 to
    // the second. Left of 16 the index is -1, so the margin has no digit.
    const nearest = lines[Math.round((x - 40) / 48)] ?? [];
    const digit = distanceToLine([x, y], nearest);
    const curve = Math.abs(y - 36 - 14 * Math.cos(x / 36));
    // Fades over one pixel to smooth the edge: with a half width of 2.6, ink is full up to 2.1
    // pixels away and gone at 3.1.
    const inkOf = (distance: number, halfWidth: number) =>
      Math.min(1, Math.max(0, halfWidth + 0.5 - distance));
    // The stronger of the two wins; a sum could exceed 1 where the curve crosses a digit.
    return Math.max(inkOf(digit, 2.6), 0.45 * inkOf(curve, 1));
  });
}

export function qrPicture(text: string): Buffer {
  const { data, size } = encode(text, { border: 2 });
  // Rounded up so that each square is a whole number of pixels and stays sharp: a size of 29 gives
  // 10 pixels each and a picture 290 wide.
  const point = Math.ceil(280 / size);
  return inkPng(size * point, size * point, [255, 255, 255], [0, 0, 0], (x, y) =>
    data[Math.floor(y / point)]?.[Math.floor(x / point)] ? 1 : 0,
  );
}

/** D, E, M and O, each as one line of the pen, side by side in a box of 52 by 16. */
const demoLines = [
  '0,0 0,16 4,16 7.5,14.5 9.5,11.5 10,8 9.5,4.5 7.5,1.5 4,0 0,0',
  '22,0 14,0 14,8 21,8 14,8.01 14,16 22,16',
  '26,16 26,0 32,11 38,0 38,16',
  '47,0 50,1 52,4 52.5,8 52,12 50,15 47,16 44,15 42,12 41.5,8 42,4 44,1 47,0',
].map(parseLine);

/** Hills under the word DEMO; `seed` shifts them. */
export function demoPicture(width: number, height: number, seed: number): Buffer {
  // Everything is measured in this unit, so the scene keeps its proportions; it is 1 when the
  // shorter side has 130 pixels.
  const unit = Math.min(width, height) / 130;
  // Worked out once for each column, as the height of a hill depends on x alone.
  const hills = [0.62, 0.73, 0.85].map((top, index) =>
    Array.from({ length: width }, (_, x) => {
      const wave = Math.sin(x / unit / (26 - index * 4) + seed + index * 2.2);
      return top * height + wave * unit * 6;
    }),
  );
  const covered = (depth: number) => Math.min(1, Math.max(0, depth + 0.5));
  return inkPng(width, height, [232, 240, 247], [38, 78, 112], (x, y) => {
    // Moves the pixel into the box of the letters, whose middle (26, 8) lies at half the width and
    // 32% of the height.
    const at: Point = [(x - width / 2) / unit + 26, (y - height * 0.32) / unit + 8];
    // Hills add up where they overlap, to 0.72 at most; with the 0.2 below, the ink stays under 1.
    const land = hills.reduce((ink, hill) => ink + covered(y - (hill[x] ?? 0)) * 0.24, 0);
    const ground = land + (y / height) * 0.2;
    // Away from the word the costly distances are skipped.
    if (Math.abs(at[0] - 26) > 29 || Math.abs(at[1] - 8) > 10) return ground;
    const distance = Math.min(...demoLines.map((line) => distanceToLine(at, line)));
    // The distance is in letter units, so it is multiplied back into pixels before the edge is
    // smoothed.
    return Math.max(ground, covered((0.9 - distance) * unit) * 0.9);
  });
}

interface Shape {
  /** The middle and half the size. */
  at: readonly [x: number, y: number, halfWidth: number, halfHeight: number];
  /**
   * The radius of the rounding, in the units of the box.
   */
  corner: number;
  ink: number;
}

/** A desk with a screen and a lamp over it, from behind to the front, in a box of 120 by 90. */
const deskShapes: Shape[] = [
  { at: [60, 86, 60, 6], corner: 0, ink: 0.2 },
  { at: [33, 71, 2, 16], corner: 0.6, ink: 0.62 },
  { at: [87, 71, 2, 16], corner: 0.6, ink: 0.62 },
  { at: [33, 86.5, 7, 1.2], corner: 1, ink: 0.7 },
  { at: [87, 86.5, 7, 1.2], corner: 1, ink: 0.7 },
  { at: [60, 55.5, 42, 1.7], corner: 0.8, ink: 0.88 },
  { at: [60, 50, 1.6, 4.5], corner: 0.3, ink: 0.7 },
  { at: [60, 53.2, 8, 0.7], corner: 0.6, ink: 0.7 },
  { at: [60, 33, 24, 14], corner: 1.6, ink: 0.92 },
  { at: [60, 33, 22.8, 12.8], corner: 0.8, ink: 0.5 },
  { at: [60, 18, 15, 1.1], corner: 1, ink: 1 },
  { at: [91, 50.3, 3.2, 3.6], corner: 0.8, ink: 0.55 },
  { at: [30, 52.9, 5, 0.9], corner: 0.3, ink: 0.45 },
  { at: [30.6, 51.2, 4.2, 0.8], corner: 0.3, ink: 0.65 },
];

export function deskPicture(): Buffer {
  const unit = 8;
  function coverage({ at: [left, top, width, height], corner }: Shape, x: number, y: number) {
    // Measured from the centre of the rounded corner, so a negative value means that this side
    // does not bend the edge here.
    const outX = Math.abs(x - left) - width + corner;
    const outY = Math.abs(y - top) - height + corner;
    // More than one unit, or eight pixels, outside the coverage is zero anyway, so the root is
    // saved.
    if (outX > corner + 1 || outY > corner + 1) return 0;
    const distance = Math.hypot(Math.max(outX, 0), Math.max(outY, 0)) - corner;
    return Math.min(1, Math.max(0, 0.5 - distance * unit));
  }
  return inkPng(120 * unit, 90 * unit, [247, 249, 252], [24, 52, 88], (pointX, pointY) => {
    const [x, y] = [pointX / unit, pointY / unit];
    // The ground is palest at (60, 40) and darkens outwards to 0.17.
    let ink = 0.17 * Math.min(1, Math.hypot((x - 60) / 52, (y - 40) / 42));
    for (const shape of deskShapes) {
      const part = coverage(shape, x, y);
      // Each shape is painted over what lies behind it, so the order of the list matters: ink 0.1
      // half covered by a shape of 0.92 becomes 0.51.
      ink = ink * (1 - part) + shape.ink * part;
    }
    return ink;
  });
}
