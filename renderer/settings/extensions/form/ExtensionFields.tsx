/*
 * Draws the plain fields of the extension form in two groups: name, type and description, then the
 * command or endpoint with a timeout. Both components are controlled and keep no state of their
 * own: they show `form`, and each edit goes out through `onChange` as an object with just the
 * changed field. Faults arrive as flags and are turned into messages here. The type chosen in the
 * first group decides which target the second one edits.
 */
import { defineMessages, useIntl } from '../../../shell/i18n.ts';
import { Field } from '../../../shell/ui/Field.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import { type ExtensionFormData, workingTimeout } from './extensionForm.ts';
import type { FieldFaults } from './formChecks.ts';

const messages = defineMessages({
  name: { id: 'extensionInfoFields.extensionName', defaultMessage: 'Extension Name' },
  namePlaceholder: {
    id: 'extensionInfoFields.extensionNamePlaceholder',
    defaultMessage: 'Enter extension name...',
  },
  nameRequired: { id: 'extensionInfoFields.nameRequired', defaultMessage: 'Name is required' },
  nameTaken: {
    id: 'extensionInfoFields.nameTaken',
    defaultMessage: 'This replaces the extension of the same name.',
  },
  type: { id: 'extensionInfoFields.typeLabel', defaultMessage: 'Type' },
  typeStdio: { id: 'extensionInfoFields.typeStdio', defaultMessage: 'STDIO' },
  typeHttp: { id: 'extensionInfoFields.typeHttp', defaultMessage: 'HTTP' },
  standardIo: { id: 'extensionInfoFields.typeStandardIo', defaultMessage: 'Standard IO (STDIO)' },
  streamableHttp: {
    id: 'extensionInfoFields.typeStreamableHttp',
    defaultMessage: 'Streamable HTTP',
  },
  description: { id: 'extensionInfoFields.descriptionLabel', defaultMessage: 'Description' },
  descriptionPlaceholder: {
    id: 'extensionInfoFields.descriptionPlaceholder',
    defaultMessage: 'Optional description...',
  },
  command: { id: 'extensionConfigFields.commandLabel', defaultMessage: 'Command' },
  commandPlaceholder: {
    id: 'extensionConfigFields.commandPlaceholder',
    defaultMessage: 'e.g. npx -y @modelcontextprotocol/my-extension [filepath]',
  },
  commandRequired: {
    id: 'extensionConfigFields.commandRequired',
    defaultMessage: 'Command is required',
  },
  endpoint: { id: 'extensionConfigFields.endpointLabel', defaultMessage: 'Endpoint' },
  endpointPlaceholder: {
    id: 'extensionConfigFields.endpointPlaceholder',
    defaultMessage: 'Enter endpoint URL...',
  },
  endpointRequired: {
    id: 'extensionConfigFields.endpointRequired',
    defaultMessage: 'Endpoint URL is required',
  },
  endpointInvalid: {
    id: 'extensionConfigFields.endpointInvalid',
    defaultMessage: 'Enter a whole address that begins with http:// or https://',
  },
  timeout: { id: 'extensionTimeoutField.timeoutLabel', defaultMessage: 'Timeout' },
  timeoutInvalid: {
    id: 'extensionTimeoutField.timeoutInvalid',
    defaultMessage: 'Enter seconds, more than 0',
  },
});

interface FieldsProps {
  form: ExtensionFormData;
  /** None before the first attempt to submit. */
  faults: FieldFaults | undefined;
  onChange: (changed: Partial<ExtensionFormData>) => void;
}

const columns = 'grid grid-cols-[1fr_168px] gap-x-2 gap-y-3';

/**
 * A missing name is an error, while a taken one is only a hint in a warning colour, so the field
 * isn't marked as faulty for it. The caller works out `isNameTaken`, since the other extensions
 * aren't known here.
 */
