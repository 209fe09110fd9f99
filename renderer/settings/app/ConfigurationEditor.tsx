/*
 * Lets the user edit the plain values of the configuration in a dialog, one small form per key.
 * `editableConfig` picks the values on offer, `useDrafts` holds what was typed over them, and each
 * `ConfigRow` saves its own key alone through `upsert`. The drafts live in the editor and not in
 * the rows, so the editor can tell whether anything is unsaved and can drop it all at once. When
 * the configuration is read anew, a draft survives only if the value beneath it is still the same.
 */
import { Check } from 'lucide-react';
import { type FormEvent, useEffect, useId, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { providerNames } from '../../agent/providers/providerNames.ts';
import { useStore } from '../../lib/store.ts';
import { refreshCurrentModelAndProvider } from '../../models/modelAndProvider.ts';
import { explainSystemErrors } from '../../shell/failures/systemErrors.ts';
import { classes } from '../../shell/classes.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { showErrorToast, showSuccessToast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from '../../shell/ui/Dialog.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { configKeyLabel, editableConfig } from './editableConfig.ts';

const messages = defineMessages({
  title: { id: 'configSettings.title', defaultMessage: 'Configuration' },
  description: {
    id: 'configSettings.description',
    defaultMessage: 'Edit your Orvane configuration settings',
  },
  descriptionWithProvider: {
    id: 'configSettings.descriptionWithProvider',
    defaultMessage: 'Edit your Orvane configuration settings (current settings for {provider})',
  },
  edit: { id: 'configSettings.editConfiguration', defaultMessage: 'Edit Configuration' },
  editor: { id: 'configSettings.configurationEditor', defaultMessage: 'Configuration Editor' },
  noSettings: {
    id: 'configSettings.noSettings',
    defaultMessage: 'No configuration settings found.',
  },
  enterValue: { id: 'configSettings.enterValue', defaultMessage: 'Enter {name}' },
  save: { id: 'configSettings.saveValue', defaultMessage: 'Save {name}' },
  saving: { id: 'configSettings.saving', defaultMessage: 'Saving...' },
  reset: { id: 'configSettings.resetChanges', defaultMessage: 'Reset Changes' },
  done: { id: 'configSettings.done', defaultMessage: 'Done' },
  updated: { id: 'configSettings.configUpdated', defaultMessage: 'Configuration Updated' },
  updatedMsg: {
    id: 'configSettings.configUpdatedMsg',
    defaultMessage: 'Successfully saved "{name}"',
  },
  saveFailed: { id: 'configSettings.saveFailed', defaultMessage: 'Save Failed' },
  saveFailedMsg: { id: 'configSettings.saveFailedMsg', defaultMessage: 'Failed to save "{name}"' },
  wasReset: { id: 'configSettings.configReset', defaultMessage: 'Configuration Reset' },
  wasResetMsg: {
    id: 'configSettings.configResetMsg',
    defaultMessage: 'All changes have been reverted',
  },
});

/**
 * `stored` is the text in the configuration and `draft` the text in the field; they are equal when
 * nothing was typed. The row keeps neither of them itself and reports each edit through `onEdit`.
 */
interface ConfigRowProps {
  configKey: string;
  stored: string;
  draft: string;
  onEdit: (text: string) => void;
}

function ConfigRow({ configKey, stored, draft, onEdit }: ConfigRowProps) {
  const { formatMessage } = useIntl();
  const { upsert } = useConfig();
  const id = useId();
  const [isSaving, setSaving] = useState(false);
  // Keeps the text that failed together with the reason, so that the reason can be tied to that
  // text.
  const [failure, setFailure] = useState<{ draft: string; reason: string }>();
  const name = configKeyLabel(configKey);
  const isChanged = draft !== stored;
  // The reason shows only beside the text that failed. If saving `abc` fails, typing `abcd` hides
  // the message, and going back to `abc` brings it up again.
  const reason = failure?.draft === draft ? failure.reason : undefined;
  const saveLabel = formatMessage(isSaving ? messages.saving : messages.save, { name });

  const save = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    setSaving(true);
    try {
      // Saves the draft as it was when the form was submitted, since `draft` belongs to that
      // render. The catch below stores the same text with its reason.
      await upsert(configKey, draft, false);
      showSuccessToast({
        title: formatMessage(messages.updated),
        msg: formatMessage(messages.updatedMsg, { name }),
      });
      // The default model is two of these keys.
      void refreshCurrentModelAndProvider();
    } catch (error) {
      // The full error goes to the console, the toast only names the key, and the reason itself
      // stands under the field.
      console.error('Failed to save config:', error);
      setFailure({ draft, reason: getErrorMessage(error) });
      showErrorToast({
        title: formatMessage(messages.saveFailed),
        msg: formatMessage(messages.saveFailedMsg, { name }),
      });
    } finally {
      // Runs after success and failure alike; otherwise a failed save would leave the button
      // disabled for good.
      setSaving(false);
    }
  };

  // A form per row lets Enter save that row. The submit button is disabled while nothing has
  // changed or a save is running, and browsers then ignore Enter as well, so the same row is not
  // submitted twice.
  return (
    <form
      onSubmit={(event) => void save(event)}
      className="grid grid-cols-[200px_minmax(0,1fr)_auto] items-center gap-x-2 gap-y-1"
    >
      <label htmlFor={id} title={configKey} className="text-sm wrap-anywhere">
        {name}
      </label>
      <Input
        id={id}
        value={draft}
        spellCheck={false}
        placeholder={formatMessage(messages.enterValue, { name })}
        aria-invalid={reason !== undefined}
        className={classes(isChanged && 'border-border-info')}
        onChange={(event) => onEdit(event.target.value)}
      />
      <Button
        type="submit"
        variant="outline"
        className="w-9 px-0"
        aria-label={saveLabel}
        title={saveLabel}
        disabled={!isChanged || isSaving}
      >
        {isSaving ? <Spinner /> : <Check aria-hidden />}
      </Button>
      {reason && (
        <p role="alert" className="col-start-2 text-xs wrap-anywhere text-text-danger">
          {explainSystemErrors(reason)}
        </p>
      )}
    </form>
  );
}

