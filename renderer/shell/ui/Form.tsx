import type { ComponentProps } from 'react';
import { isComposing } from './keys.ts';

export type FormProps = Omit<ComponentProps<'form'>, 'onSubmit'>;

/** A form that says itself what is missing. Enter submits nothing while a word is composed. */
export function Form({
  onSubmit,
  ...rest
}: FormProps & { onSubmit: (form: HTMLFormElement) => void }) {
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys are those of its fields
    <form
      noValidate
      onKeyDown={(event) => {
        if (event.key === 'Enter' && isComposing(event)) event.preventDefault();
      }}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit(event.currentTarget);
      }}
      {...rest}
    />
  );
}
