/*
 * Draws a plain toggle button that keeps no state: the caller passes `isPressed` and changes it in
 * `onClick`. The same value drives `aria-pressed`, and through it the darker background and text.
 */
import type { ReactNode } from 'react';

interface FilterButtonProps {
  isPressed: boolean;
  disabled?: boolean;
  onClick: () => void;
  children: ReactNode;
}

/** One of a row of buttons that choose what is shown. */
export function FilterButton({ isPressed, disabled, onClick, children }: FilterButtonProps) {
  return (
    <button
      type="button"
      aria-pressed={isPressed}
      disabled={disabled}
      className="h-7 rounded-md px-2.5 text-sm text-text-secondary tabular-nums hover:bg-background-secondary disabled:pointer-events-none disabled:opacity-50 aria-pressed:bg-background-tertiary aria-pressed:text-text-primary"
      onClick={onClick}
    >
      {children}
    </button>
  );
}
