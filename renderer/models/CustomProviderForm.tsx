/*
 * Draws the form that creates a model provider or changes a stored one, and can ask before
 * deleting it. What the user types lives in one `fields` object in `CustomProviderForm`; the
 * inputs, and `HeaderFields` with its rows, hand back only what changed, and `change` merges it.
 * Submitting first looks for faults, and only without any is a request built and given to
 * `onSubmit`. Saving and deleting both go through `run`, which holds the busy flag and the failure
 * text for either. Closing the form after a success is up to the caller's callbacks.
 */
import { Plus, Trash2, X } from 'lucide-react';
import { type FormEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { getErrorMessage } from '../agent/agentErrors.ts';
import type { CustomProviderRequest } from '../agent/providers.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { isEnter } from '../shell/keys.ts';
import { Button } from '../shell/ui/Button.tsx';
import { Checkbox } from '../shell/ui/Checkbox.tsx';
import { Field } from '../shell/ui/Field.tsx';
import { IconButton } from '../shell/ui/IconButton.tsx';
import { Input } from '../shell/ui/Input.tsx';
import { Select } from '../shell/ui/Select.tsx';
import { Spinner } from '../shell/ui/Spinner.tsx';
import {
  canRenameHeader,
  type CustomProviderFields,
  type FieldFault,
  findFaults,
  findHeaderFault,
  type HeaderFault,
  type HeaderRow,
  toFields,
  toRequest,
} from './customProviderFields.ts';
import { SecureStorageNotice } from './SecureStorageNotice.tsx';

/**
 * `removeHeader` is the one text with a placeholder, which the header's name fills, so that a
 * screen reader can tell the buttons of several rows apart. The asterisk of a required field is in
 * none of these texts: `Required` adds it.
 */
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
  customHeaders: { id: 'customProviderForm.customHeaders', defaultMessage: 'Custom Headers' },
  customHeadersHint: {
    id: 'customProviderForm.customHeadersHint',
    defaultMessage:
      'Add custom HTTP headers to include in requests to the provider. Click the "+" button to add after filling both fields.',
  },
  headerNamePlaceholder: {
    id: 'customProviderForm.headerNamePlaceholder',
    defaultMessage: 'Header name',
  },
  valuePlaceholder: { id: 'customProviderForm.valuePlaceholder', defaultMessage: 'Value' },
  add: { id: 'customProviderForm.add', defaultMessage: 'Add' },
  removeHeader: {
    id: 'customProviderForm.removeHeader',
    defaultMessage: 'Remove header {name}',
  },
  submitError: {
    id: 'customProviderForm.submitError',
    defaultMessage: 'Failed to save provider. Please check your configuration and try again.',
  },
  cannotDeleteActive: {
    id: 'customProviderForm.cannotDeleteActive',
    defaultMessage:
      "You cannot delete this provider while it's currently in use. Please switch to a different model first.",
  },
  deleteConfirmation: {
    id: 'customProviderForm.deleteConfirmation',
    defaultMessage:
      'Are you sure you want to delete this custom provider? This will permanently remove the provider and its stored API key. This action cannot be undone.',
  },
  confirmDelete: { id: 'customProviderForm.confirmDelete', defaultMessage: 'Confirm Delete' },
  deleteProvider: { id: 'customProviderForm.deleteProvider', defaultMessage: 'Delete Provider' },
  cancel: { id: 'customProviderForm.cancel', defaultMessage: 'Cancel' },
  updateProvider: { id: 'customProviderForm.updateProvider', defaultMessage: 'Update Provider' },
  createProvider: { id: 'customProviderForm.createProvider', defaultMessage: 'Create Provider' },
});

/**
 * Keyed by `FieldFault`, so that a new kind of fault without a text fails the type check.
 * `faultOf` looks them up for the field concerned.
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
 * What `HeaderFields` shows below the row for a new header. The type asks for one text for each
 * `HeaderFault`, as above.
 */
