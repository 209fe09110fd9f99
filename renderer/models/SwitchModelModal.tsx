/*
 * Lets the user choose a model, and a thinking effort where the model reasons, and applies the
 * choice to one session or to new chats. It works in one of two modes: if the installation names
 * models, only those are offered; otherwise the configured providers are loaded, then the models
 * of the selected one. The user's own steps are kept as a Selection, and the model shown is worked
 * out from it and the loaded list at each render. Submitting builds a ModelChoice, passes it to
 * changeModel and closes the dialog; while the list is loading and no model is known, it is put
 * off.
 */
import { HardDriveDownload, TriangleAlert } from 'lucide-react';
import {
  type ComponentProps,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import { getErrorMessage } from '../agent/agentErrors.ts';
import {
  acpListSettingsProviderDetails,
  acpReadThinkingEffort,
  acpSaveThinkingEffort,
  type ProviderDetails,
} from '../agent/providers.ts';
import type { SetView } from '../agent/views.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { Button } from '../shell/ui/Button.tsx';
import { Radio } from '../shell/ui/Checkbox.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../shell/ui/Dialog.tsx';
import { Field } from '../shell/ui/Field.tsx';
import { Input } from '../shell/ui/Input.tsx';
import { Select } from '../shell/ui/Select.tsx';
import { Spinner } from '../shell/ui/Spinner.tsx';
import { recordUsageEvent } from '../shell/usageEvents.ts';
import { getProviderMetadata, type ListedModel, type ModelChoice } from './modelAndProvider.ts';
import { type PredefinedModel, readPredefinedModels } from './predefinedModels.ts';
import { CUSTOM_MODEL, pickPreferredModel } from './preferredModel.ts';
import { recordRecentModel } from './recentModels.ts';
import { StyledSelect } from './StyledSelect.tsx';
import { useModelAndProvider } from './useModelAndProvider.ts';
import { useModelReasoning, useProviderModels } from './useProviderModels.ts';

const messages = defineMessages({
  title: { id: 'switchModelModal.title', defaultMessage: 'Switch models' },
  description: {
    id: 'switchModelModal.description',
    defaultMessage: 'Select a provider and model to use for your conversations.',
  },
  chooseModel: { id: 'switchModelModal.chooseModel', defaultMessage: 'Choose a model:' },
  recommended: { id: 'switchModelModal.recommended', defaultMessage: 'Recommended' },
  providerPlaceholder: {
    id: 'switchModelModal.providerPlaceholder',
    defaultMessage: 'Provider, type to search',
  },
  useOtherProvider: {
    id: 'switchModelModal.useOtherProvider',
    defaultMessage: 'Use other provider',
  },
  selectModelPlaceholder: {
    id: 'switchModelModal.selectModelPlaceholder',
    defaultMessage: 'Select a model, type to search',
  },
  loadingModels: { id: 'switchModelModal.loadingModels', defaultMessage: 'Loading models…' },
  noModelsListed: {
    id: 'switchModelModal.noModelsListed',
    defaultMessage: 'The provider lists no models. Type the name of the one you want.',
  },
  enterModelNotListed: {
    id: 'switchModelModal.enterModelNotListed',
    defaultMessage: 'Enter a model not listed...',
  },
  useTypedModel: { id: 'switchModelModal.useTypedModel', defaultMessage: 'Use: "{model}"' },
  customModelName: { id: 'switchModelModal.customModelName', defaultMessage: 'Custom model name' },
  typeModelName: { id: 'switchModelModal.typeModelName', defaultMessage: 'Type model name here' },
  backToModelList: {
    id: 'switchModelModal.backToModelList',
    defaultMessage: 'Back to model list',
  },
  localModelsTitle: {
    id: 'switchModelModal.localModelsTitle',
    defaultMessage: 'Local models need to be downloaded first',
  },
  localModelsDescription: {
    id: 'switchModelModal.localModelsDescription',
    defaultMessage:
      'To use local inference, you need to download a model to your computer first. Go to Settings → Models to manage local models.',
  },
  goToSettings: { id: 'switchModelModal.goToSettings', defaultMessage: 'Go to Settings' },
  couldNotContactProvider: {
    id: 'switchModelModal.couldNotContactProvider',
    defaultMessage: 'Could not contact provider',
  },
  checkProviderConfig: {
    id: 'switchModelModal.checkProviderConfig',
    defaultMessage: 'Check your provider configuration in Settings → Providers',
  },
  thinkingEffort: { id: 'switchModelModal.thinkingEffort', defaultMessage: 'Thinking Effort' },
  selectEffortLevel: {
    id: 'switchModelModal.selectEffortLevel',
    defaultMessage: 'Select effort level',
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
  cancel: { id: 'switchModelModal.cancel', defaultMessage: 'Cancel' },
  selectModelButton: { id: 'switchModelModal.selectModelButton', defaultMessage: 'Select model' },
});

const effortMessages = defineMessages({
  off: {
    id: 'switchModelModal.thinkingEffortOff',
    defaultMessage: 'Off - No extended thinking',
  },
  low: {
    id: 'switchModelModal.claudeEffortLow',
    defaultMessage: 'Low - Minimal thinking, fastest responses',
  },
  medium: {
    id: 'switchModelModal.claudeEffortMedium',
    defaultMessage: 'Medium - Moderate thinking',
  },
  high: {
    id: 'switchModelModal.claudeEffortHigh',
    defaultMessage: 'High - Deep reasoning (default)',
  },
  max: {
    id: 'switchModelModal.claudeEffortMax',
    defaultMessage: 'Max - No constraints on thinking depth',
  },
});
/**
 * The order is that of the select. Each entry needs a text of the same key in effortMessages.
 */
const efforts = ['off', 'low', 'medium', 'high', 'max'] as const;
type Effort = (typeof efforts)[number];

/**
 * Stands among the provider options as an action, not a provider. ProviderSelect catches it, so it
 * does not get into a Selection.
 */
const OTHER_PROVIDER = 'configure_providers';

interface SwitchModelModalProps {
  /** Null changes the model of new chats. */
  sessionId: string | null;
  /**
   * Also called when changeModel reports no change, and after setView when the user leaves for
   * another view. The dialog is rendered as open throughout, so the caller has to stop rendering
   * it.
   */
  onClose: () => void;
  setView: SetView;
  /**
   * Called only after a successful change, and before onClose.
   */
  onModelSelected?: (model: string, provider: string) => void;
  /**
   * Goes before the current provider as the first selection, and moves the first focus to the
   * submit button.
   */
  initialProvider?: string | null | undefined;
  titleOverride?: string;
  /**
   * Goes before the current model of the shared state; null and an empty text both fall back to
   * that.
   */
  sessionModel?: string | null;
  sessionProvider?: string | null;
  /** Gets the focus when the dialog closes, instead of what opened it. */
  finalFocus?: ComponentProps<typeof DialogContent>['finalFocus'];
}

/** What the user has chosen so far in the selects. */
interface Selection {
  /**
   * Empty when none is chosen.
   */
  provider: string;
  /**
   * Kept as typed, spaces included; it is trimmed when checked and when submitted.
   */
  model: string;
  /** The model's name is typed instead of chosen. */
  typed: boolean;
  /** The user emptied the field, so no model is picked for him. */
  cleared: boolean;
}

/**
 * Takes anything, since the value comes from storage or from request parameters. A text that is
 * not in the list gives undefined, and the caller's next fallback applies.
 */
const findEffort = (text: unknown): Effort | undefined => efforts.find((effort) => effort === text);

/** What was stored or chosen; nothing at first. */
function useEffortChoice(): [Effort | undefined, (effort: Effort) => void] {
  const [chosen, setChosen] = useState<Effort>();
  // The flag set by the cleanup keeps an answer that comes after the dialog has gone from setting
  // state.
  useEffect(() => {
    let current = true;
    acpReadThinkingEffort().then(
      (stored) => {
        const known = findEffort(stored);
        // Null or an unknown level leaves the choice undefined, which lets the level of a
        // predefined model count.
        if (known && current) setChosen(known);
      },
      (error: unknown) => console.warn('Could not read thinking effort, using default:', error),
    );
    return () => {
      current = false;
    };
  }, []);
  return [chosen, setChosen];
}

/** Nothing while they load, null when they cannot be read. */
function useConfiguredProviders(isNeeded: boolean): readonly ProviderDetails[] | null | undefined {
  const [providers, setProviders] = useState<readonly ProviderDetails[] | null>();
  useEffect(() => {
    // Without a need nothing is requested and the result stays undefined for good, so undefined
    // means loading only when isNeeded is true.
    if (!isNeeded) return undefined;
    let current = true;
    acpListSettingsProviderDetails().then(
      (all) => current && setProviders(all.filter((provider) => provider.is_configured)),
      (error: unknown) => {
        console.error('Failed to query providers:', error);
        // Null ends the waiting: isLoading becomes false, and the model field is not rendered.
        if (current) setProviders(null);
      },
    );
    return () => {
      current = false;
    };
  }, [isNeeded]);
  return providers;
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
  const currentModel = sessionModel || state.currentModel;
  const currentProvider = sessionProvider || state.currentProvider;

  // Read once per opening. The mode thus cannot change under the user, and the entries stay the
  // same objects, by which the radio list recognises the chosen one.
  const [predefined] = useState(readPredefinedModels);
  const isPredefined = predefined.length > 0;
  const [pickedEntry, setPickedEntry] = useState<PredefinedModel>();
  const entry = pickedEntry ?? predefined.find(({ name }) => name === currentModel);

  const providers = useConfiguredProviders(!isPredefined);
  // With 'a' as the current provider and 'b' given, the current model belongs to 'a' and is not
  // carried over. If 'a' itself is given, the model stays selected.
  const isOther = Boolean(initialProvider) && initialProvider !== currentProvider;
  const [touched, setTouched] = useState<Selection>();
  // Until the first choice the selection follows the props and the shared state, so a current
  // model that arrives late still shows up. After that only touched counts.
  const selection = touched ?? {
    provider: initialProvider || currentProvider || '',
    model: isOther ? '' : (currentModel ?? ''),
    typed: false,
    cleared: false,
  };
  const list = useProviderModels(selection.provider, providers ?? []);
  const isListed = providers?.some(({ name }) => name === selection.provider) ?? false;
  // Waits for the providers, and then for the models only if the selected provider is a configured
  // one. An empty or unknown provider has no list to wait for, so a submit is checked at once
  // instead of being held.
  const isLoading = !isPredefined && !list && (providers === undefined || isListed);
  // A model is suggested only while the user has said nothing about it: an emptied field stays
  // empty, and so does a text field that has yet to be filled.
  const mayPick = !selection.model && !selection.typed && !selection.cleared;
  const listed = list?.models ?? [];
  const preferred = pickPreferredModel(listed.map(({ name }) => ({ value: name })));
  // The suggestion is not written into the selection, so it appears by itself as soon as the list
  // is there.
  const model = mayPick ? (preferred ?? '') : selection.model;

  const chosen = isPredefined
    ? { provider: entry?.provider ?? '', model: entry?.name ?? '' }
    : { provider: selection.provider, model };
  const listedModel = listed.find(({ name }) => name === model);
  // Null says that the model is known but not whether it reasons; undefined says that it is not in
  // the list, as with a typed name.
  const listedReasoning = isPredefined
    ? (entry?.reasoning ?? null)
    : listedModel && (listedModel.reasoning ?? null);
  const reasoning = useModelReasoning(chosen.provider, chosen.model, listedReasoning);
  // A plain false from the lookup is final. Only null, for unknown, lets the entry's own flag
  // decide.
  const isReasoning = reasoning ?? (isPredefined && entry?.reasoning === true);
  const [chosenEffort, setEffort] = useEffortChoice();
  const ownEffort = isPredefined ? entry?.request_params?.thinking_effort : undefined;
  // The stored or picked level goes first, then that of the predefined entry, then 'off'. With
  // nothing stored and 'high' in the entry the result is 'high'; with 'low' stored it is 'low'.
  const effort = chosenEffort ?? findEffort(ownEffort) ?? 'off';

  // Faults are worked out at each render but shown only after the first attempt. From then on they
  // also disable the submit button until the choice is complete.
  const [submitted, setSubmitted] = useState(false);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState('');
  // A name of nothing but spaces counts as missing.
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

  async function toChoice(): Promise<ModelChoice> {
    // The copy matters: submit sets request_params on the result, and the predefined entry must
    // not change with it.
    if (isPredefined && entry) return { ...entry, reasoning: reasoning ?? entry.reasoning };
    const { provider } = selection;
    // A rejection here ends up in the catch of submit, so the dialog stays open and shows the
    // message.
    const { display_name: subtext } = await getProviderMetadata(provider);
    // An unknown answer is left out altogether instead of being passed on as null.
    return { name: model.trim(), provider, subtext, ...(reasoning !== null && { reasoning }) };
  }

  /** The user has agreed to a model that is still being looked up. */
  const [isDue, setDue] = useState(false);
  // An effect event runs with the values of the latest render, so submit sees the model that has
  // just arrived, although the effect does not list it as a dependency.
  const submitDue = useEffectEvent(() => {
    // Cleared first, so that one agreement leads to one submit. If the list brought no model, that
    // submit shows the fault.
    setDue(false);
    void submit();
  });
  // Loading also ends when the list fails or the providers cannot be read, so an agreement is not
  // held for ever.
  useEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- the models have arrived
    if (isDue && !isLoading) submitDue();
  }, [isDue, isLoading]);

  function choose(change: Selection): void {
    // A new choice withdraws the agreement, which was given for the earlier one.
    setDue(false);
    setTouched(change);
  }

  async function submit(): Promise<void> {
    // Only a missing model has to wait. If the current model is selected already, it can be
    // submitted while the list is still loading.
    if (isLoading && !model) {
      setDue(true);
      return;
    }
    // Set behind the wait above, so that no fault appears for a model that may still arrive.
    setSubmitted(true);
    if (!isValid || busy) return;
    setBusy(true);
    setFailure('');
    try {
      const choice = await toChoice();
      if (isReasoning) {
        // Builds a new object and keeps the other parameters; the level in the choice wins over
        // one that the entry brought along.
        choice.request_params = { ...choice.request_params, thinking_effort: effort };
        // The level is also saved as a setting of its own. A failure there is logged only, since
        // the choice carries the level anyway.
        await acpSaveThinkingEffort(effort).catch((error: unknown) =>
          console.warn('Could not save thinking effort:', error),
        );
      }
      // Without a change nothing is recorded and onModelSelected is not called, but the dialog
      // still closes.
      if (await state.changeModel(sessionId, choice)) {
        recordUsageEvent('model');
        // These are still the values from the render in which submit began, so what gets recorded
        // is the model being left: going from 'a' to 'b' records 'a'.
        if (currentModel && currentProvider) {
          // A failure to record is ignored, as the model has been changed by then.
          await recordRecentModel(currentProvider, currentModel).catch(() => undefined);
        }
        onModelSelected?.(choice.name, choice.provider);
      }
      // Reached only if nothing was thrown; after an error the dialog stays open, with the
      // selection intact for another try.
      onClose();
    } catch (error) {
      setFailure(getErrorMessage(error));
    } finally {
      // Runs on failure too, or the submit button would stay disabled.
      setBusy(false);
    }
  }

  // Choosing a provider empties the model and both flags, so that the new provider's preferred
  // model is suggested. A change from the model field resets cleared unless it sets the flag
  // itself.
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
            // Without this the browser would submit the form itself and load a page.
            event.preventDefault();
            void submit();
          }}
        >
          {isPredefined ? (
            <PredefinedModels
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
                    // The view is switched before the dialog closes, as in the way to the settings
                    // below.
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
                  provider={selection.provider}
                  isCustomProvider={list?.provider.provider_type === 'Custom'}
                  isLoading={isLoading}
                  models={listed}
                  error={list?.error ?? null}
                  warning={list?.warning ?? null}
                  model={model}
                  typed={selection.typed}
                  fault={shownFaults.model}
                  onChange={(change) => choose({ ...selection, cleared: false, ...change })}
                  onOpenSettings={() => {
                    setView('settings');
                    onClose();
                  }}
                />
              )}
            </>
          )}
          {isReasoning && (
            <Field label={formatMessage(messages.thinkingEffort)}>
              <Select
                aria-label={formatMessage(messages.thinkingEffort)}
                placeholder={formatMessage(messages.selectEffortLevel)}
                value={effort}
                onValueChange={setEffort}
                options={efforts.map((value) => ({
                  value,
                  label: formatMessage(effortMessages[value]),
                }))}
              />
            </Field>
          )}
          {failure && (
            <p role="alert" className="text-sm text-text-danger">
              {failure}
            </p>
          )}
          <DialogFooter>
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

