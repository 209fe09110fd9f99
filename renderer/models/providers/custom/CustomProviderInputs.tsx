/*
 * Draws the inputs of the custom provider form in three groups: address, key and models. The
 * groups keep no state; they show values from fields and report an edit as a partial object
 * through change, which the caller must merge into the rest. Faults come in as a list of field
 * names and are turned into texts beside the inputs concerned. Nothing is checked here, so an edit
 * leaves existing faults in place until the caller passes a new list.
 */
import { defineMessages, useIntl } from '../../../shell/i18n.ts';
import { Checkbox } from '../../../shell/ui/Checkbox.tsx';
import { Field } from '../../../shell/ui/Field.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import type { CustomProviderFields, FieldFault } from './customProviderFields.ts';

const messages = defineMessages({
  providerType: { id: 'customProviderForm.providerType', defaultMessage: 'Provider Type' },
  openaiCompatible: {
    id: 'customProviderForm.openaiCompatible',
    defaultMessage: 'OpenAI Compatible',
  },
  anthropicCompatible: {
    id: 'customProviderForm.anthropicCompatible',
    defaultMessage: 'Anthropic Compatible',
  },
  ollamaCompatible: {
    id: 'customProviderForm.ollamaCompatible',
    defaultMessage: 'Ollama Compatible',
  },
  displayName: { id: 'customProviderForm.displayName', defaultMessage: 'Display Name' },
  displayNamePlaceholder: {
    id: 'customProviderForm.displayNamePlaceholder',
    defaultMessage: 'Your Provider Name',
  },
  apiUrl: { id: 'customProviderForm.apiUrl', defaultMessage: 'API URL' },
  apiUrlPlaceholder: {
    id: 'customProviderForm.apiUrlPlaceholder',
    defaultMessage: 'https://api.example.com/v1',
  },
  apiBasePath: {
    id: 'customProviderForm.apiBasePath',
    defaultMessage: 'API Base Path (optional)',
  },
  apiBasePathPlaceholder: {
    id: 'customProviderForm.apiBasePathPlaceholder',
    defaultMessage: 'e.g., v1/chat/completions or project_id/v1',
  },
  apiBasePathHint: {
    id: 'customProviderForm.apiBasePathHint',
    defaultMessage:
      "Override the default API path. Leave blank to use the provider's default path.",
  },
  authentication: { id: 'customProviderForm.authentication', defaultMessage: 'Authentication' },
  authHint: {
    id: 'customProviderForm.authHint',
    defaultMessage: "Local LLMs like Ollama typically don't require an API key.",
  },
  requiresApiKey: {
    id: 'customProviderForm.requiresApiKey',
    defaultMessage: 'This provider requires an API key',
  },
  apiKey: { id: 'customProviderForm.apiKey', defaultMessage: 'API Key' },
  apiKeyPlaceholderExisting: {
    id: 'customProviderForm.apiKeyPlaceholderExisting',
    defaultMessage: 'Leave blank to keep existing key',
  },
  apiKeyPlaceholderNew: {
    id: 'customProviderForm.apiKeyPlaceholderNew',
    defaultMessage: 'Your API key',
  },
  availableModels: {
    id: 'customProviderForm.availableModels',
    defaultMessage: 'Available Models (comma-separated)',
  },
  modelsPlaceholder: {
    id: 'customProviderForm.modelsPlaceholder',
    defaultMessage: 'model-a, model-b, model-c',
  },
  supportsStreaming: {
    id: 'customProviderForm.supportsStreaming',
    defaultMessage: 'Provider supports streaming responses',
  },
  alwaysUseToolshim: {
    id: 'customProviderForm.alwaysUseToolshim',
    defaultMessage: 'Always use Toolshim for this provider',
  },
});

/**
 * The Record type demands a text for each FieldFault, so a new kind of fault without one fails to
 * compile.
 */
const faultMessages: Record<FieldFault, { id: string; defaultMessage: string }> = defineMessages({
  displayName: {
    id: 'customProviderForm.displayNameRequired',
    defaultMessage: 'Display name is required',
  },
  apiUrl: { id: 'customProviderForm.apiUrlRequired', defaultMessage: 'API URL is required' },
  apiKey: { id: 'customProviderForm.apiKeyRequired', defaultMessage: 'API key is required' },
  models: {
    id: 'customProviderForm.modelsRequired',
    defaultMessage: 'At least one model is required',
  },
});

/**
 * With as const each value keeps its literal type instead of widening to string. The labels stay
 * unformatted descriptors, since formatMessage can be had only inside a component.
 */
const engines = [
  { value: 'openai_compatible', label: messages.openaiCompatible },
  { value: 'anthropic_compatible', label: messages.anthropicCompatible },
  { value: 'ollama_compatible', label: messages.ollamaCompatible },
] as const;

interface InputsProps {
  fields: CustomProviderFields;
  faults: readonly FieldFault[];
  /**
   * Takes only what changed: { engine } must leave displayName and the rest as they were.
   */
  change: (changed: Partial<CustomProviderFields>) => void;
}

/**
 * Returns a lookup, so that each input can ask for its own text by name. Being a hook, it must be
 * called unconditionally at the top of a component. With faults ['apiUrl'], asking for apiUrl
 * gives 'API URL is required' and asking for models gives undefined.
 */
function useFaultTexts(faults: readonly FieldFault[]) {
  const { formatMessage } = useIntl();
  return (field: FieldFault) =>
    faults.includes(field) ? formatMessage(faultMessages[field]) : undefined;
}

