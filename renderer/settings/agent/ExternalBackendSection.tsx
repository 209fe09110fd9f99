/*
 * Draws the settings card that points new windows at an agent server chosen by the user, with
 * fields for its address, folder, secret and fingerprint. Typed values gather in a partial record
 * that is laid over the stored one, and the fields show the mix. Leaving a field passes the whole
 * mix to the setting hook, except that an address field with a fault shows its message instead.
 * Once a save has succeeded, the typed part is dropped and the stored record shows through again.
 */
import { useState } from 'react';
import {
  BackendUrlError,
  normalizeExternalBackendUrl,
} from '../../../shared/externalBackendUrl.ts';
import type { ExternalBackendSetting } from '../../../shared/settings.ts';
import { type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { Field } from '../../shell/ui/Field.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { SettingsCard, SwitchRow } from '../../shell/ui/SettingRow.tsx';
import { Notice } from '../Notice.tsx';
import { useAppSetting } from '../useAppSetting.ts';
import { externalBackendMessages as messages } from './externalBackendMessages.ts';

function findAddressFault({
  url,
  certFingerprint,
}: ExternalBackendSetting): MessageDescriptor | undefined {
  if (!url) return undefined;
  try {
    const isSecure = normalizeExternalBackendUrl(url).startsWith('https:');
    return certFingerprint?.trim() && !isSecure ? messages.fingerprintRequiresHttps : undefined;
  } catch (error) {
    // An error of another kind says nothing about which part was wrong, so it gets the general
    // format message.
    if (!(error instanceof BackendUrlError)) return messages.urlFormatError;
    return error.part === 'protocol' ? messages.urlProtocolError : messages.urlBaseError;
  }
}

interface ServerFieldsProps {
  /**
   * The stored record with the unsaved edits already laid over it.
   */
  record: ExternalBackendSetting;
  edit: (change: Partial<ExternalBackendSetting>) => void;
  save: () => void;
}

/** Each field saves the whole record when it is left. */
function ServerFields({ record, edit, save }: ServerFieldsProps) {
  const { formatMessage } = useIntl();
  // The fault is worked out on every render but shown only once this is true, so a stored address
  // raises no message before the user types in or leaves an address field.
  const [isChecking, setChecking] = useState(false);
  const fault = findAddressFault(record);
  const bind = (name: 'url' | 'workingDir' | 'secret' | 'certFingerprint') => {
    // The fingerprint belongs to the address check because a change to either of the two can raise
    // or clear the same fault.
    const isAddress = name === 'url' || name === 'certFingerprint';
    return {
      value: record[name] ?? '',
      spellCheck: false,
      autoComplete: 'off',
      onChange: ({ target }: { target: HTMLInputElement }) => {
        if (isAddress) setChecking(true);
        // The computed key lets one handler serve all four fields, and the change holds that
        // single field.
        edit({ [name]: target.value });
      },
      onBlur: () => (isAddress && fault ? setChecking(true) : save()),
    };
  };
  return (
    <div className="grid gap-4 border-t pt-4 pb-0.5">
      <Field
        label={formatMessage(messages.serverUrl)}
        hint={formatMessage(messages.serverUrlHelp)}
        error={isChecking && fault ? formatMessage(fault) : undefined}
      >
        <Input
          id="external-url"
          inputMode="url"
          placeholder="http://127.0.0.1:3000"
          {...bind('url')}
        />
      </Field>
      <Field
        label={formatMessage(messages.workingDir)}
        hint={formatMessage(messages.workingDirHelp)}
      >
        <Input
          id="external-working-dir"
          placeholder={formatMessage(messages.workingDirPlaceholder)}
          {...bind('workingDir')}
        />
      </Field>
      <Field label={formatMessage(messages.secretKey)} hint={formatMessage(messages.secretKeyHelp)}>
        <Input
          id="external-secret"
          type="password"
          placeholder={formatMessage(messages.secretKeyPlaceholder)}
          {...bind('secret')}
        />
      </Field>
      <Field
        label={formatMessage(messages.certFingerprint)}
        hint={formatMessage(messages.certFingerprintHelp)}
      >
        <Input
          id="external-cert-fingerprint"
          className="font-mono text-sm"
          placeholder={formatMessage(messages.certFingerprintPlaceholder)}
          {...bind('certFingerprint')}
        />
      </Field>
      <Notice title={formatMessage(messages.note)}>{formatMessage(messages.restartNote)}</Notice>
    </div>
  );
}

/** Names an agent server that new windows use instead of one of their own. */
export function ExternalBackendSection() {
  const { formatMessage } = useIntl();
  const [stored, save] = useAppSetting('externalNimbreld');
  const [typed, setTyped] = useState<Partial<ExternalBackendSetting>>({});
  // Edits come last in the spread and so win over stored values. While nothing has been loaded the
  // record stays empty, which disables the switch and hides the fields.
  const record = stored && { ...stored, ...typed };
  /** What is stored is no longer an edit, so that a change in another window shows. */
  const keep = async (wanted: ExternalBackendSetting) => {
    // Every edit makes a new object, so `now` equals `typed` only if nothing was typed during the
    // save. Later edits stay, and so do all edits after a failed save.
    if (await save(wanted)) setTyped((now) => (now === typed ? {} : now));
  };
  return (
    <SettingsCard
      id="external-backend"
      title={formatMessage(messages.title)}
      description={formatMessage(messages.description)}
    >
      <SwitchRow
        label={formatMessage(messages.useExternalServer)}
        description={formatMessage(messages.useExternalServerDescription)}
        checked={record?.enabled ?? false}
        disabled={!record}
        onChange={(enabled) => record && void keep({ ...record, enabled })}
      />
      {record?.enabled && (
        <ServerFields
          record={record}
          edit={(change) => setTyped({ ...typed, ...change })}
          save={() => void keep(record)}
        />
      )}
    </SettingsCard>
  );
}
