/*
 * Pins down how cropRectangle turns fractions into pixels and what it refuses.
 */
import { expect, test } from 'vitest';
import { cropRectangle } from './screenRegion.ts';

const screen = { width: 4_096, height: 2_304 };

// Edges round outward: 409.6 becomes 409 and 410.01 becomes 411, hence a width of 2.
test.each([
  [
    { left: 0, top: 0, right: 1, bottom: 1 },
    { x: 0, y: 0, ...screen },
  ],
  [
    { left: 0.1, top: 0.5, right: 0.1001, bottom: 0.7 },
    { x: 409, y: 1_152, width: 2, height: 461 },
  ],
])('%j of the screen is %j', (selection, area) => {
  expect(cropRectangle(selection, screen)).toEqual(area);
});

// An empty width, an edge below 0, NaN, and an image without size.
test.each([
  [{ left: 0.5, top: 0, right: 0.5, bottom: 1 }, screen],
  [{ left: -0.1, top: 0, right: 1, bottom: 1 }, screen],
  [{ left: 0, top: NaN, right: 1, bottom: 1 }, screen],
  [
    { left: 0, top: 0, right: 1, bottom: 1 },
    { width: 0, height: 0 },
  ],
])('%j of %j is no region', (selection, size) => {
  expect(() => cropRectangle(selection, size)).toThrow('无效截图区域');
});