const headerMessages: Record<HeaderFault, { id: string; defaultMessage: string }> = defineMessages({
  bothRequired: {
    id: 'customProviderForm.headerBothRequired',
    defaultMessage: 'Both header name and value must be entered',
  },
  noSpaces: {
    id: 'customProviderForm.headerNoSpaces',
    defaultMessage: 'Header name cannot contain spaces',
  },
  duplicate: {
    id: 'customProviderForm.headerDuplicate',
    defaultMessage: 'A header with this name already exists',
  },
});

/**
 * The values go into `fields.engine` as they stand, while the labels are translated at each
 * drawing. `as const` keeps the values as literal types instead of plain strings.
 */
const engines = [
  { value: 'openai_compatible', label: messages.openaiCompatible },
  { value: 'anthropic_compatible', label: messages.anthropicCompatible },
  { value: 'ollama_compatible', label: messages.ollamaCompatible },
] as const;

/**
 * With `initialData` the form changes a provider, without it it creates one: the button's text,
 * the hint in the key field and the mark for a required key all follow from that.
 */
interface CustomProviderFormProps {
  /** Rejects when the provider could not be saved. */
  onSubmit: (request: CustomProviderRequest) => Promise<void>;
  /**
   * Can be called while a save is still running, since the form's Cancel button is not disabled
   * then. Cancelling does not stop that save.
   */
  onCancel: () => void;
  /**
   * The delete button needs both this and `initialData`. When it rejects, the form stays and shows
   * the error.
   */
  onDelete?: (() => Promise<void>) | undefined;
  /** The provider is in use and cannot be deleted. */
  isActiveProvider?: boolean;
  /** The provider as it is stored; its key never is among it. */
  initialData?: CustomProviderRequest | undefined;
  /**
   * When false, only the part about authentication is drawn. The hidden fields still keep their
   * values from `initialData` and go into the request with the rest.
   */
  isEditable: boolean;
}

