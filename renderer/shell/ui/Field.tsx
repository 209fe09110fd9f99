import { Field as BaseField } from '@base-ui/react/field';
import type { ReactNode } from 'react';
import { classes } from '../classes.ts';

interface FieldProps {
  label: ReactNode;
  hint?: ReactNode;
  /** Marks the input as invalid and stands below it. */
  error?: string | undefined;
  className?: string;
  children: ReactNode;
}

/** A label above an `Input`, with a hint or an error text below it. */
export function Field({ label, hint, error, className, children }: FieldProps) {
  return (
    <BaseField.Root
      data-slot="field"
      invalid={Boolean(error)}
      className={classes('grid content-start gap-1', className)}
    >
      <BaseField.Label className="text-sm">{label}</BaseField.Label>
      {children}
      {error ? (
        <BaseField.Error match className="text-xs text-text-danger" role="alert">
          {error}
        </BaseField.Error>
      ) : (
        hint && (
          <BaseField.Description className="text-xs text-pretty text-text-tertiary">
            {hint}
          </BaseField.Description>
        )
      )}
    </BaseField.Root>
  );
}
