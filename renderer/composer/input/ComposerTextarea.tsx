import { type ComponentProps, type Ref, useImperativeHandle, useLayoutEffect, useRef } from 'react';
import { detectTextDirection } from '../../shell/texts/textDirection.ts';
import { classes } from '../../shell/classes.ts';

/** The direction of a long text is read from this many characters. */
const OPENING = 200;

type ComposerTextareaProps = Omit<ComponentProps<'textarea'>, 'value' | 'ref'> & {
  value: string;
  ref?: Ref<HTMLTextAreaElement>;
};

/** The text box of a composer. It grows with its text up to 240 px; a class sets the least height. */
export function ComposerTextarea({ value, ref, className, ...rest }: ComposerTextareaProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(ref, () => field.current!, []);
  // Given to React as `value`, the whole text would be written into the page with every key.
  useLayoutEffect(() => {
    if (field.current && field.current.value !== value) field.current.value = value;
  }, [value]);
  return (
    <textarea
      ref={field}
      rows={1}
      dir={detectTextDirection(value.slice(0, OPENING))}
      className={classes(
        'block field-sizing-content max-h-[min(15rem,32vh)] min-h-[52px] w-full resize-none overflow-y-auto border-0 bg-transparent py-0.5',
        'text-md leading-[22px] text-text-primary caret-accent-ink shadow-none outline-none',
        className,
      )}
      {...rest}
    />
  );
}
