/*
 * Draws the fields for one provider's settings from its list of config keys. On mount it loads the
 * stored values and merges them through `setConfigValues` into the values that the parent holds;
 * the fields appear only after that. Main keys are shown at once, optional ones behind a button. A
 * field reads its entry in `configValues` by key name and writes the edit back as `value`, next to
 * the `serverValue` of the same entry.
 */
import { ChevronRight } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import type { ProviderConfigKey, ProviderDetails } from '../../agent/providers/providers.ts';
import { configKeyLabels, configKeyPlaceholders } from '../../settings/configKeyLabels.ts';
import { isMaskedValue } from '../../shell/config/config.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Checkbox } from '../../shell/ui/Checkbox.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import {
  dropProviderName,
  formatConfigKeyTitle,
  groupConfigKeys,
  isSwitchedOn,
  isSwitchKey,
  loadProviderConfig,
  type ProviderConfigValue,
  type ProviderConfigValues,
  withLoadedValues,
} from './providerConfig.ts';

const messages = defineMessages({
  loadingConfig: {
    id: 'defaultProviderSetupForm.loadingConfig',
    defaultMessage: 'Loading configuration values...',
  },
  noConfigParameters: {
    id: 'defaultProviderSetupForm.noConfigParameters',
    defaultMessage: 'No configuration parameters for this provider.',
  },
  apiKeyPlaceholder: {
    id: 'defaultProviderSetupForm.apiKeyPlaceholder',
    defaultMessage: 'Your API key',
  },
  apiHostPlaceholder: {
    id: 'defaultProviderSetupForm.apiHostPlaceholder',
    defaultMessage: 'https://api.example.com',
  },
  modelsPlaceholder: {
    id: 'defaultProviderSetupForm.modelsPlaceholder',
    defaultMessage: 'model-a, model-b',
  },
  apiKeyLabel: { id: 'defaultProviderSetupForm.apiKeyLabel', defaultMessage: 'API Key' },
  apiHostLabel: { id: 'defaultProviderSetupForm.apiHostLabel', defaultMessage: 'API Host' },
  modelsLabel: { id: 'defaultProviderSetupForm.modelsLabel', defaultMessage: 'Models' },
  showOptions: {
    id: 'defaultProviderSetupForm.showOptions',
    defaultMessage: 'Show {count} options',
  },
  hideOptions: {
    id: 'defaultProviderSetupForm.hideOptions',
    defaultMessage: 'Hide {count} options',
  },
});

/** Settings whose names tell what they hold. */
const knownKinds = [
  { pattern: /api_key/i, label: messages.apiKeyLabel, placeholder: messages.apiKeyPlaceholder },
  {
    pattern: /api_url|host/i,
    label: messages.apiHostLabel,
    placeholder: messages.apiHostPlaceholder,
  },
  { pattern: /models/i, label: messages.modelsLabel, placeholder: messages.modelsPlaceholder },
];

interface DefaultProviderSetupFormProps {
  provider: ProviderDetails;
  configValues: ProviderConfigValues;
  /**
   * Takes a function from old to new values, so that a merge or an edit can build on the newest
   * values and not on those of an earlier render.
   */
  setConfigValues: (change: (values: ProviderConfigValues) => ProviderConfigValues) => void;
  validationErrors?: { readonly [name: string]: string };
  /**
   * False leaves out the optional fields together with the button that opens them.
   */
  showOptions?: boolean;
  /** The first field takes the focus when the stored values are there. */
  takesFocus?: boolean;
}

