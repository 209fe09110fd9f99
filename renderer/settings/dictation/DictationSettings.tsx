/*
 * Draws the dictation settings: the choice of a provider, then what that provider needs, then the
 * microphone. The chosen provider is read from the config and saved back to it, so what is shown
 * follows the config and not a local copy. Which providers exist and whether they are configured
 * comes from a shared store, asked for again when the config changes and when the list is opened.
 * Only an API key being typed is held locally, in its own row, until it is saved or dropped.
 */
import { useEffect, useEffectEvent, useId, useRef, useState } from 'react';
import {
  DICTATION_PROVIDER,
  dictationProviders,
  getDictationConfig,
  PREFERRED_MICROPHONE,
} from '../../agent/providers/dictation.ts';
import type { DictationProviderStatus } from '../../agent/records/localModels.ts';
import { useStore } from '../../lib/store.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { useFeatures } from '../../shell/config/FeaturesContext.tsx';
import { useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { SettingRow } from '../../shell/ui/SettingRow.tsx';
import { useSaveConfig } from '../agentConfig/useAgentConfig.tsx';
import { dictationMessages as texts } from './dictationMessages.ts';
import { LocalModelManager } from './LocalModelManager.tsx';
import { MicrophoneSelector } from './MicrophoneSelector.tsx';

/**
 * Stands for "no provider" in the list only. The config holds an empty string for it, and the two
 * are exchanged where the Select reads and reports its value.
 */
const DISABLED = 'disabled';
const LOCAL = 'local';

/**
 * Only the first letter changes for other names, so 'local' is shown as 'Local'.
 */
const labelOf = (provider: string) =>
  provider === 'model'
    ? 'Model (Native Audio)'
    : provider.charAt(0).toUpperCase() + provider.slice(1);

/**
 * Returns nothing rather than the promise, so that it can be given to useEffect as it is: React
 * takes what an effect returns for its cleanup. A failure is only logged, and the list goes on
 * showing what the store holds.
 */
function loadProviders(): void {
  getDictationConfig().catch((error: unknown) => {
    console.error('Failed to load the dictation providers:', error);
  });
}

export function DictationSettings() {
  const { formatMessage } = useIntl();
  const { config } = useConfig();
  const { localInference, isLoading } = useFeatures();
  const save = useSaveConfig();
  const providers = useStore(dictationProviders);
  const stored = config[DICTATION_PROVIDER];
  // Waits for the features to load. Without the check of isLoading, a stored 'local' would count
  // as lost before it is known whether this computer can run models, and the choice would be
  // erased.
  const hasLost = stored === LOCAL && !isLoading && !localInference;
  // Empty for a lost choice too, so the list shows "disabled" at once, without waiting for the
  // save below.
  const provider = typeof stored === 'string' && !hasLost ? stored : '';
  // Undefined until the providers are there, or if the stored one is not among them; the rows
  // below the choice are then left out.
  const status = providers?.[provider];
  const microphone = config[PREFERRED_MICROPHONE];

  // Another choice, model or key may change who is ready.
  useEffect(loadProviders, [config]);
  // An effect event sees the latest save without being a dependency, so the effect runs when
  // hasLost changes and not on each render.
  const switchOff = useEffectEvent(() => save(DICTATION_PROVIDER, ''));
  useEffect(() => {
    if (hasLost) void switchOff();
  }, [hasLost]);

  // Providers that are not configured can be chosen as well: the row for entering their key
  // appears only after the choice.
  const options = Object.entries(providers ?? {}).map(([name, { configured }]) => ({
    value: name,
    label: configured ? labelOf(name) : `${labelOf(name)} ${formatMessage(texts.notConfigured)}`,
  }));
  return (
    <div>
      <SettingRow
        label={formatMessage(texts.provider)}
        description={formatMessage(texts.providerDescription)}
        control={
          <Select
            aria-label={formatMessage(texts.provider)}
            className="h-8 w-48 text-sm"
            options={[{ value: DISABLED, label: formatMessage(texts.disabled) }, ...options]}
            value={provider || DISABLED}
            onOpen={loadProviders}
            onValueChange={(name) => void save(DICTATION_PROVIDER, name === DISABLED ? '' : name)}
          />
        }
      />
      {status && (
        <>
          {provider === LOCAL ? (
            <LocalModelManager />
          ) : status.usesProviderConfig ? (
            <KeyElsewhere {...status} />
          ) : (
            <ApiKeyRow key={provider} {...status} />
          )}
          <MicrophoneSelector
            selectedDeviceId={typeof microphone === 'string' && microphone ? microphone : null}
            onDeviceChange={(id) => void save(PREFERRED_MICROPHONE, id ?? '')}
          />
        </>
      )}
    </div>
  );
}

/** The service is also one for models, whose settings hold the key. */
function KeyElsewhere({ configured, settingsPath, description }: DictationProviderStatus) {
  const { formatMessage } = useIntl();
  const path = settingsPath ?? '';
  return (
    <div className="border-t py-3 text-xs text-text-secondary">
      <p>{description}</p>
      {configured ? (
        <p className="text-text-success">
          {formatMessage(texts.configuredIn, { settingsPath: path })}
        </p>
      ) : (
        <p>
          {formatMessage(texts.configureApiKey, {
            settingsPath: path,
            b: (parts) => <b key="path">{parts}</b>,
          })}
        </p>
      )}
    </div>
  );
}

/**
 * Stands outside the component to stay the same function. React calls a new ref callback on each
 * render, which would pull the focus back to the field at every keystroke.
 */
const focusField = (field: HTMLInputElement | null) => field?.focus();

/**
 * An undefined text means that the buttons are shown, while any string, even an empty one, means
 * that the form is open. The parent gives the row the provider as its key, so a half-typed key is
 * dropped when another provider is chosen.
 */
function ApiKeyRow({ configured, configKey, description }: DictationProviderStatus) {
  const { formatMessage } = useIntl();
  const save = useSaveConfig();
  const formId = useId();
  const [typed, setTyped] = useState<string>();
  const opener = useRef<HTMLButtonElement>(null);
  const title = formatMessage(texts.apiKey);

  function close(): void {
    setTyped(undefined);
    // The button comes back in the place of the field.
    requestAnimationFrame(() => opener.current?.focus());
  }
  // Without a key the stored one is removed. The form closes only if the save reports success, so
  // what was typed survives a failed one.
  async function store(key: string | undefined): Promise<void> {
    if (configKey && (await save(configKey, key, true))) close();
  }
  const needed = formatMessage(texts.required);
  return (
    <SettingRow
      label={title}
      description={
        <>
          {configured ? `${needed} ${formatMessage(texts.configured)}` : needed}
          <span className="block">{description}</span>
        </>
      }
      control={
        typed === undefined && (
          <>
            {configured && (
              <Button size="sm" variant="ghost" onClick={() => void store(undefined)}>
                {formatMessage(texts.removeApiKey)}
              </Button>
            )}
            <Button ref={opener} size="sm" variant="outline" onClick={() => setTyped('')}>
              {formatMessage(configured ? texts.updateApiKey : texts.addApiKey)}
            </Button>
          </>
        )
      }
    >
      {typed !== undefined && (
        <Form
          id={formId}
          className="flex items-center gap-2"
          onSubmit={() => typed.trim() && void store(typed.trim())}
        >
          <Input
            type="password"
            ref={focusField}
            aria-label={title}
            className="h-8 text-sm"
            placeholder={formatMessage(texts.enterApiKey)}
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
          />
          <Button size="sm" type="submit" disabled={!typed.trim()}>
            {formatMessage(texts.save)}
          </Button>
          <Button size="sm" variant="outline" onClick={close}>
            {formatMessage(texts.cancel)}
          </Button>
        </Form>
      )}
    </SettingRow>
  );
}
