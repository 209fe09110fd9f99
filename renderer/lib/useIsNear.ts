import { type RefCallback, useCallback, useState } from 'react';

const MARGIN = '400px';

/** True from when the element that gets the reference has first come near the screen. */
export function useIsNear(): [RefCallback<Element>, boolean] {
  const [isNear, setNear] = useState(false);
  const watch = useCallback(
    (element: Element | null) => {
      if (!element || isNear) return;
      // The second margin is for the scrolling areas between the element and the window.
      const margins = { rootMargin: MARGIN, scrollMargin: MARGIN };
      const observer = new IntersectionObserver((entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) setNear(true);
      }, margins);
      observer.observe(element);
      return () => observer.disconnect();
    },
    [isNear],
  );
  return [watch, isNear];
}
