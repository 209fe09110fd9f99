/*
 * Checks how `viewArea` scales, clamps or refuses bounds in a window of 1280 by 800.
 */
import { expect, test } from 'vitest';
import { viewArea } from './viewArea.ts';

const box = (x: unknown, y: number, width: number, height: number) => ({ x, y, width, height });

// First row: 600 high at zoom 1.25 is 750, but below 125 only 675 are left.
test.each([
  [box(100, 100, 800, 600), 1.25, box(125, 125, 1000, 675)],
  [box(-5, 10, 2000, 100), 1, box(0, 48, 1280, 100)],
  [box(0, 100, 158, 600), 0.5, null],
  [box(1201, 100, 400, 600), 1, null],
  [box(Number.NaN, 100, 400, 600), 1, null],
  [box('1', 100, 400, 600), 1, null],
  [null, 1, null],
])('%j at zoom %d lies at %j', (bounds, zoom, area) => {
  expect(viewArea(bounds, zoom, [1280, 800])).toEqual(area);
});
