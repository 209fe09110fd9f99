import { useLayoutEffect, useRef } from 'react';

/**
 * For a part of the screen with `tabIndex` -1 whose controls are disabled while it is busy: meanwhile
 * it has the keyboard itself, and afterwards the control that had it before.
 */
export function useFocusHeld<Part extends HTMLElement>(isBusy: boolean) {
  const part = useRef<Part>(null);
  useLayoutEffect(() => {
    const [element, focused] = [part.current, document.activeElement];
    if (!isBusy || !element || !(focused instanceof HTMLElement)) return;
    if (element.contains(focused)) element.focus({ preventScroll: true });
    return () =>
      // Only after this drawing is the control enabled again.
      queueMicrotask(() => {
        if (document.activeElement === element) focused.focus({ preventScroll: true });
      });
  }, [isBusy]);
  return part;
}
