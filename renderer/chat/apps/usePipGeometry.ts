/*
 * Holds the floating panel's position and size while it is active and turns pointer and key events
 * into new ones. Dragging and arrow keys both go through `shift`, which clamps to the window and
 * remembers the result for the session. A change of the window's size clamps what is shown without
 * touching that memory.
 */
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import {
  clampPipGeometry,
  defaultPipGeometry,
  movePipGeometry,
  type PipGeometry,
  type PipHandle,
  resizePipGeometry,
} from './pipGeometry.ts';

const STEP = 8;
const LONG_STEP = 32;
const arrows: Record<string, [number, number]> = {
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
};

const pipGeometryBySession = new Map<string | null, PipGeometry>();

export type PipControls = ReturnType<typeof usePipGeometry>;

/** Where an app floats. It begins where the last one of its session was left. */
export function usePipGeometry(active: boolean, sessionId: string | null) {
  const [own, setOwn] = useState<PipGeometry>();
  const drag = useRef<{ x: number; y: number; from: PipGeometry }>(null);
  // `own` is set exactly while the panel is active. Setting state during render is fine here
  // because the condition no longer holds in the next pass; without it React would loop.
  if (active !== (own !== undefined)) {
    const last = pipGeometryBySession.get(sessionId) ?? defaultPipGeometry;
    setOwn(active ? clampPipGeometry(last, window) : undefined);
  }
  const geometry = own ?? defaultPipGeometry;

  useEffect(() => {
    if (!active) return;
    const fit = () => setOwn((shown) => shown && clampPipGeometry(shown, window));
    window.addEventListener('resize', fit);
    return () => window.removeEventListener('resize', fit);
  }, [active]);

  /** The listeners of a resize handle, or of the title bar when no handle is named. */
  function handlersOf(handle?: PipHandle) {
    function shift(from: PipGeometry, dx: number, dy: number) {
      const next = handle
        ? resizePipGeometry(from, dx, dy, window, handle)
        : movePipGeometry(from, dx, dy, window);
      // Only moves by the user are stored, so a panel that a small window squeezed gets its former
      // place back when it opens again in a large one.
      pipGeometryBySession.set(sessionId, next);
      setOwn(next);
    }
    return {
      onPointerDown(event: PointerEvent) {
        if (event.button !== 0) return;
        event.preventDefault();
        event.currentTarget.setPointerCapture(event.pointerId);
        // Each move is reckoned from this start, not from the last step. A pointer that runs 50
        // pixels past the limit has to come back those 50 before the panel follows.
        drag.current = { x: event.clientX, y: event.clientY, from: geometry };
      },
      onPointerMove({ clientX, clientY }: PointerEvent) {
        const start = drag.current;
        if (start) shift(start.from, clientX - start.x, clientY - start.y);
      },
      // The pointer is also lost when its button is let go.
      onLostPointerCapture() {
        drag.current = null;
      },
      onKeyDown(event: KeyboardEvent) {
        const arrow = arrows[event.key];
        if (!arrow) return;
        event.preventDefault();
        // Shift with the left arrow on the `left` handle gives a `dx` of -32, which widens a panel
        // of 400 to 432 if there is room; on the title bar it moves the panel 32 to the left.
        const step = event.shiftKey ? LONG_STEP : STEP;
        shift(geometry, arrow[0] * step, arrow[1] * step);
      },
    };
  }
  return { geometry, handlersOf };
}
