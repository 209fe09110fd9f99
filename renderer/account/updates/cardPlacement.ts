import { dequal } from 'dequal/lite';
import { useLayoutEffect, useState } from 'react';

const LOOK_STEP_MS = 1_500;
const inCorner = { left: 12, bottom: 64, width: 256 };

/** The account panel, where the screen has one. */
export const findAnchor = () => document.querySelector('[data-orvane-notice-anchor]');

/** The card stands above the account panel, or in the window's corner where that has no room. */
function placeAbove(anchor: Element | null): typeof inCorner {
  if (!anchor) return inCorner;
  const { left, top, bottom, width } = anchor.getBoundingClientRect();
  const fits = width > 150 && left >= 0 && top > 180 && bottom <= window.innerHeight + 1;
  return fits ? { left, width, bottom: window.innerHeight - top + 8 } : inCorner;
}

export function useCardPlacement(): typeof inCorner {
  const [placement, setPlacement] = useState(inCorner);
  useLayoutEffect(() => {
    let anchor: Element | null = null;
    const sizes = new ResizeObserver(place);
    function place(): void {
      if (document.hidden) return;
      const found = findAnchor();
      if (found !== anchor) {
        anchor = found;
        sizes.disconnect();
        if (found) sizes.observe(found);
      }
      const wanted = placeAbove(anchor);
      setPlacement((former) => (dequal(former, wanted) ? former : wanted));
    }
    // Nothing tells when the panel comes or goes with a screen.
    const timer = setInterval(place, LOOK_STEP_MS);
    window.addEventListener('resize', place);
    place();
    return () => {
      clearInterval(timer);
      sizes.disconnect();
      window.removeEventListener('resize', place);
    };
  }, []);
  return placement;
}
