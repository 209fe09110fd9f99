/*
 * Edits one subrecipe entry in a dialog, either a new one or one that exists. The fields are
 * copied into local state when the dialog is mounted, so nothing reaches the list before the save
 * button is pressed. The path can be typed or chosen through the desktop bridge. Saving builds the
 * entry with createSubRecipe and offers it to onSave, whose answer decides whether the dialog
 * closes.
 */
import { useState } from 'react';
import { desktopBridge } from '../../../agent/bridge.ts';
import type { SubRecipe } from '../../../agent/records/recipes.ts';
import { useIntl } from '../../../shell/i18n.ts';
import { showErrorToast } from '../../../shell/toasts/toasts.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { DialogFooter } from '../../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../../shell/ui/DialogFrame.tsx';
import { TextField } from '../TextField.tsx';
import { CallFields } from './CallFields.tsx';
import { createSubRecipe } from './subRecipe.ts';
import { subRecipeMessages as texts } from './subRecipeMessages.ts';

interface SubRecipeModalProps {
  /** The subrecipe to change; nothing for a new one. */
  subRecipe: SubRecipe | undefined;
  /** False when it cannot be taken; the dialog then stays. */
  onSave: (subRecipe: SubRecipe) => boolean;
  /**
   * Called on cancelling as well as after an accepted save.
   */
  onClose: () => void;
}

/** Names a recipe file that the agent may call as a tool, and how. */
export function SubRecipeModal({ subRecipe, onSave, onClose }: SubRecipeModalProps) {
  const { formatMessage } = useIntl();
  // Missing optional fields become empty values, so that the inputs have something to show;
  // createSubRecipe turns an empty description or record back into undefined. The initial value is
  // read on mounting only, so a later change of the prop does not overwrite what was typed.
  const [fields, setFields] = useState({
    name: subRecipe?.name ?? '',
    path: subRecipe?.path ?? '',
    description: subRecipe?.description ?? '',
    isSequential: subRecipe?.sequential_when_repeated ?? false,
    values: subRecipe?.values ?? {},
  });
  const change = (changes: Partial<typeof fields>) => setFields({ ...fields, ...changes });
  const { name, path, description } = fields;
  const browse = async () => {
    try {
      const chosen = await desktopBridge.selectFileOrDirectory();
      // Nothing was chosen, so the path stays as it is.
      if (!chosen) return;
      // Accepts names such as “a.yaml” and “a.yml”, and refuses a folder or “a.json”. The update
      // starts from the newest state, because fields may have changed while the choice was awaited
      // and the copy in this closure would undo that.
      if (/\.ya?ml$/.test(chosen)) setFields((now) => ({ ...now, path: chosen }));
      else {
        showErrorToast({
          title: formatMessage(texts.invalidFile),
          msg: formatMessage(texts.invalidFileMsg),
        });
      }
    } catch (error) {
      console.error('Failed to choose the file of a subrecipe:', error);
    }
  };
  const save = () => {
    // The old entry comes first, so that properties this form does not show survive. The new one
    // also overrides with undefined, which is how a cleared description or an emptied record is
    // removed.
    if (onSave({ ...subRecipe, ...createSubRecipe(fields) })) onClose();
  };
  return (
    <DialogFrame
      title={formatMessage(subRecipe ? texts.configureTitle : texts.addTitle)}
      description={formatMessage(texts.subtitle)}
      closeLabel={formatMessage(texts.closeModal)}
      holdsInput
      onClose={onClose}
    >
      <TextField
        label={formatMessage(texts.nameLabel)}
        hint={formatMessage(texts.nameHint)}
        placeholder={formatMessage(texts.namePlaceholder)}
        required
        value={name}
        onChange={(text) => change({ name: text })}
      />
      <TextField
        label={formatMessage(texts.pathLabel)}
        hint={formatMessage(texts.pathHint)}
        placeholder={formatMessage(texts.pathPlaceholder)}
        required
        action={
          <Button variant="outline" size="xs" onClick={() => void browse()}>
            {formatMessage(texts.browse)}
          </Button>
        }
        value={path}
        onChange={(text) => change({ path: text })}
      />
      <TextField
        label={formatMessage(texts.descriptionLabel)}
        placeholder={formatMessage(texts.descriptionPlaceholder)}
        rows={3}
        value={description}
        onChange={(text) => change({ description: text })}
      />
      <CallFields texts={texts} call={fields} onChange={change} />
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          {formatMessage(texts.cancel)}
        </Button>
        <Button disabled={!name.trim() || !path.trim()} onClick={save}>
          {formatMessage(subRecipe ? texts.apply : texts.addTitle)}
        </Button>
      </DialogFooter>
    </DialogFrame>
  );
}
