/*
 * Renders a form from a list of field descriptions and hands over the trimmed values once all are
 * filled in. The inputs are uncontrolled: their text lives in the page, is read through the form
 * when needed, and React state holds only which field is missing and whether anything was typed.
 * The latter is reported as unsaved `CREDENTIALS`, the name under which others ask before closing
 * the form.
 */
import { type ReactNode, useState } from 'react';
import { CREDENTIALS, useFormEdits } from '../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input, Textarea } from '../../shell/ui/Input.tsx';
import { BusySpinner } from '../../shell/ui/Spinner.tsx';

export interface CredentialField<Name extends string> {
  name: Name;
  label: string;
  maxLength: number;
  /** What is secret is emptied when it is sent; no view holds it in its state. */
  kind?: 'secret' | 'secret lines' | 'digits' | 'number from 1';
  /**
   * Serves as the default of the input and as the text against which edits are measured; a missing
   * one counts as empty.
   */
  initialValue?: string | undefined;
}

interface CredentialsFormProps<Name extends string> {
  fields: readonly CredentialField<Name>[];
  busy: boolean;
  submitLabel: string;
  /** Gets the trimmed texts, none of them empty. */
  onSubmit: (values: Record<Name, string>) => void;
  /** Further buttons beside the one that submits. */
  children?: ReactNode;
}

/**
 * Spread last onto the input, so these win over its general attributes; a field without a `kind`
 * gets none of them. Whatever the kind, the value is submitted as text.
 */
const controlAttributes = {
  secret: { type: 'password' },
  'secret lines': { render: <Textarea rows={4} />, className: 'h-auto font-mono text-xs' },
  digits: { inputMode: 'numeric' },
  'number from 1': { type: 'number', min: 1 },
} as const;

/** What somebody enters to connect an account; all of it is needed. */
export function CredentialsForm<Name extends string>({
  fields,
  busy,
  submitLabel,
  onSubmit,
  children,
}: CredentialsFormProps<Name>) {
  const [missing, setMissing] = useState<Name>();
  const [isTyped, setTyped] = useState(false);
  useFormEdits(CREDENTIALS, isTyped);

  // Looks a control up by its `name`, so the names within one form must be unique; with
  // duplicates, `namedItem` would return a list and not a control.
  const controlIn = (form: HTMLFormElement, name: Name) =>
    form.elements.namedItem(name) as HTMLInputElement | HTMLTextAreaElement;

  // Compares all fields with their initial texts, so typing something and taking it back counts as
  // unedited again. The texts are not trimmed here: an added space is an edit.
  const look = (form: HTMLFormElement) =>
    setTyped(
      fields.some(({ name, initialValue = '' }) => controlIn(form, name).value !== initialValue),
    );

  // The order matters: values are read before the secrets are emptied, and nothing is emptied
  // unless every field is filled. If the first of two fields holds only spaces, it trims to an
  // empty text, gets the error and the focus, and a secret typed in the second stays.
  function submit(form: HTMLFormElement): void {
    if (busy) return;
    const controlOf = (name: Name) => controlIn(form, name);
    const entries = fields.map(({ name }) => [name, controlOf(name).value.trim()] as const);
    const empty = entries.find(([, value]) => !value)?.[0];
    // Also clears the previous error when nothing is missing, since `empty` is then undefined.
    // Only the first empty field is marked at a time.
    setMissing(empty);
    if (empty) return controlOf(empty).focus();
    for (const { name, kind } of fields) {
      if (kind === 'secret' || kind === 'secret lines') controlOf(name).value = '';
    }
    // Emptying a control from code fires no change event, so `look` does not run and the flag is
    // reset by hand. Fields that are not secret keep their text but count as edited only after the
    // next change.
    setTyped(false);
    onSubmit(Object.fromEntries(entries) as Record<Name, string>);
  }

  return (
    <Form
      className="grid gap-3"
      autoComplete="off"
      onSubmit={submit}
      onChange={({ currentTarget }) => look(currentTarget)}
    >
      {fields.map(({ name, label, maxLength, kind, initialValue }) => (
        <Field key={name} label={label} error={missing === name ? `请填写${label}。` : undefined}>
          <Input
            name={name}
            required
            maxLength={maxLength}
            autoComplete="off"
            spellCheck={false}
            disabled={busy}
            defaultValue={initialValue}
            {...(kind && controlAttributes[kind])}
          />
        </Field>
      ))}
      <div className="flex flex-wrap gap-2">
        <Button type="submit" size="sm" disabled={busy}>
          {submitLabel}
        </Button>
        {children}
        <BusySpinner busy={busy} />
      </div>
    </Form>
  );
}
