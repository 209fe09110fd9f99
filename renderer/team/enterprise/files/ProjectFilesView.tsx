/*
 * Shows one project's documents and lets the user import, filter, search, open and edit them. The
 * documents are sorted, then filtered, then given to the table. Saving and editing go through the
 * screen, which reads the listing anew afterwards, so no copy of the documents is kept here. The
 * search hits are a snapshot held in this view, and they are dropped once a document was edited or
 * deleted. Import controls appear for those who may write to the enterprise.
 */
import { ChevronUp, FileSpreadsheet, FileUp, MessagesSquare, Search } from 'lucide-react';
import { type ReactNode, useMemo, useState } from 'react';
import type {
  EnterpriseProject,
  EnterpriseSearchHit,
  EnterpriseTeam,
} from '../../../../shared/enterprise.ts';
import { useStore } from '../../../lib/store.ts';
import { Badge } from '../../../shell/ui/Badge.tsx';
import { Button } from '../../../shell/ui/Button.tsx';
import { EmptyState } from '../../../shell/ui/EmptyState.tsx';
import { SearchField } from '../../../shell/ui/SearchField.tsx';
import { Select } from '../../../shell/ui/Select.tsx';
import { canWrite, isLocked, type KnowledgeScreen } from '../knowledgeScreen.ts';
import { DocumentDetailDialog } from './DocumentDetailDialog.tsx';
import { FileTable, type OpenedDocument } from './FileTable.tsx';
import { emptyDraft, importDraft } from './importDrafts.ts';
import { ImportPanel } from './ImportPanel.tsx';
import { type FileSort, filterDocuments, sortDocuments } from './projectFiles.ts';
import { SearchPanel } from './SearchPanel.tsx';

/**
 * `as const` keeps the values as 'time' and 'name' instead of widening them to string, so they fit
 * FileSort.
 */
const sorts = [
  { value: 'time', label: '最近导入' },
  { value: 'name', label: '按名称' },
] as const;

interface ProjectFilesViewProps {
  screen: KnowledgeScreen;
  team: EnterpriseTeam;
  project: EnterpriseProject;
  /**
   * Without a handler, its button in the header is left out.
   */
  onImportReport: (() => void) | undefined;
  onOpenWeCom: (() => void) | undefined;
}

