import { dequal } from 'dequal';
import { type RefObject, useEffect, useRef } from 'react';
import type { ViewBounds } from '../../../shared/embeddedViews.ts';
import { Overlays } from './overlays.ts';

type Report = (bounds: ViewBounds | null) => void;

const ATTRIBUTES =
  'hidden role style class aria-hidden open data-state data-open data-closed'.split(' ');
const EVENTS = ['resize', 'transitionend', 'animationend'];

function followBounds(placeholder: Element, report: Report): () => void {
  const overlays = new Overlays();
  let last: ViewBounds | null | undefined;
  let frame = 0;

  function measure() {
    cancelAnimationFrame(frame);
    frame = 0;
    const box = placeholder.getBoundingClientRect();
    const { x, y, width, height } = box;
    const bounds = width > 0 && height > 0 && !overlays.cover(box) ? { x, y, width, height } : null;
    if (dequal(bounds, last)) return;
    last = bounds;
    report(bounds);
  }
  // Measuring at each change, not once a frame, would lay the page out each time.
  const schedule = () => void (frame ||= requestAnimationFrame(measure));

  const sizes = new ResizeObserver(measure);
  const changes = new MutationObserver((records) => {
    for (const record of records) overlays.note(record);
    schedule();
  });
  sizes.observe(placeholder);
  changes.observe(document.body, { subtree: true, childList: true, attributeFilter: ATTRIBUTES });
  for (const name of EVENTS) window.addEventListener(name, schedule, true);
  measure();
  return () => {
    cancelAnimationFrame(frame);
    sizes.disconnect();
    changes.disconnect();
    for (const name of EVENTS) window.removeEventListener(name, schedule, true);
  };
}

/**
 * Reports where a native view belongs: over the element that gets the returned reference, or
 * nowhere while that is covered or not `enabled`. `view` names the view; each new one is told anew.
 */
export function useNativeViewBounds(
  view: string | undefined,
  enabled: boolean,
  report: Report,
): RefObject<HTMLDivElement | null> {
  const placeholder = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (view === undefined) return undefined;
    if (enabled && placeholder.current) return followBounds(placeholder.current, report);
    report(null);
    return undefined;
  }, [view, enabled, report]);
  return placeholder;
}
