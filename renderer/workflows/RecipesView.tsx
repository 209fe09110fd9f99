/*
 * Shows the workflows page: either the market of templates or the searchable list of saved
 * recipes, depending on the open tab, and above them at most one dialog. A single RecipeLibrary
 * per mounted view holds the recipes, and both tabs read from its store. Row buttons either act at
 * once or set the dialog state, and the dialog's callbacks then write through the recipe actions
 * or reload the library. The library is also reloaded when the window gets the focus or another
 * window reports a change.
 */
import { Plus } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import type { SavedRecipe } from '../agent/recipes/savedRecipes.ts';
import { atFirstUse } from '../lib/atFirstUse.tsx';
import { useStore } from '../lib/store.ts';
import { ScheduleNavTabs } from '../schedules/ScheduleNavTabs.tsx';
import { useScheduleNavTab } from '../schedules/scheduleTabs.ts';
import { WorkflowMarket } from '../schedules/tasks/WorkflowMarket.tsx';
import { followOtherWindows } from '../shell/config/otherWindows.ts';
import { SearchView } from '../shell/find/SearchView.tsx';
import { useIntl } from '../shell/i18n.ts';
import { Button } from '../shell/ui/Button.tsx';
import { PageLayout } from '../shell/ui/PageLayout.tsx';
import { ScrollArea } from '../shell/ui/ScrollArea.tsx';
import { ImportRecipeButton } from './import/ImportRecipeButton.tsx';
import { RecipeScheduleDialog, SlashCommandDialog } from './RecipeDialogs.tsx';
import { RecipeLibrary } from './recipeLibrary.ts';
import type { RecipeRowActions } from './RecipeRow.tsx';
import { recipesMessages as texts } from './recipesMessages.ts';
import { SavedRecipes } from './SavedRecipes.tsx';
import {
  openRecipeInNewWindow,
  useIsStartingRecipe,
  useRecipeActions,
  useRecipeStart,
} from './useRecipeActions.ts';

/**
 * The editor's module is imported only when the dialog is first drawn. The named export is picked
 * out because the loader wants the component itself.
 */
const CreateEditRecipeModal = atFirstUse(() =>
  import('./editor/CreateEditRecipeModal.tsx').then((module) => module.CreateEditRecipeModal),
);
const ImportRecipeForm = atFirstUse(() =>
  import('./import/ImportRecipeForm.tsx').then((module) => module.ImportRecipeForm),
);

/**
 * The tab index that stands for the saved recipes. Both the choice of content and showAdded
 * compare or open by it, so it has to match the numbering of the navigation tabs.
 */
const SAVED_TAB = 3;

/**
 * One value for all dialogs, so two can't be open together. The kinds that work on an existing
 * recipe must carry it, which lets the code below read dialog.saved without a check.
 */
type OpenDialog =
  | { readonly kind: 'create' | 'import' }
  | { readonly kind: 'edit' | 'schedule' | 'command'; readonly saved: SavedRecipe };