export function ProjectFilesView({
  screen,
  team,
  project,
  onImportReport,
  onOpenWeCom,
}: ProjectFilesViewProps) {
  const locked = useStore(screen.state, isLocked);
  // Held here because SearchPanel is unmounted when it is folded away; opening it again shows the
  // same hits. Undefined means that there is no result to show, an empty array that a search found
  // nothing.
  const [hits, setHits] = useState<readonly EnterpriseSearchHit[]>();
  // The store is looked up once per mount. The view must therefore be mounted anew for another
  // project, or it would go on with the former project's draft.
  const [draft] = useState(() => importDraft(project.id));
  const [filter, setFilter] = useState('');
  const [sort, setSort] = useState<FileSort>('time');
  const [isSearching, setSearching] = useState(false);
  // Starts unfolded when a waiting draft has something in at least one field: a source alone is
  // enough, three empty strings are not.
  const [isImporting, setImporting] = useState(() => Object.values(draft.get()).some(Boolean));
  // The screen's initial document counts at mount only; afterwards the table and close decide what
  // is open.
  const [opened, setOpened] = useState<OpenedDocument>({ id: screen.initialDocumentId });
  const isWritable = canWrite(team);
  const location = `${team.name} / ${project.name}`;
  const { documents } = project;
  // Sorting comes first and does not depend on the filter, so typing a filter does not sort again.
  const sorted = useMemo(() => sortDocuments(documents, sort), [documents, sort]);
  const shown = useMemo(() => filterDocuments(sorted, filter), [sorted, filter]);
  // Searched for among all documents, not the shown ones, so a filter does not close an open
  // dialog. An id that is not in the listing, or none, gives no dialog.
  const openDocument = documents.find(({ id }) => id === opened.id);
  const close = () => setOpened({});

  // Runs as ImportPanel's onSave, after its check. If saving fails, the error leaves this function
  // at the await, and both the draft and the open panel remain for another try. When the document
  // was saved but the listing could not be read again, saveDocument still resolves, so the draft
  // is cleared then too.
  async function saveDraft(): Promise<void> {
    const { title, source, text } = draft.get();
    // importOnce recognises a repeated attempt by these exact strings. Because they are trimmed, a
    // space added at the end between two tries does not make another document of it.
    const document = { title: title.trim(), source: source.trim(), text: text.trim() };
    await screen.saveDocument(project.id, document);
    // saveDocument sets no success status of its own.
    screen.setStatus(`资料已保存至「${location}」。`);
    // The store outlives this view: left filled, it would unfold the import panel again at the
    // next mount.
    draft.set(emptyDraft);
    setImporting(false);
  }

  return (
    <div className="@container flex min-h-full flex-col gap-3">
      <header className="flex flex-wrap items-center gap-2">
        <div className="min-w-0 flex-1 basis-full @lg:basis-32">
          <p className="truncate text-xs text-text-tertiary">{team.name} / 项目文件</p>
          <h2 className="flex items-center gap-2 text-md font-semibold">
            <span className="truncate">{project.name}</span>
            <Badge>{isWritable ? '可编辑' : '只读'}</Badge>
          </h2>
        </div>
        {onOpenWeCom && (
          <ActionButton
            icon={<MessagesSquare aria-hidden />}
            disabled={locked}
            onClick={onOpenWeCom}
          >
            企业微信文档
          </ActionButton>
        )}
        {onImportReport && (
          <ActionButton
            icon={<FileSpreadsheet aria-hidden />}
            disabled={locked}
            onClick={onImportReport}
          >
            导入脱敏报表
          </ActionButton>
        )}
        {isWritable && (
          <Button
            size="sm"
            aria-expanded={isImporting}
            disabled={locked}
            onClick={() => setImporting(!isImporting)}
          >
            {isImporting ? <ChevronUp aria-hidden /> : <FileUp aria-hidden />}
            {isImporting ? '收起导入' : '导入资料'}
          </Button>
        )}
      </header>

      {isImporting && isWritable && (
        <ImportPanel screen={screen} location={location} draft={draft} onSave={saveDraft} />
      )}

      <div className="flex flex-wrap items-center gap-2">
        <SearchField
          label="筛选文件名"
          placeholder="按文件名或来源筛选"
          className="flex-1 basis-40"
          value={filter}
          onChange={setFilter}
        />
        <Select
          aria-label="文件排序"
          className="h-8 w-28 text-sm"
          options={sorts}
          value={sort}
          onValueChange={setSort}
        />
        <Button
          variant="outline"
          size="sm"
          aria-expanded={isSearching}
          onClick={() => setSearching(!isSearching)}
        >
          <Search aria-hidden />
          检索正文
        </Button>
      </div>

      {isSearching && (
        <SearchPanel screen={screen} projectId={project.id} hits={hits} onHits={setHits} />
      )}

      {shown.length > 0 ? (
        <FileTable
          screen={screen}
          projectId={project.id}
          documents={shown}
          locked={locked}
          canWrite={isWritable}
          onOpen={setOpened}
          onDeleted={() => setHits(undefined)}
        />
      ) : (
        <NoFiles
          isFiltered={filter.trim() !== ''}
          canWrite={isWritable}
          action={
            isWritable &&
            !isImporting && (
              <Button size="sm" disabled={locked} onClick={() => setImporting(true)}>
                导入第一份资料
              </Button>
            )
          }
        />
      )}
      <p className="text-xs text-text-tertiary tabular-nums">
        {filter.trim()
          ? `显示 ${shown.length} / ${documents.length} 份资料`
          : `共 ${documents.length} 份资料`}
      </p>

      {openDocument && (
        <DocumentDetailDialog
          key={openDocument.id}
          document={openDocument}
          projectId={project.id}
          location={location}
          canEdit={isWritable}
          startsEditing={opened.isEditing === true}
          request={screen.request}
          onClose={close}
          onSave={async (edit) => {
            // Rejects if the edit failed, and then the dialog stays open and the hits stay as they
            // are. After a success the hits go, since they may quote the text from before the
            // edit.
            await screen.mutateEnterprise('edit', edit, '资料已更新。');
            close();
            setHits(undefined);
          }}
        />
      )}
    </div>
  );
}

interface ActionButtonProps {
  icon: ReactNode;
  disabled: boolean;
  onClick: () => void;
  children: string;
}

/**
 * `rest` carries `disabled` and `onClick` on to the button.
 */
function ActionButton({ icon, children, ...rest }: ActionButtonProps) {
  return (
    <Button variant="outline" size="sm" {...rest}>
      {icon}
      {children}
    </Button>
  );
}

interface NoFilesProps {
  /**
   * True for a filter that is more than blanks, even if the project has no documents at all.
   */
  isFiltered: boolean;
  canWrite: boolean;
  action: ReactNode;
}

/**
 * The filter is looked at first, so a search without a match does not offer to import a first
 * document. The prop is renamed inside because `canWrite` is also an imported function here.
 */
function NoFiles({ isFiltered, canWrite: isWritable, action }: NoFilesProps) {
  if (isFiltered) {
    return (
      <EmptyState icon={Search} title="没有匹配的文件">
        换一个文件名或来源试试。
      </EmptyState>
    );
  }
  // For readers, and while the import panel is open, the action is `false` and renders nothing.
  return (
    <EmptyState icon={FileUp} title="还没有文件" actions={action}>
      {isWritable
        ? '可以导入本机文件或粘贴文本。确认预览后，资料会保存到当前项目。'
        : '项目成员导入资料后，文件会显示在这里。'}
    </EmptyState>
  );
}
