import { type RefObject, useEffect, useEffectEvent } from 'react';

/** Calls `onHidden` when the user can no longer see the element, wherever they have gone. */
export function useWhileSeen(element: RefObject<Element | null>, onHidden: () => void): void {
  const hide = useEffectEvent(onHidden);
  useEffect(() => {
    const hideWithWindow = () => {
      if (document.hidden) hide();
    };
    // It may have been hidden before it was there.
    hideWithWindow();
    const observer = new IntersectionObserver((entries) => {
      if (!entries.at(-1)?.isIntersecting) hide();
    });
    observer.observe(element.current!);
    document.addEventListener('visibilitychange', hideWithWindow);
    return () => {
      observer.disconnect();
      document.removeEventListener('visibilitychange', hideWithWindow);
    };
  }, [element]);
}
