/*
 * Lists a project's documents in a long table and offers to open, edit or delete each one. Opening
 * and editing only report an OpenedDocument to the parent, which decides what to show. Deleting is
 * handled here: the user confirms, the change runs exclusively on the screen, and the parent is
 * then told.
 */
import { Info, Pencil, Trash2 } from 'lucide-react';
import { type EnterpriseDocument, parseServiceTime } from '../../../../shared/enterprise.ts';
import { showConfirmDialog } from '../../../shell/dialogs/messageBox.ts';
import { IconButton } from '../../../shell/ui/IconButton.tsx';
import { LongTable, LongTableName, LongTableRow } from '../../../shell/ui/LongTable.tsx';
import type { KnowledgeScreen } from '../knowledgeScreen.ts';

/** Which document's text is shown, if any. */
export interface OpenedDocument {
  /**
   * Undefined stands for no opened document, so a single object can describe both states.
   */
  readonly id?: string | undefined;
  readonly isEditing?: boolean;
}

interface FileTableProps {
  screen: KnowledgeScreen;
  projectId: string;
  documents: readonly EnterpriseDocument[];
  /**
   * Disables editing and deleting only; a document can still be opened for reading.
   */
  locked: boolean;
  canWrite: boolean;
  onOpen: (opened: OpenedDocument) => void;
  /** What was found in the project's texts may be gone. */
  onDeleted: () => void;
}

/** The importer gives way first. */
const columns =
  'grid grid-cols-[minmax(0,1fr)_84px_84px] gap-3 px-2 ' +
  '@md:grid-cols-[minmax(0,1fr)_112px_84px_84px]';
const importerCell = 'hidden truncate @md:block';
/**
 * Given to the table and to each row, which must agree on the height for rows to land at their
 * places.
 */
const ROW_PX = 52;

/**
 * The row calls this without awaiting it. The dialog comes before runExclusive, so the screen is
 * not held while the user decides.
 */
async function deleteDocument(
  screen: KnowledgeScreen,
  projectId: string,
  { id, title }: EnterpriseDocument,
  onDeleted: () => void,
): Promise<void> {
  const isConfirmed = await showConfirmDialog({
    title: '删除资料？',
    message: `将删除「${title}」。`,
    confirmLabel: '删除资料',
    tone: 'danger',
    icon: 'trash',
  });
  if (!isConfirmed) return;
  await screen.runExclusive(async () => {
    // onDeleted follows only after this resolves; a failed deletion leaves the parent's search
    // results alone.
    await screen.mutateEnterprise('delete', { projectId, documentId: id }, '资料已删除。');
    onDeleted();
  });
}

export function FileTable({
  screen,
  projectId,
  documents,
  locked,
  canWrite,
  onOpen,
  onDeleted,
}: FileTableProps) {
  // Called by LongTable with a position and not a document, so a row can be drawn on its own when
  // it is needed.
  function drawRow(place: number) {
    const document = documents[place];
    // A position past the end draws nothing, for example place 3 in a list of three.
    if (!document) return null;
    const { id, title, source, chunks, uploadedBy, uploadedAt } = document;
    return (
      <LongTableRow key={id} columns={columns} place={place} rowPx={ROW_PX}>
        <LongTableName
          title={title}
          className="grid content-center gap-0"
          onClick={() => onOpen({ id })}
        >
          <span className="truncate">{title}</span>
          <span className="flex min-w-0 text-xs whitespace-pre text-text-tertiary">
            <span className="truncate">{source || '文本资料'}</span>
            {` · ${chunks} 个片段`}
          </span>
        </LongTableName>
        <td className={importerCell}>{uploadedBy || '—'}</td>
        <td>{parseServiceTime(uploadedAt)?.toLocaleDateString('zh-CN') ?? '—'}</td>
        <td className="flex justify-end">
          <IconButton label="文件详情" onClick={() => onOpen({ id })}>
            <Info aria-hidden />
          </IconButton>
          {canWrite && (
            <>
              <IconButton
                label="编辑资料"
                disabled={locked}
                onClick={() => onOpen({ id, isEditing: true })}
              >
                <Pencil aria-hidden />
              </IconButton>
              <IconButton
                label="删除文件"
                disabled={locked}
                onClick={() => void deleteDocument(screen, projectId, document, onDeleted)}
              >
                <Trash2 aria-hidden />
              </IconButton>
            </>
          )}
        </td>
      </LongTableRow>
    );
  }

  return (
    <LongTable
      label="项目文件"
      columns={columns}
      rowPx={ROW_PX}
      count={documents.length}
      drawRow={drawRow}
    >
      <th scope="col">文件名</th>
      <th scope="col" className={importerCell}>
        上传人
      </th>
      <th scope="col">导入时间</th>
      <th scope="col" className="text-right">
        操作
      </th>
    </LongTable>
  );
}
