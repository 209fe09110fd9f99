/**
 * Draws the two sheets of faces. Run it by hand after a change to a face, and commit the pictures:
 *
 *     node tools/run.mjs portraits/draw
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import { chromium, type Page } from '@playwright/test';
import { employees } from './employees.ts';
import { filmCrew } from './filmCrew.ts';

const CELL = 128;
const MOST_COLOURS = 256;
const folder = join(import.meta.dirname, '..', '..', 'renderer', 'team');

interface Sheet {
  name: string;
  portraits: readonly string[];
  columns: number;
  rows: number;
}

function sheetSvg({ portraits, columns, rows }: Sheet): string {
  const cells = portraits.map((portrait, index) => {
    const x = (index % columns) * CELL;
    const y = Math.floor(index / columns) * CELL;
    return `<svg x="${x}" y="${y}" width="${CELL}" height="${CELL}">${portrait}</svg>`;
  });
  const [width, height] = [columns * CELL, rows * CELL];
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="#fff"/>${cells.join('')}</svg>`;
}

/** One number for each pixel: red, green and blue. */
async function drawPixels(page: Page, svg: string): Promise<number[]> {
  return page.evaluate(async (source) => {
    const image = new Image();
    image.src = `data:image/svg+xml,${encodeURIComponent(source)}`;
    await image.decode();
    const context = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
    context.drawImage(image, 0, 0);
    const { data } = context.getImageData(0, 0, image.width, image.height);
    return Array.from({ length: data.length / 4 }, (_, index) => {
      const [red = 0, green = 0, blue = 0] = data.subarray(index * 4);
      return (red << 16) | (green << 8) | blue;
    });
  }, svg);
}

function distance(one: number, other: number): number {
  const red = (one >> 16) - (other >> 16);
  const green = ((one >> 8) & 255) - ((other >> 8) & 255);
  const blue = (one & 255) - (other & 255);
  return 2 * red * red + 4 * green * green + 3 * blue * blue;
}

/** The commonest colours that differ enough from each other: the flat areas keep theirs exactly. */
function choosePalette(pixels: readonly number[]): number[] {
  const counts = new Map<number, number>();
  for (const colour of pixels) counts.set(colour, (counts.get(colour) ?? 0) + 1);
  const colours = [...counts].toSorted((one, other) => other[1] - one[1]).map(([colour]) => colour);
  for (let least = 50; ; least *= 1.2) {
    const palette: number[] = [];
    for (const colour of colours) {
      if (palette.every((chosen) => distance(chosen, colour) > least)) palette.push(colour);
      if (palette.length > MOST_COLOURS) break;
    }
    if (palette.length <= MOST_COLOURS) return palette;
  }
}

function nearestIndex(palette: readonly number[], colour: number): number {
  const distances = palette.map((chosen) => distance(chosen, colour));
  return distances.indexOf(Math.min(...distances));
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  check.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, check]);
}

function encodePng(pixels: readonly number[], width: number): Buffer {
  const palette = choosePalette(pixels);
  const indexes = new Map(
    [...new Set(pixels)].map((colour) => [colour, nearestIndex(palette, colour)]),
  );
  const height = pixels.length / width;
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // Eight bits for each pixel, which name a colour of the palette.
  header.set([8, 3], 8);
  // Each line begins with the number of its filter: none.
  const lines = Buffer.alloc((width + 1) * height);
  pixels.forEach((colour, index) => {
    lines[index + Math.floor(index / width) + 1] = indexes.get(colour)!;
  });
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('PLTE', Buffer.from(palette.flatMap((c) => [c >> 16, (c >> 8) & 255, c & 255]))),
    chunk('IDAT', deflateSync(lines, { level: 9 })),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

const executablePath =
  process.env['CHROMIUM'] ?? execFileSync('which', ['chromium'], { encoding: 'utf8' }).trim();
const browser = await chromium.launch({ executablePath });
const page = await browser.newPage();
for (const sheet of [
  { name: 'employee-portraits.png', portraits: employees, columns: 5, rows: 4 },
  { name: 'film-portraits.png', portraits: filmCrew, columns: 4, rows: 3 },
]) {
  const picture = encodePng(await drawPixels(page, sheetSvg(sheet)), sheet.columns * CELL);
  writeFileSync(join(folder, sheet.name), picture);
  console.log(`${sheet.name}: ${Math.round(picture.length / 1_000)} kB`);
}
await browser.close();
process.exit(0);
