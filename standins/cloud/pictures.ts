import { crc32, deflateSync } from 'node:zlib';
import { encode } from 'uqr';

/** Draws a picture from a function that tells the grey value (0 to 255) of each point. */
function greyPng(width: number, height: number, grey: (x: number, y: number) => number): Buffer {
  const rows = Buffer.alloc((width + 1) * height);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) rows[y * (width + 1) + x + 1] = grey(x, y);
  }
  const size = Buffer.alloc(13);
  size.writeUInt32BE(width, 0);
  size.writeUInt32BE(height, 4);
  size[8] = 8;
  return Buffer.concat([
    Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    pngChunk('IHDR', size),
    pngChunk('IDAT', deflateSync(rows)),
    pngChunk('IEND', Buffer.alloc(0)),
  ]);
}

function pngChunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const chunk = Buffer.alloc(body.length + 8);
  chunk.writeUInt32BE(data.length, 0);
  body.copy(chunk, 4);
  chunk.writeUInt32BE(crc32(body), body.length + 4);
  return chunk;
}

/** Each digit as seven rows of five points. */
const digitRows = [
  '01110 10001 10011 10101 11001 10001 01110',
  '00100 01100 00100 00100 00100 00100 01110',
  '01110 10001 00001 00110 01000 10000 11111',
  '11110 00001 00001 01110 00001 00001 11110',
  '00010 00110 01010 10010 11111 00010 00010',
  '11111 10000 11110 00001 00001 10001 01110',
  '00110 01000 10000 11110 10001 10001 01110',
  '11111 00001 00010 00100 01000 01000 01000',
  '01110 10001 10001 01110 10001 10001 01110',
  '01110 10001 10001 01111 00001 00010 01100',
].map((rows) => rows.split(' '));

export function captchaPicture(digits: string): Buffer {
  const point = 4;
  return greyPng(120, 40, (x, y) => {
    const column = Math.floor((x - 8) / point);
    const digit = Math.floor(column / 7);
    const shift = digit % 2 === 0 ? 4 : 8;
    const row = digitRows[Number(digits[digit])]?.[Math.floor((y - shift) / point)];
    if (column >= 0 && row?.[column % 7] === '1') return 40;
    return (x * 7 + y * 13) % 23 === 0 ? 190 : 245;
  });
}

export function qrPicture(text: string): Buffer {
  const { data, size } = encode(text, { border: 2 });
  const point = Math.ceil(280 / size);
  return greyPng(size * point, size * point, (x, y) =>
    data[Math.floor(y / point)]?.[Math.floor(x / point)] ? 0 : 255,
  );
}
