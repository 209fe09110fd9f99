/*
 * Lists the subrecipes of a recipe and opens the dialogs that add or change them. The list belongs
 * to the parent: adding, changing and deleting each pass a new array to onChange. One state value
 * says which dialog is open and, for a change, which entry it is about. Both dialogs hand their
 * result to save, which keeps names unique within the list. The draft of a new recipe is held
 * here, because its dialog is unmounted when it closes.
 */
import { FilePlus2, Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { SubRecipe } from '../../../agent/records/recipes.ts';
import { useIntl } from '../../../shell/i18n.ts';
import { showErrorToast } from '../../../shell/toasts/toasts.ts';
import { Badge } from '../../../shell/ui/Badge.tsx';
import { Button } from '../../../shell/ui/Button.tsx';
import { IconButton } from '../../../shell/ui/IconButton.tsx';
import { CreateSubRecipeInline, emptySubRecipe } from './CreateSubRecipeInline.tsx';
import { subRecipeListMessages as texts } from './subRecipeMessages.ts';
import { SubRecipeModal } from './SubRecipeModal.tsx';

interface SubRecipeEditorProps {
  subRecipes: readonly SubRecipe[];
  /**
   * Receives the whole new list; the array in subRecipes is left untouched.
   */
  onChange: (subRecipes: SubRecipe[]) => void;
}

/** The recipes that a recipe may call as tools. */
export function SubRecipeEditor({ subRecipes, onChange }: SubRecipeEditorProps) {
  const { formatMessage } = useIntl();
  /** `new` writes a recipe, a number is the place of the entry that is changed. */
  const [dialog, setDialog] = useState<'new' | 'existing' | number>();
  // Survives closing and reopening the dialog for a new recipe, until that dialog sets it back to
  // the empty draft after a save.
  const [draft, setDraft] = useState(emptySubRecipe);
  // Closed is undefined and not just falsy, since 0 is the place of the first entry. The tests
  // below therefore compare with undefined.
  const close = () => setDialog(undefined);

  // Without a place the entry is new and goes to the end. An explicit undefined, as the modal's
  // handler passes for a new entry, also takes this default.
  const save = (subRecipe: SubRecipe, place = subRecipes.length): boolean => {
    const { name } = subRecipe;
    // The entry being changed is left out of the comparison; otherwise it could not be saved under
    // the name it already has.
    if (subRecipes.some((other, index) => index !== place && other.name === name)) {
      showErrorToast({
        title: formatMessage(texts.duplicateName),
        msg: formatMessage(texts.duplicateNameMsg, { name }),
      });
      // Tells SubRecipeModal to stay open with what was typed. CreateSubRecipeInline ignores the
      // result, as it has compared the names itself before storing the recipe.
      return false;
    }
    // One call covers both cases. With three entries, place 3 has nothing to remove, so the entry
    // is appended, while place 1 replaces the second entry. toSpliced returns a copy, which the
    // readonly prop requires.
    onChange(subRecipes.toSpliced(place, 1, subRecipe));
    return true;
  };

  return (
    <section className="grid gap-2">
      <div className="flex flex-wrap items-center gap-2">
        <h3 className="mr-auto text-md font-semibold">{formatMessage(texts.label)}</h3>
        <Button variant="outline" size="sm" onClick={() => setDialog('new')}>
          <FilePlus2 aria-hidden />
          {formatMessage(texts.createNew)}
        </Button>
        <Button variant="outline" size="sm" onClick={() => setDialog('existing')}>
          <Plus aria-hidden />
          {formatMessage(texts.addExisting)}
        </Button>
      </div>
      <p className="text-xs text-text-tertiary">{formatMessage(texts.description)}</p>
      {subRecipes.length > 0 && (
        <ul className="grid gap-2">
          {subRecipes.map((subRecipe, index) => (
            <SubRecipeCard
              key={index}
              subRecipe={subRecipe}
              onEdit={() => setDialog(index)}
              onDelete={() => onChange(subRecipes.toSpliced(index, 1))}
            />
          ))}
        </ul>
      )}
      {dialog === 'new' ? (
        <CreateSubRecipeInline
          draft={draft}
          onDraftChange={setDraft}
          existingSubRecipes={subRecipes}
          onSubRecipeSaved={save}
          onClose={close}
        />
      ) : (
        dialog !== undefined && (
          <SubRecipeModal
            subRecipe={dialog === 'existing' ? undefined : subRecipes[dialog]}
            onSave={(subRecipe) => save(subRecipe, dialog === 'existing' ? undefined : dialog)}
            onClose={close}
          />
        )
      )}
    </section>
  );
}

/**
 * The card does not know its place in the list; the parent binds it into the two callbacks.
 */
interface SubRecipeCardProps {
  subRecipe: SubRecipe;
  onEdit: () => void;
  onDelete: () => void;
}

function SubRecipeCard({ subRecipe, onEdit, onDelete }: SubRecipeCardProps) {
  const { formatMessage } = useIntl();
  // The record's field has a snake case name and is renamed here for use in the markup.
  const { name, path, description, sequential_when_repeated: isSequential } = subRecipe;
  // An entry without preset values may lack the record altogether; the empty one then hides that
  // block.
  const values = Object.entries(subRecipe.values ?? {});
  return (
    <li className="flex gap-2 rounded-md border px-3 py-2">
      <div className="grid min-w-0 flex-1 gap-1 text-sm">
        <div className="flex items-center gap-2">
          <b className="truncate">{name}</b>
          {isSequential && <Badge>{formatMessage(texts.sequential)}</Badge>}
        </div>
        <code className="font-mono text-xs wrap-anywhere text-text-secondary">{path}</code>
        {description && <p className="text-text-secondary">{description}</p>}
        {values.length > 0 && (
          <div className="flex flex-wrap items-center gap-1 text-xs text-text-secondary">
            {formatMessage(texts.preconfiguredValues)}
            {values.map(([key, value]) => (
              <code key={key} className="rounded-sm bg-background-secondary px-1.5 wrap-anywhere">
                {key}: {value}
              </code>
            ))}
          </div>
        )}
      </div>
      <IconButton size="sm" label={formatMessage(texts.editSubrecipe, { name })} onClick={onEdit}>
        <Pencil aria-hidden />
      </IconButton>
      <IconButton
        size="sm"
        label={formatMessage(texts.deleteSubrecipe, { name })}
        onClick={onDelete}
      >
        <Trash2 aria-hidden />
      </IconButton>
    </li>
  );
}
