/*
 * Shows the model in use and lets the user change it, through the cloud picker for a cloud
 * provider and a general menu otherwise. A pick in either goes through switchToModel, which waits
 * for the agent before it records the old model and tells the parent. The dialog reports its own
 * choice through a callback. Apart from these, an effect replaces a retired cloud model without
 * counting that as a user's choice. Answers can arrive after the provider or session has changed,
 * so the hooks here compare them with the current state before using them.
 */
import { ChevronDown } from 'lucide-react';
import { lazy, type Ref, Suspense, useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  chooseDefaultCloudModel,
  CLOUD_PROVIDER_NAME,
  isCloudProvider,
  isRetiredCloudModel,
} from '../../../shared/cloudModels.ts';
import type { RecentModel } from '../../../shared/settings.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import type { MessageInference } from '../../agent/message.ts';
import { providerNames } from '../../agent/providers/providerNames.ts';
import { acpListProviderDetails, acpReadThinkingEffort } from '../../agent/providers/providers.ts';
import type { SetView } from '../../agent/views.ts';
import { useStore } from '../../lib/store.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../shell/ui/DropdownMenu.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { recordUsageEvent } from '../../shell/usageEvents.ts';
import { CloudModelPicker } from '../cloud/CloudModelPicker.tsx';
import {
  getProviderMetadata,
  lookupModelReasoning,
  type ModelChoice,
} from '../modelAndProvider.ts';
import { modelMenus, modelTriggerClass } from './modelTrigger.ts';
import { modelDisplayName } from '../predefinedModels.ts';
import { readRecentModels, recordRecentModel } from './recentModels.ts';
import { setSessionModelPreset } from '../cloud/useCloudModelPreset.ts';
import { useModelAndProvider } from '../useModelAndProvider.ts';

/**
 * Loaded when first rendered, which keeps the dialog out of the initial bundle. React's lazy needs
 * a default export, so the named one is wrapped.
 */
const SwitchModelModal = lazy(async () => ({
  default: (await import('./SwitchModelModal.tsx')).SwitchModelModal,
}));
const ModelSettingsDialog = lazy(async () => ({
  default: (await import('../local/ModelSettingsDialog.tsx')).ModelSettingsDialog,
}));

const messages = defineMessages({
  selectModel: { id: 'modelsBottomBar.selectModel', defaultMessage: 'Select Model' },
  currentModel: { id: 'modelsBottomBar.currentModel', defaultMessage: 'Current model' },
  loadingModel: { id: 'modelsBottomBar.loadingModel', defaultMessage: 'Loading model...' },
  resolvedModel: { id: 'modelsBottomBar.resolvedModel', defaultMessage: 'Resolved model' },
  recentModels: { id: 'modelsBottomBar.recentModels', defaultMessage: 'Recent' },
  changeModel: { id: 'modelsBottomBar.changeModel', defaultMessage: 'Change Model' },
  localModelSettings: {
    id: 'modelsBottomBar.localModelSettings',
    defaultMessage: 'Local Model Settings',
  },
  localModelSettingsTitle: {
    id: 'modelsBottomBar.localModelSettingsTitle',
    defaultMessage: 'Local Model Settings — {modelName}',
  },
});

interface ModelsBottomBarProps {
  /** Null on the home screen, where the change goes to the default. */
  sessionId: string | null;
  /**
   * Matters to the cloud picker alone; the general menu ignores it.
   */
  routingPaused: boolean;
  dropdownRef?: Ref<HTMLDivElement>;
  setView: SetView;
  /**
   * When this or the provider is null or empty, the current default is shown in its place.
   */
  sessionModel: string | null;
  sessionProvider: string | null;
  /**
   * Tells which model really answered when the requested name stands for another one.
   */
  latestInference: MessageInference | null;
  /**
   * Called after a change has succeeded, never for a refused one.
   */
  onModelChanged: (chosen: { model: string; provider: string }) => void;
  sessionLoaded: boolean;
  disabled?: boolean;
}

