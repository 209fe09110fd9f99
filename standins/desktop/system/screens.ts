/*
 * Keeps a snapshot of the machine's screens so that questions about them can be answered
 * synchronously. `readScreens` asks the browser once and fills `displays` and `primaryId`, and the
 * methods of `Screen` read only those. Until it has run, `getAllDisplays` gives an empty list and
 * `getPrimaryDisplay` throws. `centredIn` needs no snapshot and works on whatever area it is
 * given.
 */
import { EventEmitter } from 'node:events';
import type { Display, Point, Rectangle } from 'electron';
import type { Chromium } from '../chromium/chromium-process.ts';

type KnownDisplay = Pick<
  Display,
  | 'id'
  | 'label'
  | 'bounds'
  | 'size'
  | 'workArea'
  | 'workAreaSize'
  | 'scaleFactor'
  | 'rotation'
  | 'internal'
  | 'colorDepth'
>;

/** Read once before `ready`, since the questions about them are answered at once. */
let displays: KnownDisplay[] = [];
let primaryId = 0;

export async function readScreens({ browser }: Chromium): Promise<void> {
  const { screenInfos } = await browser.send('Emulation.getScreenInfos');
  displays = screenInfos.map((info) => {
    const { left, top, width, height, availLeft, availTop, availWidth, availHeight } = info;
    return {
      id: Number(info.id),
      label: info.label,
      bounds: { x: left, y: top, width, height },
      size: { width, height },
      workArea: { x: availLeft, y: availTop, width: availWidth, height: availHeight },
      workAreaSize: { width: availWidth, height: availHeight },
      scaleFactor: info.devicePixelRatio,
      rotation: info.orientation.angle,
      internal: info.isInternal,
      colorDepth: info.colorDepth,
    };
  });
  // When no screen is marked as primary, the first one in the browser's order takes that role.
  primaryId = Number(screenInfos.find(({ isPrimary }) => isPrimary)?.id ?? displays[0]?.id);
}

/**
 * The distance is 0 for a point inside the rectangle or on its edge. For bounds of 1920 by 1080 at
 * 0,0 the point 2000,500 gives 80 beside and 0 above, so 80.
 */
function distance({ x, y, width, height }: Rectangle, point: Point): number {
  const beside = Math.max(x - point.x, 0, point.x - (x + width));
  const above = Math.max(y - point.y, 0, point.y - (y + height));
  return Math.hypot(beside, above);
}

export function centredIn(
  area: Rectangle,
  { width, height }: { width: number; height: number },
): Rectangle {
  // A width of 460 in an area 1920 wide starting at 0 gives x = 730. The lower limit of 0 lets a
  // window larger than its area begin at the area's corner, not before it.
  const x = Math.round(area.x + Math.max(0, area.width - width) / 2);
  const y = Math.round(area.y + Math.max(0, area.height - height) / 2);
  return { x, y, width, height };
}

class Screen extends EventEmitter {
  getAllDisplays() {
    return [...displays];
  }

  getPrimaryDisplay() {
    const display = displays.find(({ id }) => id === primaryId);
    if (!display) throw new Error('The screen module can only be used after app is ready');
    return display;
  }

  getDisplayNearestPoint(point: Point) {
    // `toSorted` leaves the shared list in its order, and among equally near displays the earlier
    // one wins.
    const nearest = displays.toSorted(
      (a, b) => distance(a.bounds, point) - distance(b.bounds, point),
    );
    return nearest[0] ?? this.getPrimaryDisplay();
  }

  getDisplayMatching({ x, y, width, height }: Rectangle) {
    // The centre of the rectangle decides, not the size of the overlap.
    return this.getDisplayNearestPoint({ x: x + width / 2, y: y + height / 2 });
  }
}

export const screen = new Screen();