/** The settings of one provider; the dialog around it keeps and sends them. */
export function DefaultProviderSetupForm({
  provider,
  configValues,
  setConfigValues,
  validationErrors = {},
  showOptions = true,
  takesFocus = false,
}: DefaultProviderSetupFormProps) {
  const { formatMessage } = useIntl();
  const [loading, setLoading] = useState(true);
  const [open, setOpen] = useState(false);
  const load = useEffectEvent(() => loadProviderConfig(provider));
  // The parent may already hold typed values, so the loaded ones are merged in and do not simply
  // replace them. Loading ends in the same step, which lets the fields first appear with their
  // values.
  const keep = useEffectEvent((loaded: ProviderConfigValues) => {
    setConfigValues((typed) => withLoadedValues(typed, loaded));
    setLoading(false);
  });

  useEffect(() => {
    // The parent can outlive this form; without the flag, an answer that comes after unmounting
    // would still change the parent's values.
    let current = true;
    void load().then((loaded) => current && keep(loaded));
    return () => {
      current = false;
    };
  }, []);

  if (loading) {
    return (
      <output className="flex items-center gap-2 text-sm text-text-secondary">
        <Spinner />
        {formatMessage(messages.loadingConfig)}
      </output>
    );
  }
  const { main, optional } = groupConfigKeys(provider.metadata.config_keys);
  if (main.length === 0) {
    return (
      <p className="text-sm text-text-secondary">{formatMessage(messages.noConfigParameters)}</p>
    );
  }
  // Serves main and optional keys alike. Spreading the old entry keeps its `serverValue`, which
  // the field still needs for its placeholder after the first keystroke. The focus goes to the
  // first main key at most.
  const renderField = (key: ProviderConfigKey): ReactNode => (
    <ConfigKeyField
      key={key.name}
      providerName={provider.name}
      configKey={key}
      takesFocus={takesFocus && key === main[0]}
      value={configValues[key.name] ?? {}}
      error={validationErrors[key.name]}
      onChange={(value) =>
        setConfigValues((values) => ({ ...values, [key.name]: { ...values[key.name], value } }))
      }
    />
  );
  // Closing the options unmounts their fields, but typed text survives because it lives in the
  // parent's `configValues`.
  const count = optional.length;
  return (
    <div className="grid gap-4">
      {main.map(renderField)}
      {showOptions && count > 0 && (
        <>
          <Button
            variant="ghost"
            size="sm"
            className="-ml-2 justify-self-start px-2"
            aria-expanded={open}
            onClick={() => setOpen(!open)}
          >
            <ChevronRight aria-hidden className={open ? 'rotate-90' : ''} />
            {formatMessage(open ? messages.hideOptions : messages.showOptions, { count })}
          </Button>
          {open && optional.map(renderField)}
        </>
      )}
    </div>
  );
}

interface ConfigKeyFieldProps {
  providerName: string;
  configKey: ProviderConfigKey;
  value: ProviderConfigValue;
  error: string | undefined;
  takesFocus: boolean;
  onChange: (value: string) => void;
}

/**
 * Draws a checkbox for a switch key and a labelled text input for any other key, and reports both
 * kinds of edit as text.
 */
function ConfigKeyField(props: ConfigKeyFieldProps) {
  const { providerName, configKey, value, error, onChange } = props;
  const { formatMessage } = useIntl();
  const { name, secret, required } = configKey;
  const shortName = formatConfigKeyTitle(dropProviderName(name, providerName));

  // A checkbox yields a boolean, but entries hold strings, so it is reported as "true" or "false".
  if (isSwitchKey(configKey)) {
    return (
      <Checkbox
        id={`toggle-${name}`}
        checked={isSwitchedOn(configKey, value)}
        onChange={(event) => onChange(String(event.target.checked))}
      >
        {shortName}
      </Checkbox>
    );
  }

  // The first matching pattern wins, so order counts: a name with both "api_key" and "host" in it
  // is labelled as an API key.
  const kind = knownKinds.find(({ pattern }) => pattern.test(name));
  // An exact entry in `configKeyLabels` goes before the label found by pattern. With neither, the
  // label is the short title followed by the full name in brackets.
  const knownLabel = configKeyLabels.get(name) ?? (kind && formatMessage(kind.label));
  const { serverValue } = value;
  // A masked value is not the setting itself: placed in the field, it would become part of the
  // text that an edit reports. It serves as the placeholder instead, and `stored` stays empty.
  const stored = isMaskedValue(serverValue) ? '' : (serverValue ?? '');
  const words = name.replaceAll('_', ' ');
  // The first text that is not empty wins: masked value, default of the key, known placeholder,
  // placeholder of the kind, and last the name in words, where "service_region" becomes "Service
  // region".
  const placeholder =
    (isMaskedValue(serverValue) && serverValue.maskedValue) ||
    configKey.default ||
    configKeyPlaceholders.get(name) ||
    (kind ? formatMessage(kind.placeholder) : words.slice(0, 1).toUpperCase() + words.slice(1));
  // An undefined `value.value` means that the field is untouched, so the stored text shows, or
  // nothing for a secret. An empty string means that the user cleared it, and `??` keeps it empty
  // instead of bringing the stored text back.
  return (
    <Field
      error={error}
      label={
        <>
          {knownLabel ?? (
            <>
              {shortName} <span className="text-xs text-text-tertiary">({name})</span>
            </>
          )}
          {required && <span className="text-text-danger"> *</span>}
        </>
      }
    >
      <Input
        type={secret ? 'password' : 'text'}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- it comes after its dialog has opened
        autoFocus={props.takesFocus}
        autoComplete="off"
        spellCheck={false}
        aria-required={required}
        placeholder={placeholder}
        value={value.value ?? (secret ? '' : stored)}
        onChange={(event) => onChange(event.target.value)}
      />
    </Field>
  );
}
