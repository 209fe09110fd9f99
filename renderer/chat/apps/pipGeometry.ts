/** `x` and `y` tell how far the lower right corner of the panel is from its home point. */
export interface PipGeometry {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

interface WindowSize {
  readonly innerWidth: number;
  readonly innerHeight: number;
}

/** The panel begins with this size and never gets smaller. */
export const defaultPipGeometry: PipGeometry = { x: 0, y: 0, width: 400, height: 300 };
/** How far the home point is from the window's edges. */
export const pipHome = { right: 16, bottom: 140 };
/** The panel stays out of these margins of the window; its title bar is in the upper one. */
const pipMargins = { top: 44, right: 12, bottom: 12, left: 12 };

export const pipHandles = [
  'top',
  'right',
  'bottom',
  'left',
  'top-left',
  'top-right',
  'bottom-left',
  'bottom-right',
] as const;
export type PipHandle = (typeof pipHandles)[number];

/** Where `high` is below `low`, `low` holds. */
const within = (value: number, low: number, high: number) => Math.max(low, Math.min(high, value));
const offsetWithin = (value: number, low: number, high: number) =>
  low > high ? 0 : within(value, low, high);

export function clampPipGeometry(
  geometry: PipGeometry,
  { innerWidth, innerHeight }: WindowSize,
): PipGeometry {
  const { top, right, bottom, left } = pipMargins;
  const width = within(geometry.width, defaultPipGeometry.width, innerWidth - left - right);
  const height = within(geometry.height, defaultPipGeometry.height, innerHeight - top - bottom);
  return {
    x: offsetWithin(geometry.x, width + left + pipHome.right - innerWidth, pipHome.right - right),
    y: offsetWithin(
      geometry.y,
      height + top + pipHome.bottom - innerHeight,
      pipHome.bottom - bottom,
    ),
    width,
    height,
  };
}

export function movePipGeometry(
  geometry: PipGeometry,
  dx: number,
  dy: number,
  size: WindowSize,
): PipGeometry {
  return clampPipGeometry({ ...geometry, x: geometry.x + dx, y: geometry.y + dy }, size);
}

/** The edges that `handle` does not name stay where they are. */
export function resizePipGeometry(
  geometry: PipGeometry,
  dx: number,
  dy: number,
  size: WindowSize,
  handle: PipHandle,
): PipGeometry {
  let { x, y, width, height } = geometry;
  const right = size.innerWidth - pipHome.right + x;
  const bottom = size.innerHeight - pipHome.bottom + y;
  const least = defaultPipGeometry;
  if (handle.includes('left')) width = within(width - dx, least.width, right - pipMargins.left);
  if (handle.includes('top')) height = within(height - dy, least.height, bottom - pipMargins.top);
  if (handle.includes('right')) {
    width = within(width + dx, least.width, size.innerWidth - pipMargins.right - (right - width));
    x += width - geometry.width;
  }
  if (handle.includes('bottom')) {
    height = within(
      height + dy,
      least.height,
      size.innerHeight - pipMargins.bottom - (bottom - height),
    );
    y += height - geometry.height;
  }
  return clampPipGeometry({ x, y, width, height }, size);
}
