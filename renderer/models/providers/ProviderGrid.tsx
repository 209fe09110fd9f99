/*
 * Lists the providers as searchable cards and runs the dialogs that configure, create, edit and
 * delete them. One `dialog` value says which dialog is open, so a step to the next one is a change
 * of that value. A card click goes through `configure`, which loads what the dialog needs before
 * opening it. A successful setup goes on to chooseModelOf, which refreshes the list and then opens
 * the model choice. `nextFocus` carries the focus target across a closing dialog when the element
 * that opened it is no longer the right one.
 */
import { Search } from 'lucide-react';
import { type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import {
  acpCreateCustomProviderFromRequest,
  acpDeleteCustomProvider,
  acpGetCustomProvider,
  acpGetProviderDetails,
  acpListSetupProviderDetails,
  acpUpdateCustomProviderFromRequest,
  type CustomProviderRequest,
  type ProviderDetails,
} from '../../agent/providers/providers.ts';
import type { SetView } from '../../agent/views.ts';
import { showErrorToast, toast } from '../../shell/toasts/toasts.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { CustomProviderForm } from './custom/CustomProviderForm.tsx';
import { getCurrentModelAndProvider } from '../modelAndProvider.ts';
import { AddCustomProviderCard, ProviderCard } from './ProviderCard.tsx';
import { ProviderConfigurationModal } from './ProviderConfigurationModal.tsx';
import { findProviders } from './providerSearch.ts';
import { SwitchModelModal } from '../switching/SwitchModelModal.tsx';

const messages = defineMessages({
  editProvider: { id: 'providerGrid.editProvider', defaultMessage: 'Edit  Provider' },
  configureProvider: {
    id: 'providerGrid.configureProvider',
    defaultMessage: 'Configure  Provider',
  },
  addProviderTitle: { id: 'providerGrid.addProviderTitle', defaultMessage: 'Add  Provider' },
  chooseModel: { id: 'providerGrid.chooseModel', defaultMessage: 'Choose Model' },
  searchPlaceholder: {
    id: 'providerGrid.searchPlaceholder',
    defaultMessage: 'Search providers...',
  },
  noMatch: { id: 'providerGrid.noMatch', defaultMessage: 'No providers match "{query}"' },
  modelChosen: {
    id: 'modelAndProviderContext.switchModelSuccess',
    defaultMessage: 'Successfully switched models -- using {model} from {provider}',
  },
});

/** A custom provider in its form, as the agent has stored it. */
interface EditedProvider {
  /**
   * The provider's name in the list; the agent's calls for reading, updating and deleting take it
   * too.
   */
  id: string;
  config: CustomProviderRequest;
  isEditable: boolean;
  /** New chats use it, so it cannot be deleted. */
  isActive: boolean;
}

/** One dialog is open at most. */
type OpenDialog =
  | { kind: 'configuration'; provider: ProviderDetails }
  | { kind: 'new' }
  | { kind: 'edit'; provider: EditedProvider }
  | { kind: 'model'; providerId: string };

/**
 * Turns the agent's camelCase answer into the snake_case request, so the form can start from the
 * same shape it later submits. A field added to the request has to be copied here as well, or the
 * form opens without its stored value.
 */
async function loadEditedProvider(id: string): Promise<EditedProvider> {
  const { provider, editable } = await acpGetCustomProvider(id);
  // The lookup serves just the `isActive` flag. If it fails, the form still opens and the provider
  // counts as not in use.
  const current = await getCurrentModelAndProvider().catch(() => null);
  return {
    id,
    isEditable: editable,
    isActive: current?.provider === id,
    config: {
      engine: provider.engine,
      display_name: provider.displayName,
      api_url: provider.apiUrl,
      base_path: provider.basePath,
      models: provider.models,
      supports_streaming: provider.supportsStreaming,
      requires_auth: provider.requiresAuth,
      headers: provider.headers,
      catalog_provider_id: provider.catalogProviderId,
      toolshim: provider.toolshim,
      preserves_thinking: provider.preservesThinking,
    },
  };
}

interface ProviderGridProps {
  /**
   * The list the parent keeps. Besides the cards it decides whether a catalog entry is removable
   * and which name the success toast shows.
   */
  providers: readonly ProviderDetails[];
  isOnboarding: boolean;
  /**
   * Has the parent load `providers` again; the grid waits for it before offering a model.
   */
  refreshProviders: () => Promise<void>;
  setView: SetView;
  /** Leads back to the chat; gets the focus once a model was chosen. */
  wayBack: RefObject<HTMLElement | null>;
}

/** The providers as cards in the page's own grid, with the dialogs that set them up. */
export function ProviderGrid({
  providers,
  isOnboarding,
  refreshProviders,
  setView,
  wayBack,
}: ProviderGridProps) {
  const { formatMessage } = useIntl();
  const [search, setSearch] = useState('');
  // Further providers offered for setup, which findProviders combines with the main list and the
  // search text.
  const [others, setOthers] = useState<readonly ProviderDetails[]>([]);
  const [dialog, setDialog] = useState<OpenDialog>();
  /** Where the focus goes instead of what opened the dialog. */
  const nextFocus = useRef<HTMLElement>(null);
  // Reads the target and clears it, so a redirect holds for one closing. Without the reset, a
  // later cancelled dialog would also send the focus to `wayBack`. `true` leaves the focus to the
  // dialog's default, the element that opened it.
  const finalFocus = () => {
    const next = nextFocus.current;
    nextFocus.current = null;
    return next ?? true;
  };

  useEffect(() => {
    // Loaded once per mount. On failure `others` stays empty and the grid works with `providers`
    // alone.
    acpListSetupProviderDetails().then(setOthers, () => undefined);
  }, []);

  const shown = useMemo(
    () => findProviders(providers, others, search),
    [providers, others, search],
  );

  // The dialog opens after loading has succeeded, so it never shows half-filled. If loading fails,
  // a toast titled with the provider's name appears and no dialog opens.
  async function configure(provider: ProviderDetails): Promise<void> {
    const { name, provider_type: type, metadata } = provider;
    try {
      if (type === 'Custom') {
        setDialog({ kind: 'edit', provider: await loadEditedProvider(name) });
      } else {
        // Catalog entries are looked up by name first; other types open with the details already
        // in the list.
        const details = type === 'Catalog' ? await acpGetProviderDetails(name) : provider;
        setDialog({ kind: 'configuration', provider: details });
      }
    } catch (error) {
      showErrorToast({ title: metadata.display_name, msg: getErrorMessage(error) });
    }
  }

  // Closes at once and lets the refresh run behind it; if that fails, the old list stays. It
  // serves cancelling too, because a sign-in or save may have changed the provider before the user
  // left.
  function closeAndRefresh(): void {
    setDialog(undefined);
    refreshProviders().catch(() => undefined);
  }

  /** The list comes first: the choice of a model must find the provider in it. */
  async function chooseModelOf(providerId: string): Promise<void> {
    // Closes the setup dialog first, so it is not left standing during the refresh. There is a
    // moment with no dialog open.
    setDialog(undefined);
    // A failed refresh is ignored, and the model choice opens all the same.
    await refreshProviders().catch(() => undefined);
    setDialog({ kind: 'model', providerId });
  }

  // Sets the focus target before the model dialog closes, so that `finalFocus` finds it and leads
  // the user towards the chat.
  function showChosen(model: string, id: string): void {
    nextFocus.current = wayBack.current;
    // For the id 'p' the toast says 'Provider P' if the list has it; a provider not in the list
    // appears under its id.
    const provider = providers.find(({ name }) => name === id)?.metadata.display_name ?? id;
    toast.success(formatMessage(messages.modelChosen, { model, provider }));
  }

  // Trimmed for the message below: a search of blanks gives '' and so no 'No providers match'
  // line. That line also waits for `providers` to hold something, because an empty list says
  // nothing about the search.
  const query = search.trim();
  return (
    <>
      <div className="relative col-span-full my-3 w-full max-w-md justify-self-center">
        <Search
          className="pointer-events-none absolute top-2.5 left-3 size-4 text-text-tertiary"
          strokeWidth={1.75}
          aria-hidden
        />
        <Input
          type="search"
          data-testid="provider-search-input"
          className="pl-9 [&::-webkit-search-cancel-button]:grayscale"
          aria-label={formatMessage(messages.searchPlaceholder)}
          placeholder={formatMessage(messages.searchPlaceholder)}
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
      </div>
      <ul className="contents">
        {shown.map((provider) => (
          <ProviderCard
            key={provider.name}
            provider={provider}
            isOnboarding={isOnboarding}
            onConfigure={() => void configure(provider)}
            onLaunch={() => setDialog({ kind: 'model', providerId: provider.name })}
          />
        ))}
        <AddCustomProviderCard onClick={() => setDialog({ kind: 'new' })} />
      </ul>
      {query && shown.length === 0 && providers.length > 0 && (
        <output className="col-span-full my-3 text-center text-sm text-text-secondary">
          {formatMessage(messages.noMatch, { query })}
        </output>
      )}

      {dialog?.kind === 'configuration' && (
        <ProviderConfigurationModal
          provider={dialog.provider}
          removable={
            dialog.provider.provider_type === 'Catalog' &&
            providers.some(({ name }) => name === dialog.provider.name)
          }
          onClose={closeAndRefresh}
          onConfigured={({ name }) => chooseModelOf(name)}
        />
      )}
      {(dialog?.kind === 'new' || dialog?.kind === 'edit') && (
        <CustomProviderDialog
          edited={dialog.kind === 'edit' ? dialog.provider : undefined}
          onClose={() => setDialog(undefined)}
          onSaved={chooseModelOf}
          onDeleted={() => {
            // The card that opened the dialog is gone.
            nextFocus.current = wayBack.current;
            // Comes after the focus target is set, because `finalFocus` is asked once the dialog
            // closes.
            closeAndRefresh();
          }}
          finalFocus={finalFocus}
        />
      )}
      {dialog?.kind === 'model' && (
        <SwitchModelModal
          sessionId={null}
          initialProvider={dialog.providerId}
          titleOverride={formatMessage(messages.chooseModel)}
          setView={(view, state) => {
            // The dialog is taken down before the view changes, so it does not stay open if the
            // grid remains mounted.
            setDialog(undefined);
            setView(view, state);
          }}
          onModelSelected={showChosen}
          finalFocus={finalFocus}
          onClose={() => setDialog(undefined)}
        />
      )}
    </>
  );
}

interface CustomProviderDialogProps {
  /** Nothing while a new provider is made. */
  edited: EditedProvider | undefined;
  onClose: () => void;
  /**
   * `save` awaits this, so the form's submit stays pending until the list is refreshed and the
   * model dialog requested.
   */
  onSaved: (providerId: string) => Promise<void>;
  onDeleted: () => void;
  /**
   * Handed to the dialog as a function, so the target is read on closing and not when the dialog
   * is rendered.
   */
  finalFocus: () => HTMLElement | true;
}

/**
 * One dialog for making and editing. Without `edited` the form starts blank, counts as editable
 * and not in use, and gets no delete action.
 */
function CustomProviderDialog(props: CustomProviderDialogProps) {
  const { edited, onClose, onSaved, onDeleted, finalFocus } = props;
  const { formatMessage } = useIntl();
  // Matters for existing providers alone: those that can be edited are titled differently from
  // those that can just be configured. A new provider has its own title.
  const editTitle = edited?.isEditable ? messages.editProvider : messages.configureProvider;

  // Errors are not caught here but reject to the form that called it, and `onSaved` is then not
  // reached, so the dialog stays open with the input.
  async function save(request: CustomProviderRequest): Promise<void> {
    if (edited) await acpUpdateCustomProviderFromRequest(edited.id, request);
    // An existing provider keeps its id, and `??` then skips the create call. For a new one the
    // agent assigns the id and returns it as `provider_name`.
    const id = edited?.id ?? (await acpCreateCustomProviderFromRequest(request)).provider_name;
    await onSaved(id);
  }

  // `onDeleted` closes the dialog and refreshes the list, so it has to wait for the deletion;
  // after a failure the dialog stays open.
  async function remove({ id }: EditedProvider): Promise<void> {
    await acpDeleteCustomProvider(id);
    onDeleted();
  }

  return (
    <Dialog open disablePointerDismissal onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        className="flex max-h-[90vh] flex-col overflow-hidden sm:max-w-[600px]"
        finalFocus={finalFocus}
      >
        <DialogHeader>
          <DialogTitle>{formatMessage(edited ? editTitle : messages.addProviderTitle)}</DialogTitle>
        </DialogHeader>
        <CustomProviderForm
          initialData={edited?.config}
          isEditable={edited?.isEditable ?? true}
          isActiveProvider={edited?.isActive ?? false}
          onSubmit={save}
          onCancel={onClose}
          onDelete={edited && (() => remove(edited))}
        />
      </DialogContent>
    </Dialog>
  );
}
