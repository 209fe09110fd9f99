/*
 * Lays out the whole form of a recipe: title, description, instructions and prompt first, then a
 * section of advanced options that can be opened. All values live in the RecipeForm object. Fields
 * read them with useField and write them with form.change, while the components here keep only
 * whether a section or dialog is open. Texts that can contain placeholders also call
 * form.detectParameters once they are finished, not on each keystroke, and that call has to follow
 * the change it should take into account.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import { type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { formMessages as texts } from './formMessages.ts';
import { ParameterFields } from './ParameterFields.tsx';
import { RecipeActivityEditor } from './RecipeActivityEditor.tsx';
import { RecipeExtensionSelector } from './RecipeExtensionSelector.tsx';
import { hasAdvancedRecipeOptions, type RecipeForm } from './recipeForm.ts';
import { RecipeModelSelector } from './RecipeModelSelector.tsx';
import { SubRecipeEditor } from './subRecipes/SubRecipeEditor.tsx';
import { InstructionsEditor, JsonSchemaEditor } from './TextEditors.tsx';
import { TextField } from './TextField.tsx';
import { useField } from './useField.ts';

interface FormPartProps {
  /**
   * Passed down as one object instead of values and callbacks, so each part picks the fields it
   * needs.
   */
  form: RecipeForm;
}

/**
 * Messages come as descriptors and are translated inside FormText, so callers need no
 * formatMessage for them.
 */
interface FormTextProps extends FormPartProps {
  /**
   * Limited to fields that hold plain text, since the value goes straight into a text field and
   * comes back as a string.
   */
  field: 'title' | 'description' | 'instructions' | 'prompt';
  label: MessageDescriptor;
  placeholder: MessageDescriptor;
  hint?: MessageDescriptor;
  required?: boolean;
  rows?: number;
  isCode?: boolean;
  /**
   * An extra control handed on to the text field; the instructions use it for the button that
   * opens their dialog.
   */
  action?: ReactNode;
  /** The recipe's parameters follow from it. */
  hasPlaceholders?: boolean;
}

function FormText(props: FormTextProps) {
  // What is left in rest (required, rows, isCode and action) goes unchanged to TextField. The
  // names taken out here are those that need translating or that serve the link to the form.
  const { form, field, label, placeholder, hint, hasPlaceholders = false, ...rest } = props;
  const { formatMessage } = useIntl();
  // The same field name is used for reading here and as the computed key in form.change, so a
  // field cannot show one value and write another.
  const value = useField(form, field);
  return (
    <TextField
      {...rest}
      label={formatMessage(label)}
      placeholder={formatMessage(placeholder)}
      hint={hint && formatMessage(hint)}
      value={value}
      onChange={(text) => form.change({ [field]: text })}
      onBlur={() => hasPlaceholders && form.detectParameters()}
    />
  );
}

export function RecipeFormFields({ form }: FormPartProps) {
  const { formatMessage } = useIntl();
  const advancedId = useId();
  // The function runs for the first render only. A recipe that already has advanced options opens
  // with them in view; after that just the button decides, so clearing the last option does not
  // fold the section away under the user.
  const [isAdvanced, setAdvanced] = useState(() => hasAdvancedRecipeOptions(form.values.get()));
  // Mounting the dialog anew for each opening matters: it copies its starting text on mount and
  // would otherwise show an old copy.
  const [isEditing, setEditing] = useState(false);
  const Chevron = isAdvanced ? ChevronDown : ChevronRight;
  return (
    <div className="grid gap-4">
      <FormText
        form={form}
        field="title"
        label={texts.titleLabel}
        placeholder={texts.titlePlaceholder}
        required
      />
      <FormText
        form={form}
        field="description"
        label={texts.descriptionLabel}
        placeholder={texts.descriptionPlaceholder}
        required
      />
      <FormText
        form={form}
        field="instructions"
        label={texts.instructionsLabel}
        placeholder={texts.instructionsPlaceholder}
        hint={texts.templateVarHint}
        required
        rows={8}
        isCode
        hasPlaceholders
        action={
          <Button variant="outline" size="xs" onClick={() => setEditing(true)}>
            {formatMessage(texts.openEditor)}
          </Button>
        }
      />
      {isEditing && (
        <InstructionsEditor
          value={form.values.get().instructions}
          onChange={(instructions) => {
            // The form must hold the new text before detection runs, because detectParameters
            // takes no argument and has to find the text there.
            form.change({ instructions });
            // Called here as well because saving in the dialog does not go through the onBlur of
            // the text field.
            form.detectParameters();
          }}
          onClose={() => setEditing(false)}
        />
      )}
      <FormText
        form={form}
        field="prompt"
        label={texts.initialPrompt}
        placeholder={texts.promptPlaceholder}
        hint={texts.promptOptionalHint}
        rows={3}
        hasPlaceholders
      />
      <section className="border-t pt-2">
        <button
          type="button"
          aria-expanded={isAdvanced}
          aria-controls={advancedId}
          className="-mx-2 flex w-[calc(100%+1rem)] items-center gap-2 rounded-lg px-2 py-2 text-left hover:bg-background-secondary"
          onClick={() => setAdvanced(!isAdvanced)}
        >
          <Chevron className="size-4 shrink-0 text-text-secondary" aria-hidden />
          <span className="min-w-0">
            <span className="block text-md font-semibold">
              {formatMessage(texts.advancedOptions)}
            </span>
            <span className="block text-xs text-text-tertiary">
              {formatMessage(texts.advancedOptionsHint)}
            </span>
          </span>
        </button>
        {isAdvanced && (
          <div id={advancedId} className="grid gap-6 py-4">
            <AdvancedFields form={form} />
          </div>
        )}
      </section>
    </div>
  );
}