/** What was typed over the stored values. Each text holds until the value under it changes. */
function useDrafts(config: object, stored: ReadonlyMap<string, string>) {
  // `config` and `stored` are kept beside the drafts as they were when last compared. `stored` is
  // a new map at each render, so only `config` can tell whether something was read anew.
  const [typed, setTyped] = useState({ config, stored, drafts: new Map<string, string>() });
  // Sets state during render, which React answers by rendering again at once, before the old
  // drafts reach the screen. It ends after one round, because the new state holds the current
  // `config`.
  if (typed.config !== config) {
    // Compares the old and new text under each draft. If a key held `5` and the user typed `7`,
    // the draft stays while the key still reads `5`; once it reads `7` after saving, or `9` from
    // elsewhere, the draft goes and the row shows the stored text.
    const kept = [...typed.drafts].filter(([key]) => stored.get(key) === typed.stored.get(key));
    setTyped({ config, stored, drafts: new Map(kept) });
  }
  return {
    drafts: typed.drafts,
    // Copies the map instead of changing it, so the state seen by the current render stays as it
    // was.
    edit: (key: string, text: string) =>
      setTyped({ ...typed, drafts: new Map(typed.drafts).set(key, text) }),
    // Keeps `config` and `stored`, so the next render does not take this for a newly read
    // configuration.
    discard: () => setTyped({ ...typed, drafts: new Map() }),
  };
}

/** The agent's configuration as plain text, key by key. */
export function ConfigurationEditor() {
  const { formatMessage } = useIntl();
  const { config, loadConfig } = useConfig();
  const [isOpen, setOpen] = useState(false);
  const stored = editableConfig(config);
  const { drafts, edit, discard } = useDrafts(config, stored);
  // Other windows and the choice of a model write the configuration, too.
  useEffect(() => {
    // A failed load is only logged; the editor goes on with the configuration it already has.
    loadConfig().catch((error: unknown) => console.error('Failed to load configuration:', error));
  }, [loadConfig]);

  const providerId = stored.get('NIMBREL_PROVIDER') ?? '';
  // A provider without a known display name appears under its id.
  const provider = useStore(providerNames, (names) => names[providerId] ?? providerId);
  const description = formatMessage(
    provider ? messages.descriptionWithProvider : messages.description,
    { provider },
  );
  // Counts real differences, not drafts: text typed back to its stored value leaves a draft behind
  // but is no change.
  const hasChanges = [...drafts].some(([key, text]) => text !== stored.get(key));
  // Reverts unsaved text only. What a row has already saved is part of the configuration and
  // stays.
  const reset = () => {
    discard();
    showSuccessToast({
      title: formatMessage(messages.wasReset),
      msg: formatMessage(messages.wasResetMsg),
    });
  };
  const changeOpen = (opens: boolean) => {
    // When the dialog itself asks to close, for example on Escape, unsaved text goes with it, so
    // the next opening starts from the stored values.
    if (!opens) discard();
    setOpen(opens);
  };

  // While there are unsaved changes a click beside the dialog does not close it, so a slip of the
  // pointer cannot cost the typed text. A row shows its draft if there is one and the stored text
  // otherwise; `??` keeps a field that was emptied on purpose empty.
  return (
    <Dialog open={isOpen} disablePointerDismissal={hasChanges} onOpenChange={changeOpen}>
      <SettingsCard
        title={formatMessage(messages.title)}
        description={description}
        action={
          <DialogTrigger render={<Button variant="outline" size="sm" />}>
            {formatMessage(messages.edit)}
          </DialogTrigger>
        }
      />
      <DialogContent className="grid-rows-[auto_minmax(0,1fr)_auto] sm:max-w-2xl">
        <DialogHeader>
          <DialogTitle>{formatMessage(messages.editor)}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        <div className="-m-1 grid content-start gap-2 overflow-y-auto p-1">
          {[...stored].map(([key, text]) => (
            <ConfigRow
              key={key}
              configKey={key}
              stored={text}
              draft={drafts.get(key) ?? text}
              onEdit={(typed) => edit(key, typed)}
            />
          ))}
          {stored.size === 0 && (
            <p className="py-6 text-center text-sm text-text-secondary">
              {formatMessage(messages.noSettings)}
            </p>
          )}
        </div>
        <DialogFooter>
          {hasChanges && (
            <Button variant="outline" onClick={reset}>
              {formatMessage(messages.reset)}
            </Button>
          )}
          <Button onClick={() => setOpen(false)}>{formatMessage(messages.done)}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
