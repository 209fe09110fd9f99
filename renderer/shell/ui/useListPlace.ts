import { type RefObject, useLayoutEffect } from 'react';
import { flushSync } from 'react-dom';

/**
 * For a long list that draws only what is near the window. Calls `look`, which must keep its identity,
 * with the list's place on the screen at first and whenever that may have changed.
 */
export function useListPlace(
  list: RefObject<HTMLElement | null>,
  look: (place: DOMRect) => void,
): void {
  // What stands above the list may have changed with any drawing.
  useLayoutEffect(() => {
    if (list.current) look(list.current.getBoundingClientRect());
  });
  useLayoutEffect(() => {
    const lookAgain = () => list.current && look(list.current.getBoundingClientRect());
    const follow = ({ target }: Event) => {
      const hadFocus = list.current?.contains(document.activeElement);
      // The rows must come with this frame: an empty place would be seen until the next one.
      flushSync(lookAgain);
      // Keys go on scrolling when the item with the focus is out of sight.
      if (hadFocus && document.activeElement === document.body && target instanceof HTMLElement) {
        target.focus({ preventScroll: true });
      }
    };
    const observer = new ResizeObserver(lookAgain);
    if (list.current) observer.observe(list.current);
    document.addEventListener('scroll', follow, { capture: true, passive: true });
    return () => {
      observer.disconnect();
      document.removeEventListener('scroll', follow, { capture: true });
    };
  }, [list, look]);
}
