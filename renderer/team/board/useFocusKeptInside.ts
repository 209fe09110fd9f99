import { useLayoutEffect, useRef } from 'react';

/**
 * For a part of the screen with `tabIndex` -1: when the button that has the keyboard goes, this part
 * gets it, or a smaller one inside it that asks for the same.
 */
export function useFocusKeptInside<Part extends HTMLElement>() {
  const part = useRef<Part>(null);
  useLayoutEffect(() => {
    if (document.activeElement === document.body) part.current?.focus({ preventScroll: true });
  });
  return part;
}
