import { type RefObject, useEffect, useEffectEvent } from 'react';
import { followDialogs, isCovered } from './openDialogs.ts';

/** Calls `onHidden` when the user can no longer see the element, wherever they have gone. */
export function useWhileSeen(element: RefObject<Element | null>, onHidden: () => void): void {
  const hide = useEffectEvent(onHidden);
  useEffect(() => {
    const hideIfCovered = () => {
      if (document.hidden || isCovered(element.current!)) hide();
    };
    // It may have been hidden before it was there.
    hideIfCovered();
    const observer = new IntersectionObserver((entries) => {
      if (!entries.at(-1)?.isIntersecting) hide();
    });
    observer.observe(element.current!);
    document.addEventListener('visibilitychange', hideIfCovered);
    const stopFollowing = followDialogs(hideIfCovered);
    return () => {
      stopFollowing();
      observer.disconnect();
      document.removeEventListener('visibilitychange', hideIfCovered);
    };
  }, [element]);
}
