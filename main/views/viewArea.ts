import type { Rectangle } from 'electron';
import { isObject } from '../../shared/jsonObject.ts';

/** The title band stays free, so that the window can always be moved and closed. */
const TITLE_BAND = 48;
const SMALLEST_SIDE = 80;

/** Where a view lies in its window, for the rectangle that the page asks for; null hides it. */
export function viewArea(bounds: unknown, zoom: number, windowSize: number[]): Rectangle | null {
  if (!isObject(bounds)) return null;
  const sides = [bounds['x'], bounds['y'], bounds['width'], bounds['height']];
  if (!sides.every(Number.isFinite)) return null;
  const [left = 0, top = 0, wide = 0, high = 0] = sides.map((side) =>
    Math.round(Number(side) * zoom),
  );
  const [windowWidth = 0, windowHeight = 0] = windowSize;
  const x = Math.max(left, 0);
  const y = Math.max(top, TITLE_BAND);
  const width = Math.min(wide, windowWidth - x);
  const height = Math.min(high, windowHeight - y);
  return width < SMALLEST_SIDE || height < SMALLEST_SIDE ? null : { x, y, width, height };
}