/** Creates or changes a provider at an address that the user gives. */
export function CustomProviderForm({
  onSubmit,
  onCancel,
  onDelete,
  isActiveProvider = false,
  initialData,
  isEditable,
}: CustomProviderFormProps) {
  const { formatMessage } = useIntl();
  // `toFields` runs for the first drawing only. Another `initialData` given later does not refill
  // the inputs, so a caller that switches to another provider has to mount the form anew, for
  // instance with another `key`.
  const [fields, setFields] = useState(() => toFields(initialData));
  // What the last attempt to submit found. Typing does not clear it: a message stays below its
  // field until the next attempt.
  const [faults, setFaults] = useState<readonly FieldFault[]>([]);
  // The error text of the last save or deletion; while it is empty, no alert is drawn.
  const [failure, setFailure] = useState('');
  // One flag for saving and deleting, so that neither can start from its button while the other
  // runs.
  const [busy, setBusy] = useState(false);
  // Puts the question in place of the form's buttons. It stays true after a failed deletion, so
  // that the user can confirm again or go back.
  const [isDeleting, setIsDeleting] = useState(false);

  // Gives the effect below a place to search, so that it finds no input of another form on the
  // page.
  const form = useRef<HTMLFormElement>(null);
  // The first field with a fault may be far above the buttons.
  useEffect(() => {
    // Runs after the drawing that shows the faults, when the fields are already marked.
    // `querySelector` takes the first match in the order of the page, whatever the order in
    // `faults`. As the effect depends on that array alone, typing does not move the focus.
    if (faults.length > 0)
      form.current?.querySelector<HTMLElement>('[data-invalid] input')?.focus();
  }, [faults]);

  // Starts from the fields of this drawing, not from a pending update: of two calls in one
  // handler, the second would undo the first. Whoever changes two fields together must pass both
  // in one call, as the checkbox for the API key does with `requiresAuth` and `apiKey`.
  const change = (changed: Partial<CustomProviderFields>) => setFields({ ...fields, ...changed });
  // Undefined for a field without a fault, which then gets no error text.
  const faultOf = (field: FieldFault) =>
    faults.includes(field) ? formatMessage(faultMessages[field]) : undefined;

  // Does the work of a save or a deletion and never passes its error on, which is why the callers
  // can drop the promise with `void`. The fields are not touched, so after a failure the user can
  // correct them and try again.
  async function run(work: () => Promise<void>): Promise<void> {
    setBusy(true);
    // Takes away the message of the attempt before, which would otherwise stand there while the
    // new one runs.
    setFailure('');
    try {
      // Called inside the `try`, so that an error thrown before there is a promise is caught as
      // well.
      await work();
    } catch (error) {
      console.error('Failed to save custom provider:', error);
      // Appears in small print below the general message, as the detail of what went wrong.
      setFailure(getErrorMessage(error));
    } finally {
      // Also after a failure, or the buttons would stay disabled and nothing could be tried again.
      setBusy(false);
    }
  }

  // Checks, then saves. The order matters: a request is built only from fields in which
  // `findFaults` found nothing.
  function submit(event: FormEvent): void {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    // The disabled button is not enough: while the delete question is open there is no submit
    // button, and Enter in a lone text field can still submit such a form. A save must not start
    // during a deletion.
    if (busy) return;
    const found = findFaults(fields, initialData);
    // Set even when the list is empty, as this is what clears the messages of the last attempt.
    setFaults(found);
    // The request is built within the function, so that `run` also catches an error from
    // `toRequest`.
    if (found.length === 0) void run(() => onSubmit(toRequest(fields, initialData)));
  }

  // `noValidate` leaves the checks to `findFaults`; otherwise the browser would stop an odd
  // address in the `url` input with a message of its own. Unticking the box for the API key also
  // empties the key: after typing "abc", unticking and ticking again, the field is blank. The
  // failure text and the buttons are outside the scrolling area, so they stay in view however many
  // headers there are. While the delete question is open, it replaces all the buttons, including
  // the one that submits.
  return (
    <form
      ref={form}
      className="@container flex min-h-0 flex-col gap-4"
      noValidate
      onSubmit={submit}
    >
      <div className="-mx-6 min-h-0 overflow-x-hidden overflow-y-auto overscroll-contain pl-6 [scrollbar-width:thin]">
        {/* As wide as the buttons below, with and without a scroll bar. */}
        <div className="grid w-[100cqw] gap-4 pb-1">
          {isEditable && (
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
          )}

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
                  initialData ? (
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
                    initialData
                      ? messages.apiKeyPlaceholderExisting
                      : messages.apiKeyPlaceholderNew,
                  )}
                  onChange={(event) => change({ apiKey: event.target.value })}
                />
              </Field>
            )}
          </fieldset>

          {isEditable && (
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
              <HeaderFields
                headers={fields.headers}
                newHeader={fields.newHeader}
                onChange={(changed) => change(changed)}
              />
            </>
          )}

          <SecureStorageNotice />
        </div>
      </div>
      {failure && (
        <div role="alert" className="text-sm text-text-danger">
          {formatMessage(messages.submitError)}
          <p className="text-xs wrap-anywhere">{failure}</p>
        </div>
      )}
      {isDeleting && onDelete ? (
        <DeleteQuestion
          isActive={isActiveProvider}
          busy={busy}
          onConfirm={() => void run(onDelete)}
          onCancel={() => setIsDeleting(false)}
        />
      ) : (
        <div className="flex flex-wrap justify-end gap-2">
          {initialData && onDelete && (
            <Button
              variant="ghost"
              className="mr-auto px-2 text-text-danger hover:text-text-danger"
              disabled={busy}
              onClick={() => setIsDeleting(true)}
            >
              <Trash2 aria-hidden />
              {formatMessage(messages.deleteProvider)}
            </Button>
          )}
          <Button variant="outline" onClick={onCancel}>
            {formatMessage(messages.cancel)}
          </Button>
          <Button type="submit" disabled={busy}>
            {busy && <Spinner />}
            {formatMessage(initialData ? messages.updateProvider : messages.createProvider)}
          </Button>
        </div>
      )}
    </form>
  );
}