interface ProviderSelectProps {
  /**
   * Null and undefined look alike here: the list is empty and lacks the entry for other providers
   * too.
   */
  providers: readonly ProviderDetails[] | null | undefined;
  value: string;
  /**
   * Gets an empty text when the selection is cleared.
   */
  onChange: (provider: string) => void;
  /** The user wants a provider that is not set up yet. */
  onOther: () => void;
}

function ProviderSelect({ providers, value, onChange, onOther }: ProviderSelectProps) {
  const { formatMessage } = useIntl();
  const placeholder = formatMessage(messages.providerPlaceholder);
  const options = (providers ?? []).map(({ name, metadata }) => ({
    value: name,
    label: metadata.display_name,
  }));
  const other = { value: OTHER_PROVIDER, label: formatMessage(messages.useOtherProvider) };
  // The extra entry comes last and is searched by its label like the rest. It is left out of the
  // lookup for the value, and a provider that is not configured shows the placeholder.
  return (
    <StyledSelect
      aria-label={placeholder}
      placeholder={placeholder}
      isClearable
      options={providers ? [...options, other] : []}
      value={options.find((option) => option.value === value) ?? null}
      onChange={(option) => {
        // The action must not reach onChange, where it would be taken for the name of a provider.
        if (option?.value === OTHER_PROVIDER) onOther();
        else onChange(option?.value ?? '');
      }}
    />
  );
}

