import { type ComponentProps, useId } from 'react';
import { LongestText, Textarea } from './Input.tsx';

interface LongTextFieldProps extends Omit<ComponentProps<typeof Textarea>, 'maxLength' | 'value'> {
  label: string;
  value: string;
  /** A longer text stays, and the field says that it is too long. */
  limit?: number;
}

export function LongTextField({ label, limit = Infinity, ...rest }: LongTextFieldProps) {
  const id = useId();
  return (
    <div className="grid gap-1">
      <label htmlFor={id}>{label}</label>
      <Textarea id={id} aria-invalid={rest.value.length > limit} {...rest} />
      <LongestText text={rest.value} limit={limit} />
    </div>
  );
}
