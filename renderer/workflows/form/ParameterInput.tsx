/*
 * Shows one recipe parameter as a row that opens to a small form. The row keeps no state of its
 * own: whether it is open, and what the parameter holds, come from the parent, and each edit goes
 * back up as a partial change under the parameter's key. Which fields appear follows from the
 * parameter itself: an optional one also asks for a default value, and one of type select also
 * asks for its options, one to a line.
 */
import { ChevronDown, ChevronRight, Trash2, TriangleAlert } from 'lucide-react';
import { useId } from 'react';
import type { RecipeParameter } from '../../agent/records/recipes.ts';
import { type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { parameterMessages as texts } from './parameterMessages.ts';
import { TextField } from './TextField.tsx';

/**
 * The type parameter ties the choices, the current value and the callback together, so a picker
 * for input types cannot hand back a requirement.
 */
interface ChoiceProps<Value extends string> {
  label: MessageDescriptor;
  choices: readonly { value: Value; title: MessageDescriptor }[];
  value: Value;
  onChange: (value: Value) => void;
}

/**
 * Indexing into ChoiceProps checks these entries against the record's own type: a value that
 * input_type does not allow fails to compile here.
 */
const inputTypes: ChoiceProps<RecipeParameter['input_type']>['choices'] = [
  { value: 'string', title: texts.typeString },
  { value: 'select', title: texts.typeSelect },
  { value: 'number', title: texts.typeNumber },
  { value: 'boolean', title: texts.typeBoolean },
];
/**
 * Choosing "optional" is what brings up the default value field in the opened row.
 */
const requirements: ChoiceProps<RecipeParameter['requirement']>['choices'] = [
  { value: 'required', title: texts.required },
  { value: 'optional', title: texts.optional },
];

/** A value of another program that is not among the choices stays until another is chosen. */
function Choice<Value extends string>({ label, choices, value, onChange }: ChoiceProps<Value>) {
  const { formatMessage } = useIntl();
  // Despite its name, this is the id of the select; the label points to it through htmlFor.
  const labelId = useId();
  // Decides whether the raw value must be passed on as shownValue. For example, a stored type
  // "date" matches none of the four input types, so the text "date" itself is shown; "number"
  // matches, and its translated title is used.
  const isOffered = choices.some((choice) => choice.value === value);
  return (
    <div className="grid min-w-0 gap-1">
      <label htmlFor={labelId} className="text-sm">
        {formatMessage(label)}
      </label>
      <Select
        id={labelId}
        options={choices.map((choice) => ({
          value: choice.value,
          label: formatMessage(choice.title),
        }))}
        value={value}
        shownValue={isOffered ? undefined : value}
        onValueChange={onChange}
      />
    </div>
  );
}

interface ParameterInputProps {
  parameter: RecipeParameter;
  /** No text of the recipe names the parameter. */
  isUnused: boolean;
  /**
   * Owned by the parent, which can therefore open a row as soon as its parameter is added.
   */
  isExpanded: boolean;
  /**
   * All three callbacks get the parameter's key first, so a parent could share one handler among
   * its rows.
   */
  onToggleExpanded: (key: string) => void;
  onDelete: (key: string) => void;
  /**
   * The changes hold just the edited property, so the receiver has to merge them into the
   * parameter rather than replace it.
   */
  onChange: (key: string, changes: Partial<RecipeParameter>) => void;
}

/** What a recipe asks for before it starts. */
export function ParameterInput(props: ParameterInputProps) {
  const { parameter, isUnused, isExpanded, onToggleExpanded, onDelete } = props;
  const { formatMessage } = useIntl();
  // Links the toggle button to the opened body for assistive technology. The body is rendered only
  // while the row is open.
  const bodyId = useId();
  const { key, description, input_type: type, requirement } = parameter;
  // Each field below sends one property through this. Options are split at line breaks with blank
  // lines kept: "a" followed by Enter becomes ['a', ''], which joins back to the same text, so the
  // new line does not vanish while the user is still typing.
  const change = (changes: Partial<RecipeParameter>) => props.onChange(key, changes);
  // Capitalised because JSX takes a lower-case tag for an HTML element, not for a variable that
  // holds a component.
  const Chevron = isExpanded ? ChevronDown : ChevronRight;
  return (
    <li className="rounded-md border">
      <div className="relative flex h-9 items-center gap-2 px-2">
        <button
          type="button"
          aria-expanded={isExpanded}
          aria-controls={bodyId}
          className="flex min-w-0 items-center gap-2 rounded-sm text-sm after:absolute after:inset-0"
          onClick={() => onToggleExpanded(key)}
        >
          <Chevron className="size-4 shrink-0 text-text-secondary" aria-hidden />
          <code className="truncate font-mono">{key}</code>
        </button>
        {isUnused && (
          <span
            className="relative flex shrink-0 items-center gap-1 text-xs text-text-warning"
            title={formatMessage(texts.unusedWarningTitle)}
          >
            <TriangleAlert className="size-3.5" aria-hidden />
            {formatMessage(texts.unused)}
          </span>
        )}
        <IconButton
          size="sm"
          className="relative ml-auto"
          label={formatMessage(texts.deleteParameter, { key })}
          onClick={() => onDelete(key)}
        >
          <Trash2 aria-hidden />
        </IconButton>
      </div>
      {isExpanded && (
        <div id={bodyId} className="grid gap-3 border-t p-3">
          <TextField
            label={formatMessage(texts.description)}
            hint={formatMessage(texts.descriptionHelp)}
            placeholder={formatMessage(texts.descriptionPlaceholder)}
            value={description}
            onChange={(text) => change({ description: text })}
          />
          <div className="grid grid-cols-2 gap-3">
            <Choice
              label={texts.inputType}
              choices={inputTypes}
              value={type}
              onChange={(chosen) => change({ input_type: chosen })}
            />
            <Choice
              label={texts.requirement}
              choices={requirements}
              value={requirement}
              onChange={(chosen) => change({ requirement: chosen })}
            />
          </div>
          {requirement === 'optional' && (
            <TextField
              label={formatMessage(texts.defaultValue)}
              placeholder={formatMessage(texts.defaultValuePlaceholder)}
              value={parameter.default ?? ''}
              onChange={(text) => change({ default: text })}
            />
          )}
          {type === 'select' && (
            <TextField
              label={formatMessage(texts.optionsLabel)}
              hint={formatMessage(texts.optionsHelp)}
              placeholder={formatMessage(texts.optionsPlaceholder)}
              rows={4}
              value={(parameter.options ?? []).join('\n')}
              onChange={(text) => change({ options: text.split('\n') })}
            />
          )}
        </div>
      )}
    </li>
  );
}