/**
 * The id is kept with the answer so that useProvider can tell whom it belongs to.
 */
interface KnownProvider {
  id: string;
  displayName: string;
  defaultModel: string;
  /**
   * Empty for a provider that does not carry the cloud's display name.
   */
  cloudModels: readonly string[];
}

/** What the agent tells of the shown provider; nothing until it has answered for this one. */
function useProvider(id: string | null): KnownProvider | undefined {
  const [known, setKnown] = useState<KnownProvider>();
  useEffect(() => {
    if (!id) return undefined;
    // The cleanup sets this to false, so an answer for a provider that is no longer shown is
    // dropped, however late it comes.
    let current = true;
    const keep = (provider: KnownProvider) => current && setKnown(provider);
    getProviderMetadata(id).then(
      ({ display_name, default_model, known_models }) => {
        // The set removes repeated names and keeps the order in which they first appear.
        const names = new Set(known_models.map(({ name }) => name));
        const cloudModels = display_name === CLOUD_PROVIDER_NAME ? [...names] : [];
        const displayName = display_name || id;
        return keep({ id, displayName, defaultModel: default_model, cloudModels });
      },
      (error: unknown) => {
        console.error('Failed to get provider default model:', error);
        // A failure also counts as an answer: the id serves as the name, so the label can read
        // 'p/m1' instead of waiting forever.
        return keep({ id, displayName: id, defaultModel: '', cloudModels: [] });
      },
    );
    return () => {
      current = false;
    };
  }, [id]);
  // Right after a change of provider the state still holds the old one. Comparing ids gives
  // undefined then, not the wrong name.
  return known?.id === id ? known : undefined;
}

/** The account's cloud models as they were when the picker was last opened with this provider. */
function useFetchedModels(provider: string | null) {
  const [fetched, setFetched] = useState<{ provider: string | null; models: string[] }>();
  // Numbers the requests. If the picker is opened twice and request 1 answers after request 2, 1
  // is no longer the newest and its list is dropped.
  const newest = useRef(0);
  const fetchModels = async () => {
    const request = ++newest.current;
    // A failed request becomes null, and the list fetched before stays in place.
    const models = await desktopBridge.orvaneGetChatModels().catch(() => null);
    if (models && request === newest.current) setFetched({ provider, models });
  };
  // A list fetched for another provider is withheld, and the caller falls back to the models known
  // from the metadata.
  return {
    fetchedModels: fetched?.provider === provider ? fetched.models : undefined,
    fetchModels,
  };
}

/** The effort goes with the model only where the agent itself applies it. */
async function toModelChoice(provider: string, name: string): Promise<ModelChoice> {
  // Cloud models go without an effort, so neither of the lookups below is made for them.
  if (isCloudProvider(provider)) return { name, provider };
  // Both questions are independent and run together. An effort that cannot be read counts as none.
  const [reasoning, effort] = await Promise.all([
    lookupModelReasoning(provider, name),
    acpReadThinkingEffort().catch(() => null),
  ]);
  if (!reasoning) return { name, provider };
  // An empty or missing effort becomes 'off', so a model that reasons is never sent without one.
  return { name, provider, reasoning, request_params: { thinking_effort: effort || 'off' } };
}

