/*
 * Moves a file to another folder of the cloud library. The choice is held as a string while the
 * form is open and turned back into a folder id, or null for the root, when a label is looked up
 * or the move is sent.
 */
import { useState } from 'react';
import type { LibraryFile } from '../../../../shared/library.ts';
import { useStore } from '../../../lib/store.ts';
import { Field } from '../../../shell/ui/Field.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import type { Library } from '../library.ts';
import { moveItem } from '../libraryActions.ts';
import { isBusy } from '../libraryState.ts';
import { PlainName } from '../PlainName.tsx';
import { FormDialog } from '../../../shell/ui/FormDialog.tsx';

/** Stands for the root, which has no id of its own. */
const ROOT = 'root';
/**
 * Undoes the mapping made for the select, whose values are strings: "root" gives null, any other
 * choice is the id itself.
 */
const folderIdOf = (choice: string) => (choice === ROOT ? null : choice);

interface LibraryMoveDialogProps {
  library: Library;
  item: LibraryFile;
}

export function LibraryMoveDialog({ library, item }: LibraryMoveDialogProps) {
  const state = useStore(library.state);
  // Where the file lies now. It is the first choice too, and submitting stays barred until another
  // is made: a file with a null folderId starts at "root", and choosing "f1" allows the move.
  const current = item.folderId ?? ROOT;
  const [chosen, setChosen] = useState(current);
  // The root is offered even when the snapshot has no folders or is not loaded.
  const folders = [ROOT, ...(state.snapshot?.folders ?? []).map(({ id }) => id)];
  return (
    <FormDialog
      title="移动文件"
      description={<PlainName>{item.name}</PlainName>}
      busy={isBusy(state)}
      error={state.error}
      submitLabel="移动到这里"
      canSubmit={chosen !== current}
      submit={() => void moveItem(library, item, folderIdOf(chosen))}
      close={library.closeDialog}
    >
      <Field label="目标文件夹">
        <Select
          options={folders.map((id) => ({ value: id, label: library.locate(folderIdOf(id)) }))}
          value={chosen}
          onValueChange={setChosen}
        />
      </Field>
    </FormDialog>
  );
}
