/*
 * Names a new folder or renames an existing one with the same form. The only state kept here is
 * the typed name; saveFolder does the work, and its progress and errors return through the
 * library's state.
 */
import { useState } from 'react';
import type { LibraryFolder } from '../../../../shared/library.ts';
import { useStore } from '../../../lib/store.ts';
import { Field } from '../../../shell/ui/Field.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import type { Library } from '../library.ts';
import { saveFolder } from '../libraryActions.ts';
import { creationFolder, isBusy } from '../libraryState.ts';
import { FormDialog } from '../../../shell/ui/FormDialog.tsx';

/**
 * The browser enforces this while typing, so no length check follows on submit.
 */
const MOST_NAME = 120;

interface LibraryFolderDialogProps {
  library: Library;
  /** Gets another name; without one a new folder is made. */
  folder: LibraryFolder | undefined;
}

/**
 * Whether a folder is given decides the title, the button and what saveFolder receives. The name
 * is trimmed before saving, and one made only of spaces cannot be submitted.
 */
export function LibraryFolderDialog({ library, folder }: LibraryFolderDialogProps) {
  const state = useStore(library.state);
  // Read on the first render only: a later change of the folder does not overwrite what the user
  // has typed.
  const [name, setName] = useState(folder?.name ?? '');
  return (
    <FormDialog
      title={folder ? '重命名文件夹' : '新建文件夹'}
      description={`保存到 ${library.locate(creationFolder(state))}`}
      busy={isBusy(state)}
      error={state.error}
      submitLabel={folder ? '保存' : '创建'}
      canSubmit={name.trim() !== ''}
      submit={() => void saveFolder(library, folder, name.trim())}
      close={library.closeDialog}
    >
      <Field label="文件夹名称">
        <Input
          maxLength={MOST_NAME}
          autoComplete="off"
          value={name}
          onFocus={(event) => event.target.select()}
          onChange={(event) => setName(event.target.value)}
        />
      </Field>
    </FormDialog>
  );
}