/**
 * A component of its own, mounted only while the section is open, so its useField calls do not run
 * for a closed one. Folding the section also drops local state inside it, such as a half-typed
 * activity or a search text; what reached the form stays.
 */
function AdvancedFields({ form }: FormPartProps) {
  const activities = useField(form, 'activities');
  const provider = useField(form, 'provider');
  const model = useField(form, 'model');
  // Undefined stands for no choice of extensions. The selector works with arrays, so it gets an
  // empty one instead, and an empty result is turned back: switching off the last of ['a'] stores
  // undefined, not [].
  const extensions = useField(form, 'extensions');
  const subRecipes = useField(form, 'subRecipes');
  return (
    <>
      <RecipeActivityEditor
        activities={activities}
        setActivities={(changed) => form.change({ activities: changed })}
        onBlur={() => form.detectParameters()}
      />
      <ParameterFields form={form} />
      <RecipeModelSelector
        selectedProvider={provider}
        selectedModel={model}
        onProviderChange={(chosen) => form.change({ provider: chosen })}
        onModelChange={(chosen) => form.change({ model: chosen })}
      />
      <RecipeExtensionSelector
        selectedExtensions={extensions ?? []}
        onExtensionsChange={(chosen) =>
          form.change({ extensions: chosen.length > 0 ? chosen : undefined })
        }
      />
      <SchemaField form={form} />
      <SubRecipeEditor
        subRecipes={subRecipes}
        onChange={(changed) => form.change({ subRecipes: changed })}
      />
    </>
  );
}

/**
 * Shows the schema read-only, with editing left to a dialog. The text therefore reaches the form
 * when it is saved there, after the dialog's check, and not while it is being typed.
 */
function SchemaField({ form }: FormPartProps) {
  const { formatMessage } = useIntl();
  // Kept as text rather than as a parsed object. If it is empty or blank, no preview is drawn.
  const jsonSchema = useField(form, 'jsonSchema');
  const [isEditing, setEditing] = useState(false);
  return (
    <section className="grid gap-2">
      <div className="flex items-start justify-between gap-4">
        <div>
          <h3 className="text-md font-semibold">{formatMessage(texts.responseJsonSchema)}</h3>
          <p className="text-xs text-text-tertiary">
            {formatMessage(texts.responseJsonSchemaDescription)}
          </p>
        </div>
        <Button variant="outline" size="xs" onClick={() => setEditing(true)}>
          {formatMessage(texts.openEditor)}
        </Button>
      </div>
      {jsonSchema.trim() && (
        <pre className="max-h-40 overflow-auto rounded-md bg-background-secondary px-3 py-2 font-mono text-xs">
          {jsonSchema}
        </pre>
      )}
      {isEditing && (
        <JsonSchemaEditor
          value={jsonSchema}
          onChange={(text) => form.change({ jsonSchema: text })}
          onClose={() => setEditing(false)}
        />
      )}
    </section>
  );
}
