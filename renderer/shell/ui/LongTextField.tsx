import { type ComponentProps, useId } from 'react';
import { Textarea } from './Input.tsx';

/** A label above a field of several lines. */
export function LongTextField({
  label,
  ...rest
}: ComponentProps<typeof Textarea> & { label: string }) {
  const id = useId();
  return (
    <div className="grid gap-1">
      <label htmlFor={id}>{label}</label>
      <Textarea id={id} {...rest} />
    </div>
  );
}
