/*
 * Turns the dialog entry of the library's state into the matching dialog. At most one is open at a
 * time, because the state holds a single entry, and each dialog gets the library or callbacks to
 * close or replace it. The kind also tells TypeScript which further fields the entry has.
 */
import { useStore } from '../../../lib/store.ts';
import type { Library } from '../library.ts';
import { isReadOnly } from '../libraryState.ts';
import { EnterpriseImportDialog } from './EnterpriseImportDialog.tsx';
import { LibraryCreateDialog } from './LibraryCreateDialog.tsx';
import { LibraryDeleteDialog } from './LibraryDeleteDialog.tsx';
import { LibraryFolderDialog } from './LibraryFolderDialog.tsx';
import { LibraryMoveDialog } from './LibraryMoveDialog.tsx';
import { LibraryPreviewDialog } from './LibraryPreviewDialog.tsx';
import { TeamChooser } from './TeamChooser.tsx';

export function LibraryDialogs({ library }: { library: Library }) {
  const state = useStore(library.state);
  const { dialog } = state;
  switch (dialog?.kind) {
    case 'preview': {
      const { file } = dialog;
      // Importing needs a scope and a library that is not read-only. Otherwise the callback is
      // undefined and the preview leaves out its button.
      const canImport = library.scope !== undefined && !isReadOnly(library.team, state);
      return (
        <LibraryPreviewDialog
          file={file}
          close={library.closeDialog}
          importKnowledge={canImport ? () => library.show({ kind: 'import', file }) : undefined}
        />
      );
    }
    // Without a scope nothing is drawn. Targets are limited to the open team or, failing that, to
    // the billing team; with neither, all writable teams are offered.
    case 'import':
      return (
        library.scope && (
          <EnterpriseImportDialog
            file={dialog.file}
            scope={library.scope}
            teamId={library.team?.id ?? library.billingTeamId}
            close={library.closeDialog}
            done={(document) => {
              // The import dialog is closed before the view moves to the new document.
              library.closeDialog();
              library.openEnterprise(document);
            }}
          />
        )
      );
    case 'create':
      return <LibraryCreateDialog library={library} kind={dialog.documentKind} />;
    case 'folder':
      return <LibraryFolderDialog library={library} folder={dialog.folder} />;
    case 'move':
      return <LibraryMoveDialog library={library} item={dialog.item} />;
    case 'delete':
      return <LibraryDeleteDialog library={library} item={dialog.item} />;
    // The entry is spread, so its teams and createFolder fields arrive as props.
    case 'teams':
      return <TeamChooser library={library} {...dialog} />;
    // Covers the usual case of no dialog, where the kind is undefined.
    default:
      return null;
  }
}
