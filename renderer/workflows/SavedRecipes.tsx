/*
 * Shows the saved recipes that match the search, or a message in their place when loading failed,
 * is still going on, or left nothing to show. SavedRecipes puts the library's warnings above
 * RecipeList, and both read the same store, so a reload updates them together. The rows get their
 * actions and busy state from the parent unchanged.
 */
import { CircleAlert, Search } from 'lucide-react';
import { useEffect, useMemo, useRef } from 'react';
import { useStore } from '../lib/store.ts';
import { explainSystemErrors } from '../shell/failures/systemErrors.ts';
import { keepFocusInRows } from '../shell/ui/keepFocusInRows.ts';
import { useIntl } from '../shell/i18n.ts';
import { kindIcons } from '../shell/kindIcons.ts';
import { Button } from '../shell/ui/Button.tsx';
import { EmptyState } from '../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../shell/ui/ErrorLine.tsx';
import { Skeleton } from '../shell/ui/Skeleton.tsx';
import { findRecipes, type RecipeLibrary } from './recipeLibrary.ts';
import { RecipeRow, type RecipeRowActions } from './RecipeRow.tsx';
import { recipesMessages as texts } from './recipesMessages.ts';

interface SavedRecipesProps {
  library: RecipeLibrary;
  search: string;
  actions: RecipeRowActions;
  isBusy: boolean;
}

/** The recipes of the library, or why there are none to see. */
export function SavedRecipes(props: SavedRecipesProps) {
  // Warnings stand beside a list that did load. With an error they are held back, as the message
  // below then takes the whole place.
  const { error, warnings } = useStore(props.library.state);
  return (
    <>
      {!error && warnings.length > 0 && (
        <div className="mb-2 grid gap-1 px-2 text-sm">
          {warnings.map((warning) => (
            <ErrorLine key={warning} text={warning} />
          ))}
        </div>
      )}
      <RecipeList {...props} />
    </>
  );
}

/**
 * The order of the checks decides the message: error, not loaded, nothing saved, nothing found,
 * rows. With no recipes and the search "abc", the user reads that nothing is saved, not that
 * nothing matches.
 */
function RecipeList({ library, search, actions, isBusy }: SavedRecipesProps) {
  const { formatMessage } = useIntl();
  const { recipes, error } = useStore(library.state);
  // Hooks must run before the early returns, so recipes may still be undefined here. A change of
  // isBusy does not filter again.
  const found = useMemo(() => findRecipes(recipes ?? [], search), [recipes, search]);
  const list = useRef<HTMLUListElement>(null);
  // True in just the cases where the list element below is drawn.
  const hasRows = !error && found.length > 0;
  // The effect hangs on hasRows because the list element comes and goes with it. React sets the
  // ref before effects run, so list.current is there when hasRows is true. What keepFocusInRows
  // returns serves as the cleanup.
  useEffect(() => (hasRows ? keepFocusInRows(list.current) : undefined), [hasRows]);

  // An error wins even over recipes from an earlier load that are still in the store.
  if (error) {
    return (
      <EmptyState
        icon={CircleAlert}
        title={formatMessage(texts.errorLoadingRecipes)}
        actions={
          <Button size="sm" variant="outline" onClick={() => void library.load()}>
            {formatMessage(texts.tryAgain)}
          </Button>
        }
      >
        <span role="alert" className="wrap-anywhere">
          {explainSystemErrors(error)}
        </span>
      </EmptyState>
    );
  }
  if (!recipes) return <RecipesSkeleton />;
  if (recipes.length === 0) {
    return (
      <EmptyState icon={kindIcons.workflow} title={formatMessage(texts.noSavedRecipes)}>
        {formatMessage(texts.noSavedRecipesDescription)}
      </EmptyState>
    );
  }
  if (found.length === 0) {
    return (
      <EmptyState icon={Search} title={formatMessage(texts.noMatchingRecipes)}>
        {formatMessage(texts.adjustSearchTerms)}
      </EmptyState>
    );
  }
  return (
    <ul ref={list}>
      {found.map((saved) => (
        <RecipeRow key={saved.id} saved={saved} actions={actions} isBusy={isBusy} />
      ))}
    </ul>
  );
}

/**
 * The widths also serve as React keys, so they have to differ from each other.
 */
function RecipesSkeleton() {
  return (
    <div className="grid gap-6 px-2 py-3">
      <Skeleton className="w-24" />
      {['w-40', 'w-56', 'w-48'].map((width) => (
        <div key={width} className="grid gap-2">
          <Skeleton className={width} />
          <Skeleton className="w-2/3" />
          <Skeleton className="w-20" />
        </div>
      ))}
    </div>
  );
}
