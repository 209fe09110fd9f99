import { Info, Pencil, Trash2 } from 'lucide-react';
import { memo } from 'react';
import { type EnterpriseDocument, parseServiceTime } from '../../../../shared/enterprise.ts';
import { classes } from '../../../shell/classes.ts';
import { showConfirmDialog } from '../../../shell/dialogs/messageBox.ts';
import { IconButton } from '../../../shell/ui/IconButton.tsx';
import type { KnowledgeScreen } from '../knowledgeScreen.ts';

/** Which document's text is shown, if any. */
export interface OpenedDocument {
  readonly id?: string | undefined;
  readonly isEditing?: boolean;
}

interface FileTableProps {
  screen: KnowledgeScreen;
  projectId: string;
  documents: readonly EnterpriseDocument[];
  locked: boolean;
  canWrite: boolean;
  onOpen: (opened: OpenedDocument) => void;
  /** What was found in the project's texts may be gone. */
  onDeleted: (hits: undefined) => void;
}

const head = 'border-b py-1.5 pr-3 text-left text-xs font-normal text-text-secondary';
const cell = 'border-b py-2 pr-3 align-top';

async function deleteDocument(
  screen: KnowledgeScreen,
  projectId: string,
  { id, title }: EnterpriseDocument,
): Promise<void> {
  const isConfirmed = await showConfirmDialog({
    title: '删除资料？',
    message: `将删除「${title}」。`,
    confirmLabel: '删除资料',
    tone: 'danger',
    icon: 'trash',
  });
  if (!isConfirmed) return;
  await screen.runExclusive(() =>
    screen.mutateEnterprise('delete', { projectId, documentId: id }, '资料已删除。'),
  );
}

/** Drawn again only when its documents change, not with every key typed beside it. */
export const FileTable = memo(function FileTable({
  screen,
  projectId,
  documents,
  locked,
  canWrite,
  onOpen,
  onDeleted,
}: FileTableProps) {
  const remove = async (document: EnterpriseDocument) => {
    await deleteDocument(screen, projectId, document);
    onDeleted(undefined);
  };
  return (
    <table className="w-full table-fixed border-separate border-spacing-0">
      <caption className="sr-only">项目文件</caption>
      <thead>
        <tr>
          <th scope="col" className={head}>
            文件名
          </th>
          <th scope="col" className={classes(head, 'w-28 @max-md:hidden')}>
            上传人
          </th>
          <th scope="col" className={classes(head, 'w-24')}>
            导入时间
          </th>
          <th scope="col" className={classes(head, 'w-21 pr-1.5 text-right')}>
            操作
          </th>
        </tr>
      </thead>
      <tbody>
        {documents.map((document) => (
          <tr key={document.id}>
            <td className={cell}>
              <button
                type="button"
                title={document.title}
                className="block max-w-full truncate rounded-sm text-left hover:underline"
                onClick={() => onOpen({ id: document.id })}
              >
                {document.title}
              </button>
              <span className="flex text-xs whitespace-pre text-text-tertiary">
                <span className="truncate" title={document.source}>
                  {document.source || '文本资料'}
                </span>
                {` · ${document.chunks} 个片段`}
              </span>
            </td>
            <td className={classes(cell, 'truncate text-text-secondary @max-md:hidden')}>
              {document.uploadedBy || '—'}
            </td>
            <td className={classes(cell, 'text-text-secondary tabular-nums')}>
              {parseServiceTime(document.uploadedAt)?.toLocaleDateString('zh-CN') ?? '—'}
            </td>
            <td className={classes(cell, 'pr-0 text-right whitespace-nowrap')}>
              <IconButton label="文件详情" onClick={() => onOpen({ id: document.id })}>
                <Info aria-hidden />
              </IconButton>
              {canWrite && (
                <>
                  <IconButton
                    label="编辑资料"
                    disabled={locked}
                    onClick={() => onOpen({ id: document.id, isEditing: true })}
                  >
                    <Pencil aria-hidden />
                  </IconButton>
                  <IconButton
                    label="删除文件"
                    disabled={locked}
                    onClick={() => void remove(document)}
                  >
                    <Trash2 aria-hidden />
                  </IconButton>
                </>
              )}
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  );
});