interface ModelFieldProps {
  provider: string;
  /**
   * Drops the entry that leads to the text field. A name can still be typed into the search, which
   * offers it when nothing matches.
   */
  isCustomProvider: boolean;
  isLoading: boolean;
  models: readonly ListedModel[];
  error: string | null;
  warning: string | null;
  model: string;
  typed: boolean;
  fault: string | undefined;
  /**
   * Leaving out cleared means false.
   */
  onChange: (change: { model: string; typed: boolean; cleared?: boolean }) => void;
  onOpenSettings: () => void;
}

/**
 * Shows one of four things, tested in this order: the hint to download a local model, a text field
 * below an error, the text field by itself, or the searchable list.
 */
function ModelField(props: ModelFieldProps) {
  const { provider, isLoading, models, error, warning, model, typed, fault, onChange } = props;
  const { formatMessage } = useIntl();
  const [search, setSearch] = useState('');

  // Tested before the error, so a local provider without models gets the hint in either case.
  // While loading, an empty list says nothing yet.
  if (provider === 'local' && !isLoading && models.length === 0) {
    return (
      <Notice icon={HardDriveDownload} title={formatMessage(messages.localModelsTitle)}>
        <p>{formatMessage(messages.localModelsDescription)}</p>
        <Button variant="outline" size="sm" className="mt-2" onClick={props.onOpenSettings}>
          {formatMessage(messages.goToSettings)}
        </Button>
      </Notice>
    );
  }

  // Sets typed with each key, so deleting the whole name does not bring the suggested model back.
  const nameField = (
    <Field label={formatMessage(messages.customModelName)} error={fault}>
      <Input
        value={model}
        placeholder={formatMessage(messages.typeModelName)}
        onChange={(event) => onChange({ model: event.target.value, typed: true })}
      />
    </Field>
  );
  // There is no list to return to here, hence no button for it, and the name can be typed at once.
  if (error) {
    return (
      <>
        <Notice icon={TriangleAlert} title={formatMessage(messages.couldNotContactProvider)} warns>
          <p>{error}</p>
          <p>{formatMessage(messages.checkProviderConfig)}</p>
        </Notice>
        {nameField}
      </>
    );
  }
  // The way back leaves the model empty and neither flag set, so the preferred model is suggested
  // again.
  if (typed) {
    return (
      <div className="relative">
        {nameField}
        <Button
          variant="ghost"
          size="xs"
          className="absolute -top-0.5 right-0"
          onClick={() => onChange({ model: '', typed: false })}
        >
          {formatMessage(messages.backToModelList)}
        </Button>
      </div>
    );
  }

  const isEmpty = !isLoading && models.length === 0;
  const placeholder = formatMessage(
    isLoading ? messages.loadingModels : messages.selectModelPlaceholder,
  );
  // The value is made from the model's name and not looked up, so a name that the list lacks still
  // shows. While loading it is hidden, and the placeholder tells the state.
  return (
    <div>
      <StyledSelect
        aria-label={placeholder}
        placeholder={placeholder}
        isClearable
        isDisabled={isLoading}
        options={findOptions()}
        value={model && !isLoading ? { value: model, label: model } : null}
        onSearch={setSearch}
        onChange={(option) => {
          // This entry switches to the text field. A name taken from the search arrives as an
          // ordinary option with typed false, so the list stays in place and shows it.
          if (option?.value === CUSTOM_MODEL) onChange({ model: '', typed: true });
          else onChange({ model: option?.value ?? '', typed: false, cleared: !option });
        }}
      />
      <FaultText>{fault}</FaultText>
      {(warning || isEmpty) && (
        <Notice icon={TriangleAlert} warns>
          {warning ?? formatMessage(messages.noModelsListed)}
        </Notice>
      )}
    </div>
  );

  function findOptions() {
    const text = search.trim();
    const options = models.map(({ name }) => ({ value: name, label: name }));
    // The search is emptied whenever the list closes, so each opening starts with this full list.
    if (!text) {
      const label = formatMessage(messages.enterModelNotListed);
      return props.isCustomProvider ? options : [...options, { value: CUSTOM_MODEL, label }];
    }
    // Case is ignored, and the entry for an unlisted model is not among the matches.
    const found = options.filter(({ value }) => value.toLowerCase().includes(text.toLowerCase()));
    if (found.length > 0) return found;
    // If 'my-model' matches nothing, the only option has the value 'my-model' and reads: Use:
    // "my-model". Enter in the search thus accepts an unlisted name.
    return [{ value: text, label: formatMessage(messages.useTypedModel, { model: text }) }];
  }
}