/** The workflows: those that the product brings along, and the user's own. */
export function RecipesView() {
  const { formatMessage } = useIntl();
  const tab = useScheduleNavTab();
  // The initialiser function runs once per mount; a plain new RecipeLibrary() would build a spare
  // one at each render.
  const [library] = useState(() => new RecipeLibrary());
  useEffect(() => {
    void library.load();
    // Who comes back from a text editor must not save an old version over what was written there.
    window.addEventListener('focus', library.loadQuietly);
    // The method is handed over without its object, here and to the focus listener, so it must
    // work unbound. It must also stay the same reference, or removeEventListener would not find
    // it.
    const stop = followOtherWindows('recipes', library.loadQuietly);
    // Without this, a closed page would go on reloading its library at each focus.
    return () => {
      stop();
      window.removeEventListener('focus', library.loadQuietly);
    };
  }, [library]);
  // While recipes is undefined, the list has not been loaded; an empty array means that there are
  // none.
  const { recipes, isLoading, error } = useStore(library.state);
  const isStarting = useIsStartingRecipe();
  const { startSaved, startTemplate } = useRecipeStart();
  const does = useRecipeActions(library);
  // Undefined means that no dialog is open.
  const [dialog, setDialog] = useState<OpenDialog>();
  /** Another key closes the find bar with its text. */
  const [search, setSearch] = useState({ text: '', key: 0 });
  // The text alone would not do: SearchView is not given it, so its field would still show the old
  // words. From text "abc" with key 0 this goes to an empty text with key 1, and React mounts a
  // fresh SearchView.
  const clearSearch = () => setSearch(({ key }) => ({ text: '', key: key + 1 }));
  // The error is read from the store at the time of closing, not from the last render, as a
  // dialog's action may have set it since.
  const closeDialog = () => {
    setDialog(undefined);
    // The list comes back when a change that it could not make was given up.
    if (library.state.get().error && recipes) void library.load();
  };

  // Memoised because the rows compare this object by identity. It is rebuilt only when does or
  // startSaved changes, so typing in the search or opening a dialog leaves the rows alone.
  const rowActions = useMemo<RecipeRowActions>(() => {
    // Gives a row action that opens the dialog of that kind for the clicked recipe.
    const open = (kind: 'edit' | 'schedule' | 'command') => (saved: SavedRecipe) =>
      setDialog({ kind, saved });
    return {
      use: startSaved,
      openInNewWindow: openRecipeInNewWindow,
      edit: open('edit'),
      copyLink: does.copyLink,
      copyYaml: does.copyYaml,
      exportFile: does.exportFile,
      editCommand: open('command'),
      editSchedule: open('schedule'),
      delete: does.askAndDelete,
    };
  }, [does, startSaved]);

  // The search is cleared first, since a filter left over could hide the recipe that was just
  // added.
  const showAdded = () => {
    clearSearch();
    tab.open(SAVED_TAB);
    void library.loadChanged();
  };

  // The market gets an empty list while no recipes are known, and it is marked busy during
  // loading, while a recipe starts and after a failed load.
  return (
    <PageLayout>
      <header className="flex flex-wrap items-center justify-between gap-2 px-6 pt-4 pb-2">
        <ScheduleNavTabs onChange={clearSearch} />
        <div className="flex gap-2">
          <ImportRecipeButton onClick={() => setDialog({ kind: 'import' })} />
          <Button size="sm" onClick={() => setDialog({ kind: 'create' })}>
            <Plus aria-hidden />
            {formatMessage(texts.createRecipe)}
          </Button>
        </div>
      </header>
      {tab.index === SAVED_TAB ? (
        <SearchView
          key={search.key}
          className="flex min-h-0 flex-1 flex-col [&>search]:px-4"
          placeholder={formatMessage(texts.searchRecipesPlaceholder)}
          showCaseSensitive={false}
          showNavigation={false}
          highlightMatches={false}
          onSearch={(text) => setSearch((now) => ({ ...now, text }))}
        >
          <ScrollArea className="min-h-0 flex-1" paddingX={4}>
            <SavedRecipes
              library={library}
              search={search.text}
              actions={rowActions}
              isBusy={isStarting}
            />
          </ScrollArea>
        </SearchView>
      ) : (
        <ScrollArea className="min-h-0 flex-1" paddingX={6}>
          <WorkflowMarket
            saved={recipes ?? []}
            refresh={library.loadChanged}
            useTemplate={(template) => void startTemplate(template)}
            busy={isLoading || isStarting || error !== undefined}
          />
          {error !== undefined && (
            <Button
              variant="outline"
              size="sm"
              className="my-4"
              onClick={() => void library.load()}
            >
              本地工作流加载失败，点击重试
            </Button>
          )}
        </ScrollArea>
      )}
      {dialog?.kind === 'import' && (
        <ImportRecipeForm onClose={closeDialog} onSuccess={showAdded} />
      )}
      {(dialog?.kind === 'create' || dialog?.kind === 'edit') && (
        <CreateEditRecipeModal
          saved={dialog.kind === 'edit' ? dialog.saved : undefined}
          onClose={(wasSaved) => {
            // Closing only schedules a state change. The dialog constant of this render keeps its
            // value, so the next line can still ask for its kind.
            closeDialog();
            // A new recipe leads to the saved tab; after an edit the user stays on the current tab
            // with the search untouched.
            if (wasSaved && dialog.kind === 'create') showAdded();
            // A subrecipe that was written meanwhile is there in any case.
            else void library.loadChanged();
          }}
        />
      )}
      {dialog?.kind === 'schedule' && (
        <RecipeScheduleDialog
          saved={dialog.saved}
          onSave={(cron) => does.schedule(dialog.saved, cron)}
          onClose={closeDialog}
        />
      )}
      {dialog?.kind === 'command' && (
        <SlashCommandDialog
          saved={dialog.saved}
          onSave={(command) => does.setCommand(dialog.saved, command)}
          onClose={closeDialog}
        />
      )}
    </PageLayout>
  );
}
