import { useLayoutEffect, useRef } from 'react';

/**
 * For a dialog, or a part of one with `tabIndex` -1. A control loses the focus while it is disabled:
 * afterwards it gets it back, or this part if the control is gone. Whoever went elsewhere meanwhile
 * stays there.
 */
export function useFocusKept<Part extends HTMLElement>(busy: boolean) {
  const part = useRef<Part>(null);
  useLayoutEffect(() => {
    if (!busy) return;
    const [focused, element] = [document.activeElement, part.current];
    return () =>
      // Only after this drawing is the control enabled again.
      queueMicrotask(() => {
        if (document.activeElement !== document.body) return;
        if (focused instanceof HTMLElement && focused.isConnected) focused.focus();
        if (element?.isConnected && !element.contains(document.activeElement)) element.focus();
      });
  }, [busy]);
  return part;
}
