/*
 * Draws a form from a flat JSON schema and hands the checked answer to `onSubmit`.
 * `readFormFields` turns the schema into fields once; values and faults are then kept by field key
 * in the state of `JsonSchemaForm`, and the inputs below only show them and report changes. A
 * change stores the value and checks that one field. Submitting checks all fields, then either
 * focuses the first faulty one or passes on what `formAnswer` makes of the values. The rules
 * themselves live in `jsonSchemaForm.ts`; only their wording is here.
 */
import type { ElicitationContentValue } from '@agentclientprotocol/sdk';
import { type FormEvent, useId, useState } from 'react';
import type { JsonObject } from '../../agent/message.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { isComposing } from '../../shell/ui/keys.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Checkbox } from '../../shell/ui/Checkbox.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import {
  checkField,
  type FormFault,
  type FormField,
  type FormValue,
  formAnswer,
  readFormFields,
  readNumber,
} from './jsonSchemaForm.ts';

const jsonSchemaFormMessages = defineMessages({
  submit: { id: 'jsonSchemaForm.submit', defaultMessage: 'Submit' },
  fieldRequired: { id: 'jsonSchemaForm.fieldRequired', defaultMessage: 'This field is required' },
  minLength: { id: 'jsonSchemaForm.minLength', defaultMessage: 'Minimum length is {minLength}' },
  maxLength: { id: 'jsonSchemaForm.maxLength', defaultMessage: 'Maximum length is {maxLength}' },
  minValue: { id: 'jsonSchemaForm.minValue', defaultMessage: 'Minimum value is {minimum}' },
  maxValue: { id: 'jsonSchemaForm.maxValue', defaultMessage: 'Maximum value is {maximum}' },
  selectPlaceholder: { id: 'jsonSchemaForm.selectPlaceholder', defaultMessage: 'Select...' },
  noFields: { id: 'jsonSchemaForm.noFields', defaultMessage: 'No fields to display' },
});

/**
 * Gives a function that words a fault through `formatMessage`: `{ rule: 'minLength', limit: 3 }`
 * reads "Minimum length is 3" in the default wording.
 */
function useFaultText() {
  const { formatMessage } = useIntl();
  return (fault: FormFault | undefined): string | undefined => {
    switch (fault?.rule) {
      case 'fieldRequired':
        return formatMessage(jsonSchemaFormMessages.fieldRequired);
      case 'minLength':
        return formatMessage(jsonSchemaFormMessages.minLength, { minLength: fault.limit });
      case 'maxLength':
        return formatMessage(jsonSchemaFormMessages.maxLength, { maxLength: fault.limit });
      case 'minimum':
        return formatMessage(jsonSchemaFormMessages.minValue, { minimum: fault.limit });
      case 'maximum':
        return formatMessage(jsonSchemaFormMessages.maxValue, { maximum: fault.limit });
      // No fault at all ends here. A rule added to `FormFault` needs its own case above, or its
      // field would be marked without any message.
      case undefined:
        return undefined;
    }
  };
}

interface JsonSchemaFormProps {
  schema: JsonObject;
  onSubmit: (values: Record<string, ElicitationContentValue>) => void;
  submitLabel?: string | undefined;
}

