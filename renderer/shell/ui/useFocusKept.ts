import { useLayoutEffect, useRef } from 'react';

/**
 * For a dialog, or a part of one with `tabIndex` -1. A control loses the focus while it is disabled:
 * afterwards it gets it back. Where the control has gone, this part gets it. Whoever went elsewhere
 * meanwhile stays there.
 */
export function useFocusKept<Part extends HTMLElement>(busy: boolean) {
  const part = useRef<Part>(null);
  const wasInside = useRef(false);

  useLayoutEffect(() => {
    const { activeElement: active, body } = document;
    if (active !== body) wasInside.current = part.current?.contains(active) === true;
    else if (wasInside.current && !busy) part.current?.focus({ preventScroll: true });
  });

  useLayoutEffect(() => {
    if (!busy) return;
    const [focused, element] = [document.activeElement, part.current];
    return () =>
      // Only after this drawing is the control enabled again.
      queueMicrotask(() => {
        const active = document.activeElement;
        if (active !== document.body && active !== element) return;
        if (focused instanceof HTMLElement && focused.isConnected) focused.focus();
        if (element?.isConnected && !element.contains(document.activeElement)) element.focus();
      });
  }, [busy]);
  return part;
}
