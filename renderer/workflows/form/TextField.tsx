/*
 * Renders a labelled text field, either one line or a text area, and offers a key handler for
 * inputs that add something on Enter. The field is controlled: the caller holds the value, and
 * each edit goes back to it as plain text, not as an event.
 */
import { type KeyboardEvent, type ReactNode, useId } from 'react';
import { classes } from '../../shell/classes.ts';
import { Input, Textarea } from '../../shell/ui/Input.tsx';
import { isEnter } from '../../shell/ui/keys.ts';

interface TextFieldProps {
  label: string;
  hint?: string | undefined;
  required?: boolean;
  /** Stands at the right of the label. */
  action?: ReactNode;
  value: string;
  onChange: (value: string) => void;
  placeholder?: string | undefined;
  /** The height of a text area; without it the field has one line. */
  rows?: number;
  isCode?: boolean;
  onBlur?: () => void;
}

export function TextField(props: TextFieldProps) {
  const { label, hint, required = false, action, value, onChange, rows, isCode, ...rest } = props;
  const id = useId();
  // What both kinds of control share. Only placeholder and onBlur are left in rest; onChange is
  // kept out because the caller expects a string. aria-required announces the need but does not
  // make the browser hold back a submit.
  const field = {
    id,
    value,
    'aria-required': required,
    'aria-describedby': hint && `${id}-hint`,
    className: classes(isCode && 'font-mono text-sm'),
    spellCheck: !isCode,
    ...rest,
  };
  return (
    <div className="grid content-start gap-1">
      <div className="flex items-end justify-between gap-2">
        <label htmlFor={id} className="text-sm">
          {label}
          {required && (
            <span aria-hidden className="text-text-danger">
              {' *'}
            </span>
          )}
        </label>
        {action}
      </div>
      {rows ? (
        <Textarea rows={rows} {...field} onChange={({ target }) => onChange(target.value)} />
      ) : (
        <Input {...field} onChange={({ target }) => onChange(target.value)} />
      )}
      {hint && (
        <p id={`${id}-hint`} className="text-xs text-pretty text-text-tertiary">
          {hint}
        </p>
      )}
    </div>
  );
}

/** Has Enter press the button that belongs to the field. */
export function onEnter(add: () => void) {
  return (event: KeyboardEvent) => {
    if (!isEnter(event)) return;
    // Keeps a surrounding form from being submitted by the same key press.
    event.preventDefault();
    add();
  };
}
