/*
 * Moves the keyboard focus when the display mode changes and keeps it within the slot's element
 * while the mode is fullscreen. One effect does both: it first recovers focus that fell to the
 * body, then, for fullscreen alone, focuses the exit button and adds two document listeners that
 * leave together through one abort signal.
 */
import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { isEscape } from '../../shell/ui/keys.ts';
import type { McpAppDisplayMode } from './displayModes.ts';

const DIALOG = '[role=dialog], [role=alertdialog]';

const isInDialog = ({ target }: Event) => target instanceof Element && target.closest(DIALOG);

/** The keyboard follows an app from mode to mode, and stays with one that covers the window. */
export function useAppFocus(
  slot: RefObject<HTMLElement | null>,
  mode: McpAppDisplayMode,
  leaveFullscreen: () => void,
): void {
  // With the callback outside the dependencies, a new function from the caller does not rerun the
  // effect, which would pull the focus back to the exit button.
  const leave = useEffectEvent(leaveFullscreen);
  const lastMode = useRef(mode);
  useEffect(() => {
    const element = slot.current;
    const focus = (button: string) =>
      element?.querySelector<HTMLElement>(button)?.focus({ preventScroll: true });
    // The button that was pressed is gone.
    if (lastMode.current !== mode && document.activeElement === document.body)
      focus('[data-mode-button]');
    // Stored after the comparison, so the first run finds both equal and takes no focus.
    lastMode.current = mode;
    if (mode !== 'fullscreen' || !element) return;
    focus('[data-exit]');
    const left = new AbortController();
    const onKeyDown = (event: KeyboardEvent) => {
      if (isEscape(event) && !isInDialog(event) && element.checkVisibility()) leave();
    };
    const onFocus = (event: FocusEvent) => {
      const isOutside = event.target instanceof Node && !element.contains(event.target);
      if (isOutside && !document.querySelector(DIALOG)) focus('[data-exit]');
    };
    document.addEventListener('keydown', onKeyDown, { signal: left.signal });
    document.addEventListener('focusin', onFocus, { signal: left.signal });
    return () => left.abort();
  }, [slot, mode]);
}
