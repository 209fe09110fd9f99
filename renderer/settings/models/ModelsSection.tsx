/*
 * Shows the current model with a line beneath it, offers to switch models or configure providers,
 * and lets the user clear both defaults. The line beneath is the model's own subtext if it has
 * one, otherwise the provider's display name, which is looked up asynchronously. Clearing goes
 * through a confirmation and ends in a reload of the app, so this section doesn't update its own
 * state after success.
 */
import { useEffect, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { acpClearDefaults } from '../../agent/providers/providers.ts';
import type { SetView } from '../../agent/views.ts';
import { getProviderMetadata } from '../../models/modelAndProvider.ts';
import {
  hasPredefinedModels,
  modelDisplayName,
  modelSubtext,
} from '../../models/predefinedModels.ts';
import { SwitchModelModal } from '../../models/switching/SwitchModelModal.tsx';
import { useModelAndProvider } from '../../models/useModelAndProvider.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { prefetchScreen } from '../../shell/navigation/prefetch.ts';
import { showErrorToast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ConfirmationModal } from '../../shell/ui/ConfirmationModal.tsx';
import { SettingsCard } from '../../shell/ui/SettingRow.tsx';

const messages = defineMessages({
  switchModels: { id: 'modelSettingsButtons.switchModels', defaultMessage: 'Switch models' },
  configureProviders: {
    id: 'modelSettingsButtons.configureProviders',
    defaultMessage: 'Configure providers',
  },
  resetTitle: { id: 'modelsSection.resetTitle', defaultMessage: 'Reset Provider and Model' },
  resetDescription: {
    id: 'modelsSection.resetDescription',
    defaultMessage: 'Clear your selected model and provider settings to start fresh',
  },
  resetButton: {
    id: 'resetProviderSection.resetButton',
    defaultMessage: 'Reset Provider and Model',
  },
  resetConsequence: {
    id: 'resetProviderSection.resetDescription',
    defaultMessage:
      "This will clear your selected model and provider settings. If no defaults are available, you'll be taken to the welcome screen to set them up again.",
  },
  cancel: { id: 'userMessage.cancel', defaultMessage: 'Cancel' },
  unknownProviderTitle: {
    id: 'modelAndProviderContext.unknownProviderTitle',
    defaultMessage: 'Provider name lookup',
  },
  unknownProviderMsg: {
    id: 'modelAndProviderContext.unknownProviderMsg',
    defaultMessage: 'Unknown provider in config -- please inspect your config.yaml',
  },
});

/** Keeps a line's height while its text is on the way. */
const BLANK = '\u00a0';

/** Empty while it is looked up, and without a provider. */
function useProviderName(provider: string | null): string {
  const { formatMessage } = useIntl();
  // The name is kept with the provider it belongs to, so a render can tell whether it still fits
  // the current one.
  const [found, setFound] = useState({ provider: '', name: '' });
  useEffect(() => {
    if (!provider) return;
    // Belongs to one run of the effect. The cleanup clears it when the provider changes or the
    // component unmounts, so a slow answer for an earlier provider can't overwrite a later one.
    let isWanted = true;
    getProviderMetadata(provider).then(
      ({ display_name: name }) => isWanted && setFound({ provider, name }),
      () => {
        // An outdated lookup stays silent here too; otherwise a toast would appear for a provider
        // that is no longer shown.
        if (!isWanted) return;
        // A failed lookup falls back to the raw provider id, so the line still says something next
        // to the toast.
        setFound({ provider, name: provider });
        showErrorToast({
          title: formatMessage(messages.unknownProviderTitle),
          msg: formatMessage(messages.unknownProviderMsg),
        });
      },
    );
    return () => {
      isWanted = false;
    };
  }, [provider, formatMessage]);
  // Right after a change from provider "a" to "b", found still holds "a", so this gives an empty
  // string until the answer for "b" arrives. A null provider never equals the stored string and
  // gives an empty string as well.
  return found.provider === provider ? found.name : '';
}

/**
 * The configure button is left out when models are predefined. The modal is mounted just while
 * isSwitching is true, so it starts with fresh state at each opening, and it gets a null session
 * because no chat is being changed from here.
 */
function ModelSettingsButtons({ setView }: { setView: SetView }) {
  const { formatMessage } = useIntl();
  const [isSwitching, setSwitching] = useState(false);
  return (
    <>
      {!hasPredefinedModels() && (
        <Button
          variant="outline"
          size="sm"
          onClick={() => setView('ConfigureProviders')}
          {...prefetchScreen('/configure-providers')}
        >
          {formatMessage(messages.configureProviders)}
        </Button>
      )}
      <Button size="sm" onClick={() => setSwitching(true)}>
        {formatMessage(messages.switchModels)}
      </Button>
      {isSwitching && (
        <SwitchModelModal sessionId={null} setView={setView} onClose={() => setSwitching(false)} />
      )}
    </>
  );
}

function ResetProviderSection() {
  const { formatMessage } = useIntl();
  const [isAsking, setAsking] = useState(false);
  // Separate from isAsking, because the dialog stays open, marked as submitting, while the
  // defaults are being cleared.
  const [isResetting, setResetting] = useState(false);
  // On success neither flag is lowered, so the dialog stays in its submitting state until the
  // reload replaces the page. On failure both are lowered, which closes the dialog before the
  // toast reports the error.
  const reset = async () => {
    setResetting(true);
    try {
      await acpClearDefaults();
      // Has to wait for the clearing to finish, or the reloaded app could still read the old
      // defaults.
      desktopBridge.reloadApp();
    } catch (error) {
      setResetting(false);
      setAsking(false);
      console.error('Failed to reset provider and model:', error);
      showErrorToast({ title: formatMessage(messages.resetTitle), msg: getErrorMessage(error) });
    }
  };
  return (
    <SettingsCard
      title={formatMessage(messages.resetTitle)}
      description={formatMessage(messages.resetDescription)}
    >
      <div className="flex items-center gap-4 border-t pt-3">
        <p className="flex-1 text-xs text-pretty text-text-secondary">
          {formatMessage(messages.resetConsequence)}
        </p>
        <Button variant="outline" size="sm" onClick={() => setAsking(true)}>
          {formatMessage(messages.resetButton)}
        </Button>
      </div>
      <ConfirmationModal
        isOpen={isAsking}
        title={formatMessage(messages.resetTitle)}
        message={formatMessage(messages.resetConsequence)}
        confirmLabel={formatMessage(messages.resetButton)}
        cancelLabel={formatMessage(messages.cancel)}
        isSubmitting={isResetting}
        onConfirm={() => void reset()}
        onCancel={() => setAsking(false)}
      />
    </SettingsCard>
  );
}

/** The model of new chats. */
export function ModelsSection({ setView }: { setView: SetView }) {
  const { currentModel, currentProvider } = useModelAndProvider();
  // With no current model the empty string is passed, and an empty display name further down is
  // replaced by BLANK to keep the line's height.
  const subtext = modelSubtext(currentModel ?? '');
  // Passing null when there is a subtext skips the lookup, and with it the error toast, for a name
  // that would not be shown. The hook itself is still called on every render, as React requires.
  const providerName = useProviderName(subtext ? null : currentProvider);
  return (
    <section id="models" className="flex flex-col gap-3">
      <SettingsCard
        title={
          <span className="wrap-anywhere">{modelDisplayName(currentModel ?? '') || BLANK}</span>
        }
        description={subtext || providerName || BLANK}
        action={<ModelSettingsButtons setView={setView} />}
      />
      <ResetProviderSection />
    </section>
  );
}
