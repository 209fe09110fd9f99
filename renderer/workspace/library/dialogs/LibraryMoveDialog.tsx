import { useId, useState } from 'react';
import type { LibraryFile } from '../../../../shared/library.ts';
import { useStore } from '../../../lib/store.ts';
import { Select } from '../../../shell/ui/Select.tsx';
import type { Library } from '../library.ts';
import { moveItem } from '../libraryActions.ts';
import { isBusy } from '../libraryState.ts';
import { LibraryForm } from './LibraryForm.tsx';

/** Stands for the root, which has no id. */
const ROOT = '';

interface LibraryMoveDialogProps {
  library: Library;
  item: LibraryFile;
}

export function LibraryMoveDialog({ library, item }: LibraryMoveDialogProps) {
  const state = useStore(library.state);
  const current = item.folderId ?? ROOT;
  const [chosen, setChosen] = useState(current);
  const fieldId = useId();
  const folders = [ROOT, ...(state.snapshot?.folders ?? []).map(({ id }) => id)];
  return (
    <LibraryForm
      title="移动文件"
      description={item.name}
      busy={isBusy(state)}
      error={state.error}
      submitLabel="移动到这里"
      canSubmit={chosen !== current}
      submit={() => void moveItem(library, item, chosen || null)}
      close={library.closeDialog}
    >
      <div className="grid gap-1">
        <label htmlFor={fieldId}>目标文件夹</label>
        <Select
          id={fieldId}
          options={folders.map((id) => ({ value: id, label: library.locate(id || null) }))}
          value={chosen}
          onValueChange={setChosen}
        />
      </div>
    </LibraryForm>
  );
}
