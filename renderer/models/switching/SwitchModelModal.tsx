/*
 * Lets the user pick a provider and a model, or one of the predefined models, and applies the
 * choice to a chat or to new chats. Most of what is shown is derived on each render: the user's
 * own change wins over the current model, and an empty model may be filled from the loaded list.
 * Submitting either waits for that list or checks the choice, saves the effort, changes the model
 * and reports it. Which of the two forms appears is settled when the dialog mounts; both share the
 * effort, the faults and the submit.
 */
import { type ComponentProps, useEffect, useEffectEvent, useRef, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { acpSaveThinkingEffort } from '../../agent/providers/providers.ts';
import type { SetView } from '../../agent/views.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { isPublished, projectLinks } from '../../shell/projectLinks.ts';
import { Button } from '../../shell/ui/Button.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../shell/ui/Dialog.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { recordUsageEvent } from '../../shell/usageEvents.ts';
import { FaultText } from '../providers/FaultText.tsx';
import { ExternalLink } from '../providers/SetupSteps.tsx';
import { getProviderMetadata, type ModelChoice } from '../modelAndProvider.ts';
import { ModelField } from './ModelField.tsx';
import { PredefinedModelList } from './PredefinedModelList.tsx';
import { type PredefinedModel, readPredefinedModels } from '../predefinedModels.ts';
import { pickPreferredModel } from './preferredModel.ts';
import { ProviderSelect } from './ProviderSelect.tsx';
import { recordRecentModel } from './recentModels.ts';
import { findEffort, useEffortChoice } from './thinkingEffort.ts';
import { ThinkingEffortField } from './ThinkingEffortField.tsx';
import { useModelAndProvider } from '../useModelAndProvider.ts';
import {
  useConfiguredProviders,
  useModelReasoning,
  useProviderModels,
} from './useProviderModels.ts';

const messages = defineMessages({
  title: { id: 'switchModelModal.title', defaultMessage: 'Switch models' },
  description: {
    id: 'switchModelModal.description',
    defaultMessage: 'Select a provider and model to use for your conversations.',
  },
  selectModel: {
    id: 'switchModelModal.selectModel',
    defaultMessage: 'Please select a model',
  },
  selectProvider: {
    id: 'switchModelModal.selectProvider',
    defaultMessage: 'Please select a provider',
  },
  selectOrEnterModel: {
    id: 'switchModelModal.selectOrEnterModel',
    defaultMessage: 'Please select or enter a model',
  },
  quickStartGuide: {
    id: 'switchModelModal.quickStartGuide',
    defaultMessage: 'Quick start guide',
  },
  cancel: { id: 'switchModelModal.cancel', defaultMessage: 'Cancel' },
  selectModelButton: { id: 'switchModelModal.selectModelButton', defaultMessage: 'Select model' },
});

interface SwitchModelModalProps {
  /** Null changes the model of new chats. */
  sessionId: string | null;
  onClose: () => void;
  setView: SetView;
  /**
   * Called after the model has been changed and before onClose; not called when changeModel gives
   * a falsy result or throws.
   */
  onModelSelected?: (model: string, provider: string) => void;
  /**
   * Preselects this provider. If it differs from the current one, the current model is dropped and
   * the provider's preferred model is picked.
   */
  initialProvider?: string | null | undefined;
  titleOverride?: string;
  sessionModel?: string | null;
  sessionProvider?: string | null;
  /** Gets the focus when the dialog closes, instead of what opened it. */
  finalFocus?: ComponentProps<typeof DialogContent>['finalFocus'];
}

interface Selection {
  provider: string;
  model: string;
  /** The model's name is typed instead of chosen. */
  typed: boolean;
  /** The user emptied the field, so no model is picked for him. */
  cleared: boolean;
}

/** The choice of a provider and its model, or of one of the models that this installation names. */
export function SwitchModelModal({
  sessionId,
  onClose,
  setView,
  onModelSelected,
  initialProvider,
  titleOverride,
  sessionModel,
  sessionProvider,
  finalFocus,
}: SwitchModelModalProps) {
  const { formatMessage } = useIntl();
  const submitButton = useRef<HTMLButtonElement>(null);
  const state = useModelAndProvider();
  // A session's own values go before those of the shared state; an empty string counts as not
  // given.
  const currentModel = sessionModel || state.currentModel;
  const currentProvider = sessionProvider || state.currentProvider;

  // Read once per mount. The entries must stay the same objects across renders, because the list
  // finds the checked one by identity.
  const [predefined] = useState(readPredefinedModels);
  const isPredefined = predefined.length > 0;
  const [pickedEntry, setPickedEntry] = useState<PredefinedModel>();
  // Until the user picks, the first entry with the current model's name is preselected; its
  // provider is not compared.
  const entry = pickedEntry ?? predefined.find(({ name }) => name === currentModel);

  const providers = useConfiguredProviders(!isPredefined);
  const isOther = Boolean(initialProvider) && initialProvider !== currentProvider;
  // Undefined until the user changes something. Up to then the selection is derived anew, so it
  // still follows the providers as they arrive.
  const [touched, setTouched] = useState<Selection>();
  const firstProvider = initialProvider || currentProvider || '';
  // A chat may outlive its provider.
  const isGone = providers?.every(({ name }) => name !== firstProvider) ?? false;
  // While providers is not loaded, isGone is false and the first provider stays selected. Once a
  // list lacks it, an empty list included, provider and model both start empty and the user has to
  // choose.
  const selection = touched ?? {
    provider: isGone ? '' : firstProvider,
    model: isOther || isGone ? '' : (currentModel ?? ''),
    typed: false,
    cleared: false,
  };
  const list = useProviderModels(selection.provider, providers ?? []);
  // Null providers do not count as loading, so a submit is then checked at once instead of waiting
  // for a list.
  const isLoading = !isPredefined && !list && providers !== null && selection.provider !== '';
  // A model is filled in only where the user has left the matter open. With initialProvider p, no
  // current model and a list of other and gpt-4o, the empty model becomes gpt-4o; after the field
  // is cleared it stays empty and counts as a fault.
  const mayPick = !selection.model && !selection.typed && !selection.cleared;
  const listed = list?.models ?? [];
  const preferred = pickPreferredModel(listed.map(({ name }) => ({ value: name })));
  const model = mayPick ? (preferred ?? '') : selection.model;

  const chosen = isPredefined
    ? { provider: entry?.provider ?? '', model: entry?.name ?? '' }
    : { provider: selection.provider, model };
  const listedModel = listed.find(({ name }) => name === model);
  // Three cases besides true and false matter here: undefined means the model is not in the list,
  // as with a typed name, while null means it is known but says nothing about reasoning.
  const listedReasoning = isPredefined
    ? (entry?.reasoning ?? null)
    : listedModel && (listedModel.reasoning ?? null);
  const reasoning = useModelReasoning(chosen.provider, chosen.model, listedReasoning);
  const isReasoning = reasoning === true;
  const [chosenEffort, setEffort] = useEffortChoice();
  const ownEffort = isPredefined ? entry?.request_params?.thinking_effort : undefined;
  // The user's choice wins, then the effort the predefined entry asks for if findEffort accepts
  // it, then off.
  const effort = chosenEffort ?? findEffort(ownEffort) ?? 'off';

  const [submitted, setSubmitted] = useState(false);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState('');
  // Computed on every render, so a fault vanishes as soon as its field is filled. They are shown
  // only after a first submit.
  const faults = isPredefined
    ? { model: entry ? undefined : formatMessage(messages.selectModel) }
    : {
        provider: selection.provider ? undefined : formatMessage(messages.selectProvider),
        model: model.trim() ? undefined : formatMessage(messages.selectOrEnterModel),
      };
  const isValid = Object.values(faults).every((fault) => !fault);
  const shownFaults: { provider?: string | undefined; model?: string | undefined } = submitted
    ? faults
    : {};

  // Expects a valid selection. The predefined entry is spread into a new object, so submit can set
  // request_params without altering the entry in the list. A typed name is trimmed, and reasoning
  // is left out while it is null.
  async function toChoice(): Promise<ModelChoice> {
    if (isPredefined && entry) return { ...entry, reasoning: reasoning ?? entry.reasoning };
    const { provider } = selection;
    const { display_name: subtext } = await getProviderMetadata(provider);
    return { name: model.trim(), provider, subtext, ...(reasoning !== null && { reasoning }) };
  }

  /** The user has agreed to a model that is still being looked up. */
  const [isDue, setDue] = useState(false);
  // An effect event sees the values of the latest render, so the submit uses the model just picked
  // from the list, while the effect depends on its two flags alone. The flag is cleared first, so
  // one agreement leads to one submit. If the list brought no model, that submit shows the fault.
  const submitDue = useEffectEvent(() => {
    setDue(false);
    void submit();
  });
  useEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- the models have arrived
    if (isDue && !isLoading) submitDue();
  }, [isDue, isLoading]);

  // Any change withdraws an agreement that is still waiting, as it was given for the former
  // selection.
  function choose(change: Selection): void {
    setDue(false);
    setTouched(change);
  }

  async function submit(): Promise<void> {
    // Waits only if there is no model yet. A current or typed model is submitted without the list.
    if (isLoading && !model) {
      setDue(true);
      return;
    }
    setSubmitted(true);
    if (!isValid || busy) return;
    setBusy(true);
    setFailure('');
    try {
      const choice = await toChoice();
      // The effort goes into the choice before the model is changed. Saving it as a setting may
      // fail without stopping the switch; that is only logged.
      if (isReasoning) {
        choice.request_params = { ...choice.request_params, thinking_effort: effort };
        await acpSaveThinkingEffort(effort).catch((error: unknown) =>
          console.warn('Could not save thinking effort:', error),
        );
      }
      // On a falsy result nothing is recorded or reported, yet the dialog closes.
      if (await state.changeModel(sessionId, choice)) {
        recordUsageEvent('model');
        // These are the values of the render that submitted, so the model being left is recorded,
        // not the new one. A failure here is ignored because the switch has already happened.
        if (currentModel && currentProvider) {
          await recordRecentModel(currentProvider, currentModel).catch(() => undefined);
        }
        onModelSelected?.(choice.name, choice.provider);
      }
      onClose();
    } catch (error) {
      // Keeps the dialog open with the message, so the user can try again; the next submit clears
      // it.
      setFailure(getErrorMessage(error));
    } finally {
      setBusy(false);
    }
  }

  // The dialog is open as long as it is mounted; dismissing it merely calls onClose, and the
  // parent has to remove it.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        className="sm:max-w-[500px]"
        // With the provider given, its best model is chosen already.
        {...(initialProvider && { initialFocus: submitButton })}
        {...(finalFocus !== undefined && { finalFocus })}
      >
        <DialogHeader>
          <DialogTitle>{titleOverride ?? formatMessage(messages.title)}</DialogTitle>
          <DialogDescription>{formatMessage(messages.description)}</DialogDescription>
        </DialogHeader>
        <form
          className="grid gap-4"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and reload the page.
            event.preventDefault();
            void submit();
          }}
        >
          {isPredefined ? (
            <PredefinedModelList
              models={predefined}
              chosen={entry}
              onChoose={setPickedEntry}
              fault={shownFaults.model}
            />
          ) : (
            <>
              <div>
                <ProviderSelect
                  providers={providers}
                  value={selection.provider}
                  onOther={() => {
                    // Leaves for the provider setup without changing any model.
                    setView('ConfigureProviders');
                    onClose();
                  }}
                  onChange={(provider) =>
                    choose({ provider, model: '', typed: false, cleared: false })
                  }
                />
                <FaultText>{shownFaults.provider}</FaultText>
              </div>
              {selection.provider && providers && (
                <ModelField
                  list={list}
                  model={model}
                  typed={selection.typed}
                  fault={shownFaults.model}
                  onChange={(change) => choose({ ...selection, cleared: false, ...change })}
                  onOpenSettings={() => {
                    setView('settings', { section: 'local-inference' });
                    onClose();
                  }}
                />
              )}
            </>
          )}
          {isReasoning && <ThinkingEffortField value={effort} onChange={setEffort} />}
          {failure && (
            <p role="alert" className="text-sm text-text-danger">
              {failure}
            </p>
          )}
          <DialogFooter>
            {isPublished(projectLinks.quickStart) && (
              <span className="mr-auto self-center text-sm">
                <ExternalLink url={projectLinks.quickStart}>
                  {formatMessage(messages.quickStartGuide)}
                </ExternalLink>
              </span>
            )}
            <Button variant="outline" onClick={onClose}>
              {formatMessage(messages.cancel)}
            </Button>
            <Button ref={submitButton} type="submit" disabled={busy || (submitted && !isValid)}>
              {(busy || isDue) && <Spinner />}
              {formatMessage(messages.selectModelButton)}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
