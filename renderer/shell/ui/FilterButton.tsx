import type { ReactNode } from 'react';

interface FilterButtonProps {
  isPressed: boolean;
  onClick: () => void;
  children: ReactNode;
}

/** One of a row of buttons that choose what is shown. */
export function FilterButton({ isPressed, onClick, children }: FilterButtonProps) {
  return (
    <button
      type="button"
      aria-pressed={isPressed}
      className="h-7 rounded-md px-2.5 text-sm text-text-secondary tabular-nums hover:bg-background-secondary aria-pressed:bg-background-tertiary aria-pressed:text-text-primary"
      onClick={onClick}
    >
      {children}
    </button>
  );
}