export function ModelsBottomBar({
  sessionId,
  routingPaused,
  dropdownRef,
  setView,
  sessionModel,
  sessionProvider,
  latestInference,
  onModelChanged,
  sessionLoaded,
  disabled = false,
}: ModelsBottomBarProps) {
  const { formatMessage } = useIntl();
  const { currentModel, currentProvider, changeModel } = useModelAndProvider();
  // The session's own values come first. An empty string falls through to the default just as null
  // does.
  const model = sessionModel || currentModel;
  const provider = sessionProvider || currentProvider;
  // On the home screen there is no session to wait for, so this stays false there.
  const loading = sessionId !== null && !sessionLoaded;

  const known = useProvider(provider);
  const names = useStore(providerNames);
  const { fetchedModels, fetchModels } = useFetchedModels(provider);
  // The fetched list wins even when it is empty, since only undefined moves on to the next source.
  const cloudModels = fetchedModels ?? known?.cloudModels ?? [];
  const [recentModels, setRecentModels] = useState<readonly RecentModel[]>([]);
  const [menuOpen, setMenuOpen] = useState(false);
  const [dialogOpen, setDialogOpen] = useState(false);
  const [settingsOpen, setSettingsOpen] = useState(false);
  /** Opened when the menu has closed, so that the focus comes back to its button. */
  const dialogWanted = useRef<(open: boolean) => void>(undefined);
  const trigger = useRef<HTMLButtonElement>(null);
  // The callback reads the ref when it runs, so it clicks the button that is mounted at that time.
  // Both the cloud picker and the general menu get the same ref.
  modelMenus.useOffer(sessionId, () => trigger.current?.click());

  // A failed read leaves the shown list as it is.
  const loadRecentModels = () => readRecentModels().then(setRecentModels, () => undefined);
  // The void makes the effect return nothing; React would take a returned promise for a cleanup
  // function.
  useEffect(() => void loadRecentModels(), []);

  // The model and provider of this render are noted as the previous ones before anything is
  // awaited. If the agent refuses, nothing is recorded and the parent is not told.
  async function switchToModel(
    target: { model: string; provider: string },
    byUser = true,
  ): Promise<void> {
    const previous = { model, provider };
    const choice = await toModelChoice(target.provider, target.model);
    // A preset that moves on by itself disturbs nobody: the focus stays where the user works.
    if (!(await changeModel(sessionId, choice)) || !byUser) return;
    // Reached only for a successful change by the user.
    recordUsageEvent('model');
    // The model left behind is remembered, not the new one. A first choice has no predecessor and
    // adds nothing.
    if (previous.model && previous.provider) {
      recordRecentModel(previous.provider, previous.model).then(setRecentModels, () => undefined);
    }
    onModelChanged(target);
  }

  // Must stand before the early return for cloud providers, as hooks have to run in the same order
  // on each render. It gets the session's own model without the fallback, so a retired default
  // alone does not trigger a change.
  useRetiredModelReplacement({
    isWanted: Boolean(sessionId) && sessionLoaded && !disabled,
    sessionId,
    model: sessionModel,
    provider,
    preferred: currentModel,
    // Calls changeModel directly, because switchToModel would record usage and a recent model. It
    // returns the message to the parent instead of sending it, so the hook can first check that
    // the session is still the same.
    replace: async (replacement) => {
      const target = { model: replacement, provider: provider ?? '' };
      const choice = { name: replacement, provider: target.provider };
      return (await changeModel(sessionId, choice)) ? () => onModelChanged(target) : undefined;
    },
  });

  // Built before the branches because both show it. While closed it is false, so the dialog's code
  // is not requested.
  const dialog = dialogOpen && (
    <Suspense>
      <SwitchModelModal
        sessionId={sessionId}
        setView={setView}
        sessionModel={model}
        sessionProvider={provider}
        onClose={() => setDialogOpen(false)}
        onModelSelected={(chosenModel, chosenProvider) => {
          // A model picked in the dialog ends the session's preset. The home screen has no session
          // to clear it for.
          if (sessionId) setSessionModelPreset(sessionId, '');
          // This path bypasses switchToModel, which otherwise updates the list, so the recent
          // models are read again.
          void loadRecentModels();
          onModelChanged({ model: chosenModel, provider: chosenProvider });
        }}
      />
    </Suspense>
  );

  // While the session loads, a cloud provider also gets the general menu below, since that one can
  // show the loading state.
  if (provider && isCloudProvider(provider) && !loading) {
    // The key gives each session its own picker, so state inside it does not carry over to the
    // next session.
    return (
      <div ref={dropdownRef} className="flex min-w-0">
        <CloudModelPicker
          key={sessionId ?? 'new-chat'}
          trigger={trigger}
          sessionId={sessionId}
          models={cloudModels}
          model={model ?? ''}
          disabled={disabled}
          routingPaused={routingPaused}
          onOpen={() => void fetchModels()}
          onChange={(id, byUser) => void switchToModel({ model: id, provider }, byUser)}
          onConfigure={() => setDialogOpen(true)}
        />
        {dialog}
      </div>
    );
  }

  const displayName = model ? modelDisplayName(model) : formatMessage(messages.selectModel);
  // Without a model the provider's default stands in for the label, but not for the current model
  // shown in the menu.
  const modelId = model || known?.defaultModel;
  // Gives 'p/m1' once the provider is known and 'm1' until then. Without any model it is the
  // invitation to select one.
  const label = modelId && known ? `${known.displayName}/${modelId}` : modelId || displayName;
  // Right after a switch the latest answer still belongs to the old model, so it counts only if
  // provider and requested model both match.
  const resolvedModel =
    latestInference?.provider === provider && latestInference?.requestedModel === model
      ? latestInference?.resolvedModel
      : undefined;
  // Both parts must match to be left out: the same model from another provider remains a real
  // choice.
  const others = recentModels.filter(
    (entry) => entry.model !== model || entry.provider !== provider,
  );
  const nameOf = (entry: RecentModel) =>
    `${modelDisplayName(entry.model)} — ${names[entry.provider] ?? entry.provider}`;
  return (
    <div ref={dropdownRef} className="flex min-w-0">
      <DropdownMenu
        open={menuOpen}
        onOpenChange={(open) => {
          setMenuOpen(open);
          // The providers' list brings their names along.
          if (open && others.some((entry) => !names[entry.provider])) {
            acpListProviderDetails().catch(() => undefined);
          }
        }}
        onOpenChangeComplete={(open) => {
          // An ordinary close has nothing stored in the ref and ends here.
          if (open || !dialogWanted.current) return;
          dialogWanted.current(true);
          // Cleared after use, or the next ordinary close would open the dialog again.
          dialogWanted.current = undefined;
        }}
      >
        <DropdownMenuTrigger
          ref={trigger}
          className={modelTriggerClass}
          disabled={disabled}
          title={loading ? undefined : label}
        >
          {loading ? (
            <>
              <Spinner className="size-3" />
              <span className="truncate">{formatMessage(messages.loadingModel)}</span>
            </>
          ) : (
            <>
              <span className="truncate">{label}</span>
              <ChevronDown className="size-3 shrink-0" strokeWidth={2} aria-hidden />
            </>
          )}
        </DropdownMenuTrigger>
        <DropdownMenuContent side="top" align="center" className="w-64">
          <DropdownMenuGroup>
            <DropdownMenuLabel>{formatMessage(messages.currentModel)}</DropdownMenuLabel>
            <p className="px-2 pb-1 text-sm wrap-anywhere">
              {loading ? formatMessage(messages.loadingModel) : displayName}
              {known && ` — ${known.displayName}`}
            </p>
          </DropdownMenuGroup>
          {!loading && resolvedModel && resolvedModel !== model && (
            <DropdownMenuGroup>
              <DropdownMenuLabel>{formatMessage(messages.resolvedModel)}</DropdownMenuLabel>
              <p className="truncate px-2 pb-1 text-sm" title={resolvedModel}>
                {modelDisplayName(resolvedModel)}
              </p>
            </DropdownMenuGroup>
          )}
          <DropdownMenuSeparator />
          {others.length > 0 && cloudModels.length === 0 && (
            <>
              <DropdownMenuGroup>
                <DropdownMenuLabel>{formatMessage(messages.recentModels)}</DropdownMenuLabel>
                {others.map((entry) => (
                  <DropdownMenuItem
                    key={`${entry.provider}/${entry.model}`}
                    title={nameOf(entry)}
                    onClick={() => void switchToModel(entry)}
                  >
                    <span className="truncate">{nameOf(entry)}</span>
                  </DropdownMenuItem>
                ))}
              </DropdownMenuGroup>
              <DropdownMenuSeparator />
            </>
          )}
          <DropdownMenuItem
            onClick={() => {
              // Stores the setter without calling it. The click closes the menu, and the handler
              // for the completed close then opens the dialog.
              dialogWanted.current = setDialogOpen;
            }}
          >
            {formatMessage(messages.changeModel)}
          </DropdownMenuItem>
          {provider === 'local' && model && (
            <DropdownMenuItem
              onClick={() => {
                // Takes the same detour through the closing menu, with the other dialog's setter.
                dialogWanted.current = setSettingsOpen;
              }}
            >
              {formatMessage(messages.localModelSettings)}
            </DropdownMenuItem>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
      {dialog}
      {settingsOpen && model && (
        <Suspense>
          <ModelSettingsDialog
            title={formatMessage(messages.localModelSettingsTitle, { modelName: displayName })}
            modelId={model}
            onClose={() => setSettingsOpen(false)}
          />
        </Suspense>
      )}
    </div>
  );
}

interface RetiredModelReplacement {
  /**
   * False without a session, while it loads and while the control is disabled.
   */
  isWanted: boolean;
  sessionId: string | null;
  /**
   * The session's own model, without the fallback to the default.
   */
  model: string | null;
  provider: string | null;
  /** The default of new chats. */
  preferred: string | null;
  /** Changes the model; when that succeeded, answers how to tell others. */
  replace: (model: string) => Promise<(() => void) | undefined>;
}

/** A session whose cloud model is no longer offered goes on with another one. */
function useRetiredModelReplacement(props: RetiredModelReplacement): void {
  const { isWanted, sessionId, model, provider, preferred } = props;
  // The assertion is needed because TypeScript does not narrow model through Boolean(model).
  const isRetired =
    isWanted && isCloudProvider(provider ?? '') && Boolean(model) && isRetiredCloudModel(model!);
  // Lets the effect call the newest callback without depending on it. The parent passes a new
  // function on each render, which would otherwise restart the effect each time.
  const replace = useEffectEvent((chosen: string) => props.replace(chosen));
  // The control is disabled during a switch, so each failure would be the start of the next try.
  const tried = useRef('');
  useEffect(() => {
    // One string for the three values. As JSON, null stays distinct from an empty string and the
    // parts cannot run together.
    const attempt = JSON.stringify([sessionId, provider, model]);
    // Must come before the test for isRetired. During a switch the control is disabled and
    // isRetired turns false; that run would otherwise reset the mark below, and enabling the
    // control would start the refused change again.
    if (tried.current === attempt) return undefined;
    // Another session, provider or model forgets the mark, so coming back later allows a new try.
    tried.current = '';
    if (!isRetired) return undefined;
    let current = true;
    const run = async () => {
      const models = await desktopBridge.orvaneGetChatModels();
      const replacement = chooseDefaultCloudModel(models ?? [], preferred);
      // If the inputs changed while the list was on its way, the model must not be changed any
      // more. The attempt is not marked then, and a later run can still make it.
      if (!replacement || !current) return;
      // Marked before the change starts, because the change itself can disable the control and run
      // this effect again.
      tried.current = attempt;
      const tell = await replace(replacement);
      // The change may have succeeded, but the parent is told only if this run has not been
      // cleaned up meanwhile.
      if (current) tell?.();
    };
    // When the list cannot be fetched, the attempt stays unmarked and the next run of the effect
    // asks again.
    run().catch(() => undefined);
    return () => {
      current = false;
    };
  }, [isRetired, sessionId, model, provider, preferred]);
}
