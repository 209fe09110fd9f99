/*
 * Asks for a recipe's parameters in a dialog that a click outside does not close. Typed values are
 * kept as strings in one map, which each field reads by its key and replaces on change. Submitting
 * checks the whole map and either hands the values on or marks the faulty fields and moves the
 * focus to the first. Cancel swaps the form for a question whether to go back or give up, unless
 * there are no parameters to lose.
 */
import { type FormEvent, useId, useState } from 'react';
import type { RecipeParameter } from '../../agent/records/recipes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { isComposing } from '../../shell/ui/keys.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Dialog, DialogContent, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import {
  checkParameters,
  initialParameterValues,
  isRequiredParameter,
  parameterLabel,
  type ParameterValues,
} from './recipeParameters.ts';

const parameterInputModalMessages = defineMessages({
  cancelRecipeSetup: {
    id: 'parameterInputModal.cancelRecipeSetup',
    defaultMessage: 'Cancel Recipe Setup',
  },
  whatToDo: { id: 'parameterInputModal.whatToDo', defaultMessage: 'What would you like to do?' },
  backToForm: { id: 'parameterInputModal.backToForm', defaultMessage: 'Back to Parameter Form' },
  startNewChat: {
    id: 'parameterInputModal.startNewChat',
    defaultMessage: 'Start New Chat (No Recipe)',
  },
  recipeParameters: {
    id: 'parameterInputModal.recipeParameters',
    defaultMessage: 'Recipe Parameters',
  },
  selectOption: { id: 'parameterInputModal.selectOption', defaultMessage: 'Select an option...' },
  select: { id: 'parameterInputModal.select', defaultMessage: 'Select...' },
  true: { id: 'parameterInputModal.true', defaultMessage: 'True' },
  false: { id: 'parameterInputModal.false', defaultMessage: 'False' },
  enterValue: {
    id: 'parameterInputModal.enterValue',
    defaultMessage: 'Enter value for {key}...',
  },
  cancel: { id: 'parameterInputModal.cancel', defaultMessage: 'Cancel' },
  startRecipe: { id: 'parameterInputModal.startRecipe', defaultMessage: 'Start Recipe' },
});

interface RecipeParameterFormProps {
  parameters: readonly RecipeParameter[];
  /** Read once, so that nothing typed is lost when they change. */
  initialValues?: ParameterValues | undefined;
  /**
   * Called only when the check finds no errors. Numbers and booleans arrive as strings too, such
   * as '42' or 'true'.
   */
  onSubmit: (values: Record<string, string>) => void;
  /** The user gives the recipe up. */
  onClose: () => void;
}

/** Takes over from the pressed button, or the keyboard would stand nowhere. */
const takeFocus = (button: HTMLButtonElement | null) => button?.focus();

export function RecipeParameterForm({
  parameters,
  initialValues,
  onSubmit,
  onClose,
}: RecipeParameterFormProps) {
  const { formatMessage } = useIntl();
  const formId = useId();
  // Kept here and not in the fields, because the question about leaving unmounts the form; on the
  // way back the fields are filled from this map again.
  const [values, setValues] = useState<ReadonlyMap<string, string>>(() =>
    initialParameterValues(parameters, initialValues),
  );
  // Replaced as a whole at each submit, so a message stays beside its field while the user
  // corrects it, until the next attempt.
  const [errors, setErrors] = useState<ReadonlyMap<string, string>>(new Map());
  // Has three states: undefined at first, true while the question is shown, false after coming
  // back. Only false moves the focus to Cancel, so the form does not open with the focus there.
  const [isLeaving, setIsLeaving] = useState<boolean>();
  // The prefix from useId keeps a parameter key from clashing with other ids on the page. Fields
  // and the focus after a failed check must both use this function.
  const idOf = (key: string) => `${formId}-${key}`;

  const submit = (event: FormEvent) => {
    // Stops the browser from sending the form itself, which would load the page anew.
    event.preventDefault();
    const found = checkParameters(parameters, values);
    setErrors(found);
    // A Map keeps insertion order, so this is the first error that checkParameters recorded; with
    // an empty map it is undefined and the values go out.
    const [faulty] = found.keys();
    if (faulty === undefined) onSubmit(Object.fromEntries(values));
    else document.getElementById(idOf(faulty))?.focus();
  };
  return (
    <Dialog open disablePointerDismissal>
      <DialogContent
        showCloseButton={false}
        overlayClassName="backdrop-blur-sm duration-200"
        className="flex max-h-[90vh] flex-col gap-0 overflow-hidden p-0 duration-200"
      >
        {isLeaving ? (
          <div className="grid gap-4 p-6">
            <DialogTitle className="pr-0">
              {formatMessage(parameterInputModalMessages.cancelRecipeSetup)}
            </DialogTitle>
            <p className="text-sm text-text-secondary">
              {formatMessage(parameterInputModalMessages.whatToDo)}
            </p>
            <div className="grid gap-2">
              <Button ref={takeFocus} variant="outline" onClick={() => setIsLeaving(false)}>
                {formatMessage(parameterInputModalMessages.backToForm)}
              </Button>
              <Button onClick={onClose}>
                {formatMessage(parameterInputModalMessages.startNewChat)}
              </Button>
            </div>
          </div>
        ) : (
          <form noValidate className="flex min-h-0 flex-col" onSubmit={submit}>
            <DialogTitle className="px-6 pt-6 pb-3">
              {formatMessage(parameterInputModalMessages.recipeParameters)}
            </DialogTitle>
            <div className="grid min-h-0 gap-4 overflow-y-auto px-6 py-1">
              {parameters.map((parameter) => (
                <ParameterField
                  key={parameter.key}
                  id={idOf(parameter.key)}
                  parameter={parameter}
                  value={values.get(parameter.key) ?? ''}
                  error={errors.get(parameter.key)}
                  onChange={(value) => setValues(new Map(values).set(parameter.key, value))}
                />
              ))}
            </div>
            <div className="flex justify-end gap-2 px-6 pt-4 pb-5">
              <Button
                ref={isLeaving === false ? takeFocus : null}
                variant="outline"
                onClick={() => (parameters.length > 0 ? setIsLeaving(true) : onClose())}
              >
                {formatMessage(parameterInputModalMessages.cancel)}
              </Button>
              <Button type="submit">
                {formatMessage(parameterInputModalMessages.startRecipe)}
              </Button>
            </div>
          </form>
        )}
      </DialogContent>
    </Dialog>
  );
}

