/*
 * Draws a text input with a magnifier over its left end. It keeps no text of its own: each change
 * goes to the parent, and the field shows what comes back as `value`.
 */
import { Search } from 'lucide-react';
import { classes } from '../classes.ts';
import { Input } from './Input.tsx';

interface SearchFieldProps {
  /** This is also its accessible name. */
  placeholder: string;
  label?: string;
  value: string;
  /**
   * Gets the whole new text, not the event.
   */
  onChange: (value: string) => void;
  className?: string;
}

/** Narrows down what a page shows while the user types. */
export function SearchField({
  placeholder,
  label = placeholder,
  value,
  onChange,
  className,
}: SearchFieldProps) {
  // The icon ends 6.5 spacing steps from the left (2.5 + 4), and the input's text starts at 8.
  return (
    <div className={classes('relative w-56', className)}>
      <Search
        aria-hidden
        className="absolute top-2 left-2.5 size-4 text-text-secondary"
        strokeWidth={1.75}
      />
      <Input
        aria-label={label}
        placeholder={placeholder}
        className="h-8 pl-8 text-sm text-ellipsis"
        value={value}
        onChange={({ target }) => onChange(target.value)}
      />
    </div>
  );
}
