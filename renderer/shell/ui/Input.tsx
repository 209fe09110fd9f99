import { Input as BaseInput } from '@base-ui/react/input';
import type { ComponentProps } from 'react';
import { classes } from '../classes.ts';

const field =
  'w-full min-w-0 rounded-md border border-border-tertiary bg-background-primary px-3 text-md text-text-primary ' +
  'caret-accent-ink disabled:opacity-50 ' +
  'focus:border-ring-primary focus:shadow-none focus:outline focus:outline-offset-0 focus:outline-ring-primary ' +
  'aria-invalid:border-border-danger aria-invalid:outline-ring-danger data-invalid:border-border-danger';

type InputProps = Omit<
  ComponentProps<'input'>,
  'className' | 'style' | 'value' | 'defaultValue'
> & {
  className?: string | undefined;
  value?: string | number | undefined;
  defaultValue?: string | number | undefined;
};

/** The one-line text field. Inside a `Field` it is tied to the label and the error text. */
export function Input({ className, ...rest }: InputProps) {
  return <BaseInput data-slot="input" className={classes(field, 'h-9', className)} {...rest} />;
}

interface LongestTextProps {
  text: string;
  limit: number;
}

/** Says that a text is too long. `maxLength` would cut what is pasted without a word. */
export function LongestText({ text, limit }: LongestTextProps) {
  if (text.length <= limit) return null;
  const [length, most] = [text.length, limit].map((count) => count.toLocaleString('zh-CN'));
  return (
    <p role="alert" className="text-xs text-text-danger tabular-nums">
      共 {length} 字符，最多 {most} 字符，请删减。
    </p>
  );
}

export function Textarea({ className, ...rest }: ComponentProps<'textarea'>) {
  return (
    <textarea
      data-slot="textarea"
      className={classes(field, 'block min-h-20 resize-y py-2', className)}
      {...rest}
    />
  );
}
