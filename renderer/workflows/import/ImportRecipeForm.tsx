/*
 * Shows a dialog that imports a recipe from a link or from a file. Both live in one source state,
 * and each disables the other's control, so that only one is filled at a time. Each change checks
 * the source again and stores the faults, which appear below the fields and block the import
 * button. A chosen file is also parsed at once, to report bad content early. Submitting repeats
 * the check, runs the import and, on success, closes the form before it tells the parent. On
 * failure the form stays open with its source.
 */
import { X } from 'lucide-react';
import { type ReactNode, useId, useRef, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { parseRecipeFromFile } from '../../agent/recipes/recipe.ts';
import { useIntl } from '../../shell/i18n.ts';
import { showErrorToast, showSuccessToast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { DialogFooter } from '../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Textarea } from '../../shell/ui/Input.tsx';
import { subRecipeMessages } from '../form/subRecipes/subRecipeMessages.ts';
import { importMessages as texts } from './importMessages.ts';
import {
  findSourceFaults,
  importRecipe,
  type RecipeSource,
  type RecipeSourceFaults,
} from './recipeImport.ts';
import { recipeJsonSchema } from './recipeJsonSchema.ts';

interface ImportRecipeFormProps {
  /**
   * Called on cancelling, and also after a successful import, just before onSuccess.
   */
  onClose: () => void;
  /** The recipe lies in the library. */
  onSuccess: () => void;
}

export function ImportRecipeForm({ onClose, onSuccess }: ImportRecipeFormProps) {
  const { formatMessage } = useIntl();
  // Prefix for the ids that tie labels and hints to their fields, so that they stay unique on the
  // page.
  const id = useId();
  // The dialog gets this as its initial focus.
  const linkField = useRef<HTMLTextAreaElement>(null);
  // The file input is hidden; the visible button clicks it through this ref.
  const fileInput = useRef<HTMLInputElement>(null);
  const [source, setSource] = useState<RecipeSource>({ deeplink: '', file: undefined });
  // Undefined means that no fault is known, which is also the state before the first check. The
  // import button is therefore enabled at first, and submit has to check for itself.
  const [faults, setFaults] = useState<RecipeSourceFaults>();
  const [isImporting, setImporting] = useState(false);
  const [isExampleOpen, setExampleOpen] = useState(false);
  // A link of blanks alone does not count and leaves the file button usable.
  const hasLink = source.deeplink.trim() !== '';

  const change = (changes: Partial<RecipeSource>) => {
    // Built first and used twice, because source still holds the old value until the next render
    // and checking it would report outdated faults.
    const next = { ...source, ...changes };
    setSource(next);
    setFaults(findSourceFaults(next));
  };
  // Undefined takes the chosen file away again, which is what the small × button does.
  const chooseFile = async (file: File | undefined) => {
    change({ file });
    // The link is passed as empty, so that only the file is judged here. A file with a fault
    // already shows it below its field and need not be read.
    if (!file || findSourceFaults({ deeplink: '', file })) return;
    try {
      // The result is dropped; the call serves only to find out whether the text parses. If it
      // does not, a toast says why, and the file stays chosen.
      await parseRecipeFromFile(await file.text());
    } catch (error) {
      showErrorToast({
        title: formatMessage(texts.invalidFile),
        msg: getErrorMessage(error, 'Unknown error'),
      });
    }
  };
  const submit = async () => {
    // Covers a press before anything was entered, when no change has run the check yet.
    const found = findSourceFaults(source);
    setFaults(found);
    if (found) return;
    setImporting(true);
    try {
      // The title comes from the imported recipe, so the toast can name it for a link as well as
      // for a file.
      const { title } = await importRecipe(source);
      onClose();
      onSuccess();
      showSuccessToast({ title: title.trim(), msg: '工作流已导入' });
    } catch (error) {
      console.error('Failed to import recipe:', error);
      const reason = getErrorMessage(error, 'Unknown error');
      showErrorToast({
        title: formatMessage(texts.failed),
        msg: formatMessage(texts.failedReason, { reason }),
        traceback: reason,
      });
      // Only a failure needs this, as the form remains and its controls must be usable again.
      // After a success the form has been told to close.
      setImporting(false);
    }
  };

  return (
    <DialogFrame
      title={formatMessage(texts.importRecipeTitle)}
      initialFocus={linkField}
      busy={isImporting}
      holdsInput
      onClose={onClose}
    >
      <div className="grid gap-1">
        <label htmlFor={`${id}-link`}>{formatMessage(texts.recipeDeeplinkLabel)}</label>
        <Textarea
          ref={linkField}
          id={`${id}-link`}
          rows={3}
          className="font-mono text-sm break-all"
          spellCheck={false}
          placeholder={formatMessage(texts.deeplinkPlaceholder)}
          aria-describedby={`${id}-link-hint`}
          aria-invalid={faults?.deeplink !== undefined}
          disabled={source.file !== undefined || isImporting}
          value={source.deeplink}
          onChange={({ target }) => change({ deeplink: target.value })}
        />
        <FieldNote id={`${id}-link-hint`} fault={faults?.deeplink}>
          {formatMessage(texts.deeplinkHint)}
        </FieldNote>
      </div>
      <div className="flex items-center gap-3 text-xs text-text-tertiary">
        <hr className="flex-1" />
        {formatMessage(texts.or)}
        <hr className="flex-1" />
      </div>
      <div className="grid gap-1">
        <label htmlFor={`${id}-file`}>{formatMessage(texts.recipeFileLabel)}</label>
        <div className="flex items-center gap-2">
          <input
            ref={fileInput}
            type="file"
            hidden
            accept=".yaml,.yml,.json"
            onChange={({ target }) => {
              // Has to be read before the value is cleared, since clearing it empties the list of
              // files too.
              const file = target.files?.[0];
              // Choosing the same file again, after a change to it, counts as well.
              target.value = '';
              // Without a file the earlier choice stays. Removing it goes through the × button,
              // not through here.
              if (file) void chooseFile(file);
            }}
          />
          <Button
            id={`${id}-file`}
            variant="outline"
            size="sm"
            aria-describedby={`${id}-file-hint`}
            disabled={hasLink || isImporting}
            onClick={() => fileInput.current?.click()}
          >
            {formatMessage(subRecipeMessages.browse)}
          </Button>
          {source.file && (
            <>
              <span className="min-w-0 truncate" title={source.file.name}>
                {source.file.name}
              </span>
              <IconButton
                size="sm"
                label={`× ${source.file.name}`}
                disabled={isImporting}
                onClick={() => void chooseFile(undefined)}
              >
                <X aria-hidden />
              </IconButton>
            </>
          )}
        </div>
        <FieldNote id={`${id}-file-hint`} fault={faults?.file}>
          {formatMessage(texts.recipeFileHint)}{' '}
          <button
            type="button"
            className="text-text-info underline disabled:opacity-50"
            disabled={hasLink}
            onClick={() => setExampleOpen(true)}
          >
            {formatMessage(texts.example)}
          </button>
        </FieldNote>
      </div>
      <p className="rounded-md bg-background-secondary px-3 py-2 text-xs text-text-secondary">
        {formatMessage(texts.reviewWarning)}
      </p>
      <DialogFooter>
        <Button variant="outline" disabled={isImporting} onClick={onClose}>
          {formatMessage(texts.cancel)}
        </Button>
        <Button disabled={faults !== undefined || isImporting} onClick={() => void submit()}>
          {formatMessage(isImporting ? texts.importing : texts.importRecipeButton)}
        </Button>
      </DialogFooter>
      {isExampleOpen && (
        <DialogFrame
          title={formatMessage(texts.expectedRecipeStructure)}
          description={formatMessage(texts.schemaDescription)}
          className="sm:max-w-3xl"
          onClose={() => setExampleOpen(false)}
        >
          <pre
            // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- scrolled by keys
            tabIndex={0}
            className="min-h-0 overflow-auto rounded-md bg-background-secondary p-3 font-mono text-xs"
          >
            {JSON.stringify(recipeJsonSchema(), null, 2)}
          </pre>
        </DialogFrame>
      )}
    </DialogFrame>
  );
}

/**
 * The id is the one that the control names in aria-describedby, so the note is read out as its
 * description.
 */
interface FieldNoteProps {
  id: string;
  /**
   * Undefined when nothing is wrong; then only the hint is drawn.
   */
  fault: string | undefined;
  children: ReactNode;
}

/** Stands below a field: what belongs there, and what is wrong with what stands there. */
function FieldNote({ id, fault, children }: FieldNoteProps) {
  // The hint stays visible below a fault, so what is expected can be read together with what is
  // wrong. The fault has the alert role, which lets screen readers announce it when it appears.
  return (
    <div id={id} className="grid gap-0.5 text-xs">
      {fault && (
        <p role="alert" className="text-text-danger">
          {fault}
        </p>
      )}
      <p className="text-text-tertiary">{children}</p>
    </div>
  );
}
