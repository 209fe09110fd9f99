/*
 * Form rows that pair a label and description with a number input, a switch, a select or a text
 * area. The value comes from the caller and an edit goes straight back through `onChange`; the
 * number field alone holds state of its own, the raw text while it is edited. The text area also
 * reports the loss of focus, so its caller can tell typing from a finished edit.
 */
import { useState } from 'react';
import { Input, Textarea } from '../../shell/ui/Input.tsx';
import { Select, type SelectOption } from '../../shell/ui/Select.tsx';
import { SettingRow, SwitchRow } from '../../shell/ui/SettingRow.tsx';

interface FieldWords {
  label: string;
  description?: string | undefined;
}

interface NumberSettingFieldProps extends FieldWords {
  /**
   * Null and undefined both leave the field empty, so the placeholder shows; 0 appears as 0.
   */
  value: number | null | undefined;
  onChange: (value: number | null) => void;
  placeholder: string;
  min?: number;
  max?: number;
  step?: number;
  /** An empty field leaves the choice to the engine. */
  allowNull?: boolean;
}

/** Answers nothing for a text that is no number. */
function parseNumber(text: string, step: number): number | undefined {
  // With a step of 0.1, "3.7" stays 3.7; with a step of 1 it becomes 3. "1e3" gives 1000 in the
  // first case but 1 in the second, as `parseInt` stops at the letter.
  const value = step < 1 ? Number.parseFloat(text) : Number.parseInt(text, 10);
  return Number.isNaN(value) ? undefined : value;
}

export function NumberSettingField({
  label,
  description,
  value,
  onChange,
  placeholder,
  allowNull = false,
  step = 1,
  ...bounds
}: NumberSettingFieldProps) {
  /** What stands in the field while it is edited: a half-typed number is no value yet. */
  const [text, setText] = useState<string>();
  return (
    <SettingRow
      label={label}
      description={description}
      control={(labelling) => (
        <Input
          {...labelling}
          {...bounds}
          type="number"
          className="h-8 w-32 text-sm tabular-nums"
          step={step}
          placeholder={placeholder}
          value={text ?? value ?? ''}
          onBlur={() => setText(undefined)}
          onChange={({ target }) => {
            // With a step of 0.01, "0.0" on the way to "0.05" parses to 0; showing the text
            // instead of the value keeps the typed zeros in place.
            setText(target.value);
            // An emptied field parses to undefined. Without `allowNull` the caller then hears
            // nothing, and its last value reappears on blur.
            const parsed = parseNumber(target.value, step);
            if (parsed !== undefined) onChange(parsed);
            else if (target.value === '' && allowNull) onChange(null);
          }}
        />
      )}
    />
  );
}

interface ToggleSettingFieldProps extends FieldWords {
  value: boolean;
  onChange: (value: boolean) => void;
}

export function ToggleSettingField({ value, ...rest }: ToggleSettingFieldProps) {
  return <SwitchRow checked={value} {...rest} />;
}

interface SelectSettingFieldProps<Value extends string> extends FieldWords {
  value: Value;
  options: readonly SelectOption<Value>[];
  onChange: (value: Value) => void;
}

export function SelectSettingField<Value extends string>({
  label,
  description,
  value,
  options,
  onChange,
}: SelectSettingFieldProps<Value>) {
  return (
    <SettingRow
      label={label}
      description={description}
      control={
        <Select
          className="h-8 w-40 text-sm"
          aria-label={label}
          value={value}
          options={options}
          onValueChange={onChange}
        />
      }
    />
  );
}

interface TextAreaSettingFieldProps extends FieldWords {
  value: string;
  onChange: (value: string) => void;
  onBlur: () => void;
}

export function TextAreaSettingField({
  label,
  description,
  value,
  onChange,
  onBlur,
}: TextAreaSettingFieldProps) {
  return (
    <SettingRow label={label} description={description}>
      <Textarea
        aria-label={label}
        className="min-h-32 font-mono text-xs"
        spellCheck={false}
        value={value}
        onChange={({ target }) => onChange(target.value)}
        onBlur={onBlur}
      />
    </SettingRow>
  );
}