/**
 * Marks a label and checks nothing: whether the field may stay empty is decided by `findFaults`.
 * The two have to be kept in step by hand.
 */
function Required({ children }: { children: string }) {
  return (
    <>
      {children}
      <span className="text-text-danger"> *</span>
    </>
  );
}

interface DeleteQuestionProps {
  /**
   * Leaves only the explanation and the Cancel button, so there is no way to confirm.
   */
  isActive: boolean;
  /**
   * Disables both buttons: once a deletion runs, the question cannot be left until it has ended.
   */
  busy: boolean;
  /**
   * Does not close the question. After a success that is for the owner of the form to do.
   */
  onConfirm: () => void;
  /**
   * Returns to the form's buttons; it is not the `onCancel` of the form.
   */
  onCancel: () => void;
}

/**
 * Asks once more before a deletion, or says why there can be none while the provider is in use.
 * The text has the role of an alert, so that a screen reader speaks it although the focus goes to
 * a button.
 */
function DeleteQuestion({ isActive, busy, onConfirm, onCancel }: DeleteQuestionProps) {
  const { formatMessage } = useIntl();
  // The focus goes to Cancel and not to the confirming button, so that pressing Enter straight
  // away deletes nothing.
  return (
    <div className="grid gap-3 border-t pt-4">
      <p role="alert" className="text-sm text-text-secondary">
        {formatMessage(isActive ? messages.cannotDeleteActive : messages.deleteConfirmation)}
      </p>
      <div className="flex flex-wrap justify-end gap-2">
        <Button
          // The button that asked is gone, and the focus with it.
          ref={focusFirst}
          variant="outline"
          disabled={busy}
          onClick={onCancel}
        >
          {formatMessage(messages.cancel)}
        </Button>
        {!isActive && (
          <Button variant="destructive" disabled={busy} onClick={onConfirm}>
            {busy && <Spinner />}
            {formatMessage(messages.confirmDelete)}
          </Button>
        )}
      </div>
    </div>
  );
}

/**
 * Lies outside the component to keep its identity. React calls a ref function again whenever it is
 * a new one, so one written inline would pull the focus back to Cancel at each drawing. On removal
 * React passes null, hence the `?.`.
 */
const focusFirst = (button: HTMLButtonElement | null): void => button?.focus();

interface HeaderFieldsProps {
  /**
   * The headers already added, in the order in which they are shown; rows are told apart by their
   * position.
   */
  headers: readonly HeaderRow[];
  /**
   * The row being typed, not yet among `headers`. It is kept in the form's fields and not in here,
   * so that `findFaults` and `toRequest` also get a pair for which nobody pressed the add button.
   */
  newHeader: HeaderRow;
  /**
   * A member that is left out stays as it was, since the form merges the change into its fields.
   */
  onChange: (changed: { headers?: readonly HeaderRow[]; newHeader?: HeaderRow }) => void;
}

/**
 * Edits the list of headers without owning it: both the rows and the unfinished one come from the
 * form, and every edit goes back through `onChange`. Only the fault of the new row is kept here.
 */