function FaultText({ children }: { children: string | undefined }) {
  // Without a text there is no element, so the alert role enters the page together with its
  // message.
  if (!children) return null;
  return (
    <p role="alert" className="mt-1 text-xs text-text-danger">
      {children}
    </p>
  );
}

interface NoticeProps {
  icon: typeof TriangleAlert;
  title?: string;
  /**
   * Gives the box the role of an alert, which screen readers announce, and colours the icon.
   */
  warns?: boolean;
  children: ReactNode;
}

/**
 * The prop is renamed because JSX takes only a capitalised name for a component.
 */
function Notice({ icon: Icon, title, warns = false, children }: NoticeProps) {
  return (
    <div
      role={warns ? 'alert' : undefined}
      className="mt-2 grid grid-cols-[16px_1fr] gap-2 rounded-lg border bg-background-secondary px-3 py-2.5 text-sm text-text-secondary"
    >
      <Icon
        className={warns ? 'mt-0.5 size-4 text-text-warning' : 'mt-0.5 size-4'}
        strokeWidth={1.75}
        aria-hidden
      />
      <div className="min-w-0 wrap-anywhere">
        {title && <b className="text-text-primary">{title}</b>}
        {children}
      </div>
    </div>
  );
}

interface PredefinedModelsProps {
  models: readonly PredefinedModel[];
  /**
   * Has to be one of the objects in models, since the radio is checked by identity.
   */
  chosen: PredefinedModel | undefined;
  onChoose: (model: PredefinedModel) => void;
  fault: string | undefined;
}