/** A form for a flat JSON schema. */
export function JsonSchemaForm({ schema, onSubmit, submitLabel }: JsonSchemaFormProps) {
  const { formatMessage } = useIntl();
  const faultText = useFaultText();
  const formId = useId();
  // Read on mounting only. A later `schema` prop changes nothing, so a caller that swaps schemas
  // must give the form another `key`.
  const [fields] = useState(() => readFormFields(schema));
  // Each field has its value from the start, so a default nobody touched is part of the answer
  // too.
  const [values, setValues] = useState<Readonly<Record<string, FormValue>>>(() =>
    Object.fromEntries(fields.map(({ key, initial }) => [key, initial])),
  );
  // Empty until the first change or submit: a fresh form does not complain about required fields.
  const [faults, setFaults] = useState<ReadonlyMap<string, FormFault | undefined>>(new Map());

  // Stands below the hooks, which React wants called in every render. Without fields there is no
  // button either, so `onSubmit` is not called.
  if (fields.length === 0) {
    return (
      <p className="text-sm text-text-secondary">
        {formatMessage(jsonSchemaFormMessages.noFields)}
      </p>
    );
  }

  // The prefix keeps two forms apart that have a field of the same name.
  const idOf = (key: string) => `${formId}-${key}`;
  const submit = (event: FormEvent) => {
    // Otherwise the browser would send the form itself and load a page.
    event.preventDefault();
    // Covers untouched fields as well. A field that passes is stored with `undefined`, which
    // clears its earlier message.
    const found = new Map(fields.map((field) => [field.key, checkField(field, values[field.key])]));
    setFaults(found);
    const faulty = fields.find(({ key }) => found.get(key));
    // Relies on the inputs putting the `id` they are given on an element that can take the focus.
    if (faulty) document.getElementById(idOf(faulty.key))?.focus();
    else onSubmit(formAnswer(fields, values));
  };
  return (
    <form noValidate className="grid gap-3" onSubmit={submit}>
      {fields.map((field) => (
        <SchemaField
          key={field.key}
          id={idOf(field.key)}
          field={field}
          value={values[field.key] ?? ''}
          error={faultText(faults.get(field.key))}
          onChange={(value) => {
            setValues({ ...values, [field.key]: value });
            // Checks the `value` just reported, since `values` still holds the old one during this
            // render.
            setFaults(new Map(faults).set(field.key, checkField(field, value)));
          }}
        />
      ))}
      <Button type="submit" size="sm" className="justify-self-start">
        {submitLabel ?? formatMessage(jsonSchemaFormMessages.submit)}
      </Button>
    </form>
  );
}

interface SchemaFieldProps {
  id: string;
  field: FormField;
  value: FormValue;
  error: string | undefined;
  onChange: (value: FormValue) => void;
}

function SchemaField({ id, field, value, error, onChange }: SchemaFieldProps) {
  const { key, kind, isRequired, description } = field;
  // A checkbox shows no error. `checkField` takes `false` for an answer, so even a required box
  // may stay unticked.
  if (kind === 'boolean') {
    return (
      <Checkbox
        id={id}
        checked={value === true}
        onChange={(event) => onChange(event.target.checked)}
      >
        {description ?? key}
      </Checkbox>
    );
  }
  return (
    <Field
      error={error}
      label={
        <>
          {key}
          {isRequired && <span className="text-text-danger"> *</span>}
        </>
      }
    >
      {description && <p className="text-xs text-pretty text-text-tertiary">{description}</p>}
      <SchemaInput id={id} field={field} value={value} onChange={onChange} />
    </Field>
  );
}

function SchemaInput({ id, field, value, onChange }: Omit<SchemaFieldProps, 'error'>) {
  const { formatMessage } = useIntl();
  const { key, kind, isRequired, options, minimum, maximum, minLength, maxLength } = field;
  if (kind === 'choice') {
    // The select works with texts: the options 1 and 2 become '1' and '2', and `formAnswer` finds
    // the original values again.
    const offered = options.map((option) => ({ value: String(option), label: String(option) }));
    // Lets an optional choice be taken back; its empty value counts as left open. A required
    // choice does not offer it.
    const none = { value: '', label: formatMessage(jsonSchemaFormMessages.selectPlaceholder) };
    return (
      <Select
        id={id}
        aria-label={key}
        options={isRequired ? offered : [none, ...offered]}
        value={String(value)}
        onValueChange={onChange}
      />
    );
  }
  const isNumber = kind === 'number' || kind === 'integer';
  // Hints for the browser's own input. The form is `noValidate`, so `checkField` decides whether
  // it can be sent.
  const limits = isNumber
    ? { type: 'number', min: minimum, max: maximum, step: kind === 'integer' ? 1 : 'any' }
    : { type: 'text', minLength, maxLength };
  return (
    <Input
      id={id}
      {...limits}
      value={typeof value === 'boolean' ? String(value) : value}
      onKeyDown={(event) => {
        // The Enter that ends a composition must not send the form.
        if (event.key === 'Enter' && isComposing(event)) event.preventDefault();
      }}
      onChange={({ target }) => onChange(isNumber ? readNumber(kind, target.value) : target.value)}
    />
  );
}