interface ParameterFieldProps {
  id: string;
  parameter: RecipeParameter;
  value: string;
  error: string | undefined;
  onChange: (value: string) => void;
}

/**
 * Adds the label, the star for a required parameter and the error; the control inside is chosen by
 * ParameterInput.
 */
function ParameterField({ id, parameter, value, error, onChange }: ParameterFieldProps) {
  return (
    <Field
      error={error}
      label={
        <>
          {parameterLabel(parameter)}
          {isRequiredParameter(parameter) && <span className="text-text-danger"> *</span>}
        </>
      }
    >
      <ParameterInput id={id} parameter={parameter} value={value} onChange={onChange} />
    </Field>
  );
}

function ParameterInput({ id, parameter, value, onChange }: Omit<ParameterFieldProps, 'error'>) {
  const { formatMessage } = useIntl();
  const { key, input_type: type, options, default: usual } = parameter;
  // A boolean gets a list with an empty first choice, so that 'not answered' differs from 'false'.
  // A select without options gets no list and falls through to a text field, where a value can
  // still be typed.
  const choices =
    type === 'boolean'
      ? [
          { value: '', label: formatMessage(parameterInputModalMessages.select) },
          { value: 'true', label: formatMessage(parameterInputModalMessages.true) },
          { value: 'false', label: formatMessage(parameterInputModalMessages.false) },
        ]
      : type === 'select' && options?.length
        ? [
            { value: '', label: formatMessage(parameterInputModalMessages.selectOption) },
            ...options.map((option) => ({ value: option, label: option })),
          ]
        : undefined;
  if (choices) {
    return (
      <Select
        id={id}
        aria-label={parameterLabel(parameter)}
        options={choices}
        value={value}
        onValueChange={onChange}
      />
    );
  }
  // Only numbers use a one-line input, with step 'any' so that decimals such as 0.5 are accepted.
  // The other types left here become a textarea that grows with its text.
  const isNumber = type === 'number';
  return (
    <Input
      id={id}
      // The field is as high as its text: a link may have filled it in, and all of that is sent.
      {...(isNumber ? { type, step: 'any' } : { render: <textarea rows={1} /> })}
      className={isNumber ? '' : 'field-sizing-content h-auto min-h-9 resize-none py-1.5'}
      value={value}
      placeholder={usual || formatMessage(parameterInputModalMessages.enterValue, { key })}
      onChange={({ target }) => onChange(target.value)}
      onKeyDown={(event) => {
        // Shift+Enter keeps its usual effect, a new line in the textarea.
        if (event.key !== 'Enter' || event.shiftKey) return;
        // Enter would otherwise add a line in a textarea, or submit a number field a second time.
        // requestSubmit fires the submit event, so the check in submit still runs.
        event.preventDefault();
        // The Enter that ends a composition must not start the recipe.
        if (!isComposing(event)) event.currentTarget.form?.requestSubmit();
      }}
    />
  );
}