export function ExtensionInfoFields({
  form,
  faults,
  onChange,
  isNameTaken,
}: FieldsProps & { isNameTaken: boolean }) {
  const { formatMessage } = useIntl();
  // Needs an entry for each type a form can have, including `builtin`, which an existing form may
  // hold although the select doesn't offer it. The options carry longer labels; these go to
  // `shownValue`.
  const shortTypes = {
    stdio: formatMessage(messages.typeStdio),
    streamable_http: formatMessage(messages.typeHttp),
    builtin: 'BUILTIN',
  };
  return (
    <div className={columns}>
      <Field
        label={formatMessage(messages.name)}
        error={faults?.name ? formatMessage(messages.nameRequired) : undefined}
        hint={
          isNameTaken && (
            <span className="text-text-warning">{formatMessage(messages.nameTaken)}</span>
          )
        }
      >
        <Input
          placeholder={formatMessage(messages.namePlaceholder)}
          spellCheck={false}
          value={form.name}
          onChange={({ target }) => onChange({ name: target.value })}
        />
      </Field>
      <Field label={formatMessage(messages.type)}>
        <Select<ExtensionFormData['type']>
          options={[
            { value: 'stdio', label: formatMessage(messages.standardIo) },
            { value: 'streamable_http', label: formatMessage(messages.streamableHttp) },
          ]}
          value={form.type}
          shownValue={shortTypes[form.type]}
          onValueChange={(type) => onChange({ type })}
        />
      </Field>
      <Field label={formatMessage(messages.description)} className="col-span-2">
        <Input
          placeholder={formatMessage(messages.descriptionPlaceholder)}
          value={form.description}
          onChange={({ target }) => onChange({ description: target.value })}
        />
      </Field>
    </div>
  );
}

/**
 * `as const` keeps `field` as the literal 'cmd', so `form[field]` reads as an optional string.
 * With a plain `string` that lookup wouldn't type-check.
 */
const commandField = {
  field: 'cmd',
  label: messages.command,
  placeholder: messages.commandPlaceholder,
} as const;
const endpointField = {
  field: 'endpoint',
  label: messages.endpoint,
  placeholder: messages.endpointPlaceholder,
} as const;

/**
 * The order is a priority: the first entry whose flag is set gives the one message shown. With
 * both `endpoint` and `address` set, the user reads that the URL is required, not how it must
 * begin.
 */
const targetFaults = [
  ['cmd', messages.commandRequired],
  ['endpoint', messages.endpointRequired],
  ['address', messages.endpointInvalid],
] as const;

/** Where the extension is reached, and how long it may keep silent. */
export function ExtensionConfigFields({ form, faults, onChange }: FieldsProps) {
  const { formatMessage } = useIntl();
  // `cmd` and `endpoint` are separate form fields, so typing an endpoint after a switch of type
  // doesn't overwrite the command.
  const { field, label, placeholder } = form.type === 'stdio' ? commandField : endpointField;
  const fault = targetFaults.find(([name]) => faults?.[name])?.[1];
  // The timeout input shows `workingTimeout(form)`, not the raw value: emptying it sends '', which
  // is falsy, so 300 appears in its place. The text '0' is truthy and stays as typed, so that it
  // can be marked as a fault.
  return (
    <div className="grid grid-cols-[1fr_80px] gap-2">
      <Field label={formatMessage(label)} error={fault && formatMessage(fault)}>
        <Input
          placeholder={formatMessage(placeholder)}
          spellCheck={false}
          value={form[field] ?? ''}
          onChange={({ target }) => onChange({ [field]: target.value })}
        />
      </Field>
      <Field
        label={formatMessage(messages.timeout)}
        error={faults?.timeout ? formatMessage(messages.timeoutInvalid) : undefined}
      >
        <Input
          inputMode="numeric"
          className="tabular-nums"
          value={workingTimeout(form)}
          onChange={({ target }) => onChange({ timeout: target.value })}
        />
      </Field>
    </div>
  );
}