/** What the provider is called, where it is and which interface it speaks. */
export function AddressFields({ fields, faults, change }: InputsProps) {
  const { formatMessage } = useIntl();
  const faultOf = useFaultTexts(faults);
  // The base path may stay blank: it has neither a required mark nor a fault text. Edits are
  // passed on exactly as typed, without trimming.
  return (
    <>
      <Field label={<Required>{formatMessage(messages.providerType)}</Required>}>
        <Select
          aria-label={formatMessage(messages.providerType)}
          options={engines.map(({ value, label }) => ({
            value,
            label: formatMessage(label),
          }))}
          value={fields.engine}
          onValueChange={(engine) => change({ engine })}
        />
      </Field>
      <Field
        label={<Required>{formatMessage(messages.displayName)}</Required>}
        error={faultOf('displayName')}
      >
        <Input
          value={fields.displayName}
          placeholder={formatMessage(messages.displayNamePlaceholder)}
          onChange={(event) => change({ displayName: event.target.value })}
        />
      </Field>
      <Field
        label={<Required>{formatMessage(messages.apiUrl)}</Required>}
        error={faultOf('apiUrl')}
      >
        <Input
          type="url"
          spellCheck={false}
          value={fields.apiUrl}
          placeholder={formatMessage(messages.apiUrlPlaceholder)}
          onChange={(event) => change({ apiUrl: event.target.value })}
        />
      </Field>
      <Field
        label={formatMessage(messages.apiBasePath)}
        hint={formatMessage(messages.apiBasePathHint)}
      >
        <Input
          spellCheck={false}
          value={fields.basePath}
          placeholder={formatMessage(messages.apiBasePathPlaceholder)}
          onChange={(event) => change({ basePath: event.target.value })}
        />
      </Field>
    </>
  );
}

/** A stored provider keeps its key while the field stays empty. */
export function KeyFields({
  fields,
  faults,
  change,
  isStored,
}: InputsProps & { isStored: boolean }) {
  const { formatMessage } = useIntl();
  const faultOf = useFaultTexts(faults);
  // Unticking the box empties the key in the same change, so no hidden key stays in the fields:
  // with 'abc' typed, unticking gives '' and ticking again keeps that ''. isStored alters only the
  // required mark and the placeholder, which tells that a blank keeps the existing key.
  return (
    <fieldset className="grid gap-2">
      <legend className="text-sm">{formatMessage(messages.authentication)}</legend>
      <p className="text-xs text-text-tertiary">{formatMessage(messages.authHint)}</p>
      <Checkbox
        checked={fields.requiresAuth}
        onChange={({ target }) =>
          change({
            requiresAuth: target.checked,
            apiKey: target.checked ? fields.apiKey : '',
          })
        }
      >
        {formatMessage(messages.requiresApiKey)}
      </Checkbox>
      {fields.requiresAuth && (
        <Field
          label={
            isStored ? (
              formatMessage(messages.apiKey)
            ) : (
              <Required>{formatMessage(messages.apiKey)}</Required>
            )
          }
          error={faultOf('apiKey')}
        >
          <Input
            type="password"
            autoComplete="off"
            value={fields.apiKey}
            placeholder={formatMessage(
              isStored ? messages.apiKeyPlaceholderExisting : messages.apiKeyPlaceholderNew,
            )}
            onChange={(event) => change({ apiKey: event.target.value })}
          />
        </Field>
      )}
    </fieldset>
  );
}

/**
 * Model names are edited as one comma-separated text; turning it into a list happens outside this
 * component. A paste of several lines is rewritten to fit that form.
 */
export function ModelsFields({ fields, faults, change }: InputsProps) {
  const { formatMessage } = useIntl();
  const faultOf = useFaultTexts(faults);
  return (
    <>
      <Field
        label={<Required>{formatMessage(messages.availableModels)}</Required>}
        error={faultOf('models')}
      >
        <Input
          spellCheck={false}
          value={fields.models}
          placeholder={formatMessage(messages.modelsPlaceholder)}
          onChange={(event) => change({ models: event.target.value })}
          onPaste={(event) => {
            // Trimming first keeps outer line breaks from making empty names; the pattern then
            // takes blank lines and indents together with the break. A line 'a', a blank line and
            // an indented 'b' become ['a', 'b'].
            const names = event.clipboardData
              .getData('text/plain')
              .trim()
              .split(/\s*[\r\n]+\s*/);
            // A single line or an empty text yields one entry, and the browser's own paste does
            // the job.
            if (names.length < 2) return;
            // Otherwise the browser would insert the raw text as well.
            event.preventDefault();
            // The field has one line, in which the names would run together.
            const field = event.currentTarget;
            // Both can be null by their type; they then fall back to 0, the start of the field.
            const { selectionStart, selectionEnd } = field;
            // Replaces the selection, as a normal paste does, and 'end' leaves the cursor behind
            // the new text. With 'x, ' in the field and the cursor last, pasting a and b on two
            // lines gives 'x, a, b'.
            field.setRangeText(names.join(', '), selectionStart ?? 0, selectionEnd ?? 0, 'end');
            // setRangeText fires no input event, so onChange stays silent and the state has to be
            // told here; else the next render would put the old value back.
            change({ models: field.value });
          }}
        />
      </Field>
      <div className="grid gap-2">
        <Checkbox
          checked={fields.supportsStreaming}
          onChange={(event) => change({ supportsStreaming: event.target.checked })}
        >
          {formatMessage(messages.supportsStreaming)}
        </Checkbox>
        <Checkbox
          checked={fields.toolshim}
          onChange={(event) => change({ toolshim: event.target.checked })}
        >
          {formatMessage(messages.alwaysUseToolshim)}
        </Checkbox>
      </div>
    </>
  );
}

/**
 * Adds the star only; a blank field is reported through the faults, not by this mark.
 */
function Required({ children }: { children: string }) {
  return (
    <>
      {children}
      <span className="text-text-danger"> *</span>
    </>
  );
}