function PredefinedModels({ models, chosen, onChoose, fault }: PredefinedModelsProps) {
  const { formatMessage } = useIntl();
  // The shared name makes the radios one group. An entry without an id is keyed by provider and
  // name, and an alias that contains 'recommended' in lower case earns the badge.
  return (
    <fieldset className="grid gap-1">
      <legend className="mb-1 text-sm">{formatMessage(messages.chooseModel)}</legend>
      <div className="grid max-h-64 gap-0.5 overflow-y-auto rounded-lg border p-1">
        {models.map((model) => (
          <Radio
            key={model.id ?? `${model.provider}/${model.name}`}
            name="predefined-model"
            className="cursor-pointer rounded-md px-2 py-1.5 hover:bg-background-secondary"
            checked={model === chosen}
            onChange={() => onChoose(model)}
          >
            {model.alias || model.name}
            {model.alias?.includes('recommended') && (
              <span className="ml-2 rounded-sm bg-background-tertiary px-1.5 text-xs text-text-secondary">
                {formatMessage(messages.recommended)}
              </span>
            )}
            <span className="block text-xs text-text-tertiary">
              {model.subtext} • {model.provider}
            </span>
          </Radio>
        ))}
      </div>
      <FaultText>{fault}</FaultText>
    </fieldset>
  );
}
