/*
 * Draws a native checkbox or radio button through the shared `Check`, bare or inside a label.
 */
import type { ComponentProps, ReactNode } from 'react';
import { classes } from '../classes.ts';

type CheckProps = Omit<ComponentProps<'input'>, 'type' | 'children'> & {
  /** Without a label give an `aria-label`. */
  children?: ReactNode;
};

function Check({
  type,
  className,
  children,
  ...rest
}: CheckProps & { type: 'checkbox' | 'radio' }) {
  const input = <input type={type} data-slot={type} className="ov-check" {...rest} />;
  // The label wraps the input, so a click on the text toggles it without an `id`. Null is not
  // undefined and still gets the label.
  if (children === undefined) return input;
  return (
    <label className={classes('grid grid-cols-[16px_1fr] gap-2 text-sm', className)}>
      {input}
      <span>{children}</span>
    </label>
  );
}

export function Checkbox(props: CheckProps) {
  return <Check type="checkbox" {...props} />;
}

export function Radio(props: CheckProps) {
  return <Check type="radio" {...props} />;
}