function HeaderFields({ headers, newHeader, onChange }: HeaderFieldsProps) {
  const { formatMessage } = useIntl();
  // Concerns the new row alone. A bad name in an added row is refused while typing and gets no
  // message.
  const [fault, setFault] = useState<HeaderFault>();
  // The inputs have no visible labels, so these texts name them for screen readers. In the new row
  // they serve as placeholders too.
  const nameLabel = formatMessage(messages.headerNamePlaceholder);
  const valueLabel = formatMessage(messages.valuePlaceholder);

  // Moves the typed row to the end of the list. With one header there and `X-Team` / `blue` typed,
  // the list then has two rows and the inputs are blank for the next.
  function add(): void {
    const found = findHeaderFault(newHeader, headers);
    setFault(found);
    // What was typed stays in the inputs, to be corrected.
    if (found) return;
    // Both changes go in one call: two calls would start from the same fields, and the second
    // would bring back the list without the new row.
    onChange({ headers: [...headers, newHeader], newHeader: { key: '', value: '' } });
  }

  // Drops the message at the first change; the row is judged again only when the user next tries
  // to add it.
  const type = (changed: Partial<HeaderRow>) => {
    setFault(undefined);
    onChange({ newHeader: { ...newHeader, ...changed } });
  };
  const addByEnter = (event: KeyboardEvent) => {
    if (!isEnter(event)) return;
    // Enter in an input would otherwise submit the whole form. This comes before `add`, so it
    // holds for a faulty row as well.
    event.preventDefault();
    add();
  };
  // Makes a new array in which the other rows remain the same objects, and leaves the row at its
  // place.
  const replace = (index: number, row: HeaderRow) =>
    onChange({ headers: headers.map((header, at) => (at === index ? row : header)) });

  // The index serves as the key because names change while they are typed: with the name as key,
  // each letter would make a new input and lose the focus. For a fault in the new row,
  // `bothRequired` marks only what is blank: with the name `X-Team` and no value, the value alone
  // is marked. Any other fault is one of the name and marks that.
  return (
    <fieldset className="grid gap-2">
      <legend className="text-sm">{formatMessage(messages.customHeaders)}</legend>
      <p className="text-xs text-text-tertiary">{formatMessage(messages.customHeadersHint)}</p>
      {headers.map((header, index) => (
        <div key={index} className="grid grid-cols-[1fr_1fr_36px] gap-2">
          <Input
            aria-label={nameLabel}
            spellCheck={false}
            value={header.key}
            onChange={({ target }) => {
              // The row itself is left out, so that its own present name does not count as taken.
              const others = headers.filter((_, at) => at !== index);
              if (canRenameHeader(target.value, others)) {
                // When the name is refused, nothing is stored, and React puts the old text back
                // into the input: the letter just typed does not appear.
                replace(index, { ...header, key: target.value });
              }
            }}
          />
          <Input
            aria-label={valueLabel}
            spellCheck={false}
            value={header.value}
            onChange={({ target }) => replace(index, { ...header, value: target.value })}
          />
          <IconButton
            label={formatMessage(messages.removeHeader, { name: header.key })}
            className="size-9"
            onClick={() => onChange({ headers: headers.filter((_, at) => at !== index) })}
          >
            <X />
          </IconButton>
        </div>
      ))}
      <div className="grid grid-cols-[1fr_1fr_auto] gap-2">
        <Input
          aria-label={nameLabel}
          placeholder={nameLabel}
          spellCheck={false}
          aria-invalid={fault !== undefined && (fault !== 'bothRequired' || !newHeader.key.trim())}
          value={newHeader.key}
          onChange={(event) => type({ key: event.target.value })}
          onKeyDown={addByEnter}
        />
        <Input
          aria-label={valueLabel}
          placeholder={valueLabel}
          spellCheck={false}
          aria-invalid={fault === 'bothRequired' && !newHeader.value.trim()}
          value={newHeader.value}
          onChange={(event) => type({ value: event.target.value })}
          onKeyDown={addByEnter}
        />
        <Button variant="outline" onClick={add}>
          <Plus aria-hidden />
          {formatMessage(messages.add)}
        </Button>
      </div>
      {fault && (
        <p role="alert" className="text-xs text-text-danger">
          {formatMessage(headerMessages[fault])}
        </p>
      )}
    </fieldset>
  );
}
