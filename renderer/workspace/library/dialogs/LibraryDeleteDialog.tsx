/*
 * Asks before a cloud file is deleted for good, naming it with its size and time so that files of
 * the same name can be told apart.
 */
import type { LibraryFile } from '../../../../shared/library.ts';
import { formatBytes } from '../../../shell/texts/formats.ts';
import { ConfirmationModal } from '../../../shell/ui/ConfirmationModal.tsx';
import type { Library } from '../library.ts';
import { deleteItem } from '../libraryActions.ts';
import { PlainName } from '../PlainName.tsx';
import { formatMoment } from '../libraryTimes.ts';

interface LibraryDeleteDialogProps {
  library: Library;
  item: LibraryFile;
}

export function LibraryDeleteDialog({ library, item }: LibraryDeleteDialogProps) {
  const { name, size, createdAt } = item;
  const details = `${formatBytes(size)}，${formatMoment(createdAt)}`;
  return (
    <ConfirmationModal
      isOpen
      title="删除云端文件？"
      message={
        <>
          删除「<PlainName>{name}</PlainName>」（{details}）后无法恢复。本地文件不受影响。
        </>
      }
      confirmVariant="destructive"
      confirmLabel="确认删除"
      cancelLabel="取消"
      onCancel={library.closeDialog}
      onConfirm={() => {
        // Closes first, then deletes without waiting. The item comes from the props of this
        // render, so clearing the dialog does not lose it, but the outcome has to be shown outside
        // this dialog.
        library.closeDialog();
        void deleteItem(library, item);
      }}
    />
  );
}
