/*
 * Shows the dialog in which one provider is set up, signed in to or removed. factsOf reads the
 * provider's config keys and setup steps, and the result selects a sign-in, a key form, an adapter
 * check or plain instructions. Saving and signing in both end in `finish`, which hands over to the
 * parent. Removal is a state laid over these views: askToRemove first finds out whether the
 * provider is in use, then remove does the work. Errors swap the dialog for FailureDialog, while
 * the typed values stay in the modal's own state.
 */
import { TriangleAlert } from 'lucide-react';
import { useId, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import {
  acpAuthenticateProvider,
  acpDeleteCustomProvider,
  acpDeleteProviderConfig,
  acpSaveProviderConfig,
  type ProviderDetails,
} from '../../agent/providers/providers.ts';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../shell/ui/Dialog.tsx';
import { AcpReadinessPanel } from './AcpReadinessPanel.tsx';
import {
  HuggingFaceSignInPrompt,
  huggingFaceProviderId,
} from '../local/HuggingFaceSignInPrompt.tsx';
import { DefaultProviderSetupForm } from './DefaultProviderSetupForm.tsx';
import { getCurrentModelAndProvider } from '../modelAndProvider.ts';
import {
  fieldsToSave,
  findMissingKeys,
  type ProviderConfigValues,
  saveProviderConfigValues,
} from './providerConfig.ts';
import { ProviderLogo } from './ProviderLogo.tsx';
import { ProviderSetupActions } from './ProviderSetupActions.tsx';
import { ProviderSignIn } from './ProviderSignIn.tsx';
import { SecureStorageNotice } from './SecureStorageNotice.tsx';
import { ExternalLink, renderStepWithCode, SetupSteps } from './SetupSteps.tsx';
import { useProviderDeviceCode } from './useProviderDeviceCode.ts';

const messages = defineMessages({
  deleteConfigHeader: {
    id: 'providerConfigurationModal.deleteConfigHeader',
    defaultMessage: 'Delete configuration for {providerName}',
  },
  configureHeader: {
    id: 'providerConfigurationModal.configureHeader',
    defaultMessage: 'Configure {providerName}',
  },
  cannotDeleteActive: {
    id: 'providerConfigurationModal.cannotDeleteActive',
    defaultMessage:
      "You cannot delete this provider while it's currently in use. Please switch to a different model first.",
  },
  deleteConfirmation: {
    id: 'providerConfigurationModal.deleteConfirmation',
    defaultMessage: 'This will permanently delete the current provider configuration.',
  },
  oauthSignInDescription: {
    id: 'providerConfigurationModal.oauthSignInDescription',
    defaultMessage: 'Sign in with your {providerName} account to use this provider',
  },
  addApiKeyDescription: {
    id: 'providerConfigurationModal.addApiKeyDescription',
    defaultMessage: 'Add your API key(s) for this provider to integrate into nimbrel',
  },
  oauthLoginFailed: {
    id: 'providerConfigurationModal.oauthLoginFailed',
    defaultMessage: 'OAuth login failed: {error}',
  },
  parameterRequired: {
    id: 'providerConfigurationModal.parameterRequired',
    defaultMessage: '{paramName} is required',
  },
  errorTitle: { id: 'providerConfigurationModal.errorTitle', defaultMessage: 'Error' },
  errorCheckingConfig: {
    id: 'providerConfigurationModal.errorCheckingConfig',
    defaultMessage: 'There was an error checking this provider configuration.',
  },
  checkConfigAgain: {
    id: 'providerConfigurationModal.checkConfigAgain',
    defaultMessage: 'Check your configuration again to use this provider.',
  },
  goBack: { id: 'providerConfigurationModal.goBack', defaultMessage: 'Go Back' },
  externalSetupIntro: {
    id: 'providerConfigurationModal.externalSetupIntro',
    defaultMessage: 'This provider is configured outside of nimbrel. Follow these steps:',
  },
  chooseModel: { id: 'providerConfigurationModal.chooseModel', defaultMessage: 'Choose model' },
  seeDocumentation: {
    id: 'providerConfigurationModal.seeDocumentation',
    defaultMessage: 'See the <link>documentation</link> for more details.',
  },
  cancel: { id: 'providerConfigurationModal.cancel', defaultMessage: 'Cancel' },
  removeConfiguration: {
    id: 'providerConfigurationModal.removeConfiguration',
    defaultMessage: 'Remove Configuration',
  },
  close: { id: 'providerConfigurationModal.close', defaultMessage: 'Close' },
  huggingFaceOAuthDescription: {
    id: 'providerConfigurationModal.huggingFaceOAuthDescription',
    defaultMessage:
      'Sign in to use Hugging Face Inference Providers without manually entering an API token.',
  },
});

interface ProviderConfigurationModalProps {
  provider: ProviderDetails;
  /** There is something to remove even when nothing is configured. */
  removable?: boolean;
  onClose: () => void;
  /**
   * When given, it is called after a success in place of `onClose`, so the parent has to close or
   * replace the dialog itself.
   */
  onConfigured?: (provider: ProviderDetails) => void | Promise<void>;
}

/** `active`: the provider is in use and cannot go. */
type Removal = 'none' | 'asked' | 'active';

/**
 * Derives the facts that choose the view. `signsIn` and `isStepsOnly` exclude each other, since
 * the first needs at least one key and the second needs none; the rendering below relies on that.
 */
function factsOf({ metadata, uses_acp }: ProviderDetails) {
  const keys = metadata.config_keys;
  // If no key is marked primary, all keys count as primary, so `primaryKeys` is empty only for a
  // provider without keys.
  const primary = keys.filter((key) => key.primary);
  // Missing steps count as none. A provider with neither keys nor steps is therefore not
  // steps-only and gets the ordinary form, without fields.
  const isStepsOnly = keys.length === 0 && (metadata.setup_steps ?? []).length > 0;
  return {
    primaryKeys: primary.length > 0 ? primary : keys,
    plainKeys: keys.filter((key) => !key.oauth_flow),
    signsIn: keys.some((key) => key.oauth_flow),
    asksForKey: keys.some((key) => key.secret),
    usesDeviceCode: keys.some((key) => key.device_code_flow),
    isStepsOnly,
    isAdapter: isStepsOnly && uses_acp,
  };
}

export function ProviderConfigurationModal({
  provider,
  removable = false,
  onClose,
  onConfigured,
}: ProviderConfigurationModalProps) {
  const { formatMessage } = useIntl();
  const { metadata, name } = provider;
  const providerName = metadata.display_name;
  const { primaryKeys, plainKeys, signsIn, usesDeviceCode, asksForKey, isStepsOnly, isAdapter } =
    factsOf(provider);

  // Shared by the form and ProviderSetupActions, which stands outside the form element and needs
  // the id to refer to it.
  const formId = useId();
  // Kept here and not in the form, because the form is unmounted while an error is shown and the
  // input has to outlive that. It starts empty and is changed through `setConfigValues`.
  const [values, setValues] = useState<ProviderConfigValues>({});
  // Maps the name of a config key to the message for its field.
  const [faults, setFaults] = useState<{ readonly [key: string]: string }>({});
  // While this is not 'none', the setup views are hidden and the title, description and actions
  // speak of the deletion.
  const [removal, setRemoval] = useState<Removal>('none');
  const [busy, setBusy] = useState(false);
  const [signingIn, setSigningIn] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const { deviceCode, clearDeviceCode } = useProviderDeviceCode(name);

  // Passes on the provider as it came in through the props; it is not read again after a save or
  // sign-in. Callers should take no more than its identity from it if they need fresh details.
  const finish = () => (onConfigured ? onConfigured(provider) : onClose());

  // Wraps saving and removing. A failure of the work ends up in `error` and does not reject, which
  // is why callers may drop the promise with `void`.
  async function run(work: () => Promise<unknown>): Promise<void> {
    setBusy(true);
    try {
      await work();
    } catch (failure) {
      setError(getErrorMessage(failure));
    } finally {
      // Also runs after a failure, so the actions are usable again when the user comes back from
      // the error view.
      setBusy(false);
    }
  }

  // Checks before it sends anything. With P_API_KEY missing, the faults become { P_API_KEY:
  // 'P_API_KEY is required' } and nothing is saved.
  function save(): void {
    const missing = findMissingKeys(metadata.config_keys, values);
    const texts = missing.map((key) => [
      key,
      formatMessage(messages.parameterRequired, { paramName: key }),
    ]);
    // Set before the early return and also when nothing is missing, since the empty object clears
    // the messages of an earlier attempt.
    setFaults(Object.fromEntries(texts));
    if (missing.length > 0) return;
    void run(async () => {
      await saveProviderConfigValues(provider, values);
      // Part of the same run: the dialog stays busy until the parent has finished, and an error
      // from there is shown like a failed save.
      await finish();
    });
  }

  // Has its own flag and error handling instead of using `run`, because its failures are worded as
  // a failed login and the sign-in button has its own waiting state.
  async function signIn(): Promise<void> {
    setSigningIn(true);
    // Drops the code of an earlier attempt, so that it is not on display while the new one is
    // awaited.
    clearDeviceCode();
    setError(null);
    try {
      // Keys outside the sign-in flow are stored first, so the agent has them by the time it
      // authenticates. If storing them fails, the sign-in is not started. With nothing to store,
      // the call is skipped.
      const fields = fieldsToSave(plainKeys, values);
      if (fields.length > 0) await acpSaveProviderConfig(name, fields);
      await acpAuthenticateProvider(name);
    } catch (failure) {
      setError(formatMessage(messages.oauthLoginFailed, { error: getErrorMessage(failure) }));
      // The `finally` block still runs on this way out, so the waiting state ends; what is skipped
      // is `finish`.
      return;
    } finally {
      setSigningIn(false);
    }
    await finish();
  }

  // Only decides which question to show; nothing is deleted until the user confirms and `remove`
  // runs.
  async function askToRemove(): Promise<void> {
    // A failed lookup is logged and becomes null, which matches no name, so the user gets the
    // ordinary confirmation.
    const current = await getCurrentModelAndProvider().catch((failure: unknown) => {
      console.error('Failed to check current provider:', failure);
      return null;
    });
    setRemoval(current?.provider === name ? 'active' : 'asked');
  }

  // If the call fails, `onClose` is not reached and `removal` stays as it was, so going back from
  // the error leads to the confirmation again.
  const remove = () =>
    run(async () => {
      const isCustom = provider.provider_type === 'Custom';
      // Custom providers are deleted as a whole, the other types lose their configuration; the
      // agent has a separate call for each.
      await (isCustom ? acpDeleteCustomProvider(name) : acpDeleteProviderConfig(name));
      onClose();
    });

  // Stands after the hooks, because React needs them to run in the same order on each render. The
  // component itself stays mounted, so its state is still there when `onBack` clears the error.
  if (error !== null) {
    return <FailureDialog error={error} onBack={() => setError(null)} />;
  }

  const isAsking = removal !== 'none';
  // The order matters: a pending removal outranks the setup texts, and sign-in outranks the key
  // text, because a sign-in key may be secret too.
  const describe = (): string => {
    if (removal === 'active') return formatMessage(messages.cannotDeleteActive);
    if (removal === 'asked') return formatMessage(messages.deleteConfirmation);
    if (signsIn) return formatMessage(messages.oauthSignInDescription, { providerName });
    // The request for an API key would mislead where no secret is asked for, so the provider's own
    // description is used; catalog entries use it as well.
    if (isStepsOnly || !asksForKey || provider.provider_type === 'Catalog') {
      return metadata.description;
    }
    return formatMessage(messages.addApiKeyDescription);
  };
  // Hands the form a copy of the provider narrowed to the given keys. The sign-in view passes
  // `plainKeys`, as the other keys are filled by signing in. There the form does not take the
  // focus either, since the sign-in button comes first.
  const form = (keys = metadata.config_keys) => (
    <DefaultProviderSetupForm
      provider={{ ...provider, metadata: { ...metadata, config_keys: keys } }}
      configValues={values}
      setConfigValues={setValues}
      validationErrors={faults}
      takesFocus={!signsIn}
    />
  );

  // A click outside does not close the dialog, so typed keys are not lost by accident. At most one
  // footer shows: the sign-in one, the one for outside setup, or ProviderSetupActions, which takes
  // over in each view once removal is asked for. The adapter panel gets its own labels and
  // callbacks instead of a footer here.
  return (
    <Dialog open disablePointerDismissal onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="max-h-[90vh] sm:max-w-[600px]">
        <DialogHeader>
          <DialogTitle className="flex items-center gap-3">
            {isAsking ? (
              <TriangleAlert
                className={classes(
                  'size-5 shrink-0',
                  removal === 'active' ? 'text-text-warning' : 'text-text-danger',
                )}
                aria-hidden
              />
            ) : (
              <ProviderLogo providerName={name} />
            )}
            {formatMessage(isAsking ? messages.deleteConfigHeader : messages.configureHeader, {
              providerName,
            })}
          </DialogTitle>
          <DialogDescription>{describe()}</DialogDescription>
        </DialogHeader>

        {!isAsking && signsIn && (
          <ProviderSignIn
            providerName={providerName}
            signingIn={signingIn}
            usesDeviceCode={usesDeviceCode}
            deviceCode={deviceCode}
            onSignIn={() => void signIn()}
          />
        )}
        {!isAsking && signsIn && plainKeys.length > 0 && form(plainKeys)}
        {!isAsking && name === huggingFaceProviderId && !signsIn && (
          <HuggingFaceSignInPrompt
            description={formatMessage(messages.huggingFaceOAuthDescription)}
            onSignedIn={() => void finish()}
          />
        )}
        {!isAsking && isAdapter && (
          <AcpReadinessPanel
            provider={provider}
            actionLabel={formatMessage(messages.chooseModel)}
            removeLabel={formatMessage(messages.removeConfiguration)}
            onConfigured={(ready) => onConfigured?.(ready)}
            onRemove={() => void askToRemove()}
            onError={setError}
          />
        )}
        {!isAsking && isStepsOnly && !isAdapter && (
          <>
            <p className="text-sm">{formatMessage(messages.externalSetupIntro)}</p>
            <SetupSteps steps={metadata.setup_steps ?? []} render={renderStepWithCode} />
          </>
        )}
        {!isAsking && isStepsOnly && metadata.model_doc_link && (
          <p className="text-sm">
            {formatMessage(messages.seeDocumentation, {
              // `words` is what stands between the link tags of the message, so translators can
              // place the link freely.
              link: (words) => (
                <ExternalLink key="link" url={metadata.model_doc_link}>
                  {words}
                </ExternalLink>
              ),
            })}
          </p>
        )}
        {!isAsking && !signsIn && !isStepsOnly && (
          <form
            id={formId}
            noValidate
            className="grid gap-4"
            onSubmit={(event) => {
              // Keeps the browser from submitting the form itself, which would load the page anew
              // and lose the dialog.
              event.preventDefault();
              save();
            }}
          >
            {form()}
            {asksForKey && <SecureStorageNotice />}
          </form>
        )}

        {signsIn && !isAsking && (
          <DialogFooter>
            {provider.is_configured && (
              <Button variant="destructive" onClick={() => void askToRemove()}>
                {formatMessage(messages.removeConfiguration)}
              </Button>
            )}
            <Button variant="outline" onClick={onClose}>
              {formatMessage(messages.cancel)}
            </Button>
          </DialogFooter>
        )}
        {isStepsOnly && !isAdapter && !isAsking && (
          <DialogFooter>
            <Button variant="outline" onClick={onClose}>
              {formatMessage(messages.close)}
            </Button>
          </DialogFooter>
        )}
        {(isAsking || (!signsIn && !isStepsOnly)) && (
          <ProviderSetupActions
            providerName={providerName}
            primaryParameters={primaryKeys}
            busy={busy}
            // Without settings there is nothing that could go.
            canDelete={(provider.is_configured && primaryKeys.length > 0) || removable}
            isActiveProvider={removal === 'active'}
            showDeleteConfirmation={isAsking}
            onCancel={onClose}
            formId={formId}
            onDelete={() => void askToRemove()}
            onConfirmDelete={() => void remove()}
            onCancelDelete={() => setRemoval('none')}
          />
        )}
      </DialogContent>
    </Dialog>
  );
}

/**
 * Takes the place of the setup dialog instead of lying on top of it. Each way of closing it calls
 * `onBack`, which clears the error and brings the setup dialog back; it does not close the setup
 * as a whole.
 */
function FailureDialog({ error, onBack }: { error: string; onBack: () => void }) {
  const { formatMessage } = useIntl();
  return (
    <Dialog open onOpenChange={(open) => !open && onBack()}>
      <DialogContent className="sm:max-w-[440px]">
        <DialogHeader>
          <DialogTitle>{formatMessage(messages.errorTitle)}</DialogTitle>
          <DialogDescription>{formatMessage(messages.errorCheckingConfig)}</DialogDescription>
        </DialogHeader>
        <pre className="max-h-60 overflow-y-auto rounded-lg bg-background-secondary px-3 py-2 font-sans text-sm whitespace-pre-wrap">
          {error}
        </pre>
        <p className="text-sm text-text-secondary">{formatMessage(messages.checkConfigAgain)}</p>
        <DialogFooter>
          <Button variant="outline" onClick={onBack}>
            {formatMessage(messages.goBack)}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
