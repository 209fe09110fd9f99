import { CircleAlert, FolderOpen, PanelLeft, Search, Upload, X } from 'lucide-react';
import { useDeferredValue, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { useStore } from '../../lib/store.ts';
import { explainSystemErrors } from '../../shell/failures/systemErrors.ts';
import { classes } from '../../shell/classes.ts';
import { formatBytes } from '../../shell/texts/formats.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { isEscape } from '../../shell/ui/keys.ts';
import { notAtOnce } from '../../shell/ui/notAtOnce.ts';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';
import type { KnowledgeSelection } from '../../team/enterprise/knowledgeScreen.ts';
import { CloudDocPage } from '../bodies.tsx';
import { LibraryDialogs } from './dialogs/LibraryDialogs.tsx';
import { Library, type LibraryVisit } from './library.ts';
import { upload } from './libraryActions.ts';
import { LibraryGuide } from './LibraryGuide.tsx';
import { LibraryNewMenu } from './LibraryNewMenu.tsx';
import { LibraryNote } from './LibraryNote.tsx';
import { findRows } from './libraryRows.ts';
import { LibrarySidebar } from './LibrarySidebar.tsx';
import { isBusy, isReadOnly } from './libraryState.ts';
import { LibraryTable } from './LibraryTable.tsx';
import { emptyText } from './libraryTexts.ts';
import { LibraryPath, LibraryTools } from './LibraryTools.tsx';
import { OnlineDocumentView } from './OnlineDocumentView.tsx';
import { TeamLibraryFiles } from './TeamLibraryFiles.tsx';
import { libraryUploadAccept } from './uploadKinds.ts';

const EnterpriseKnowledge = atFirstUse(
  async () => (await import('../../team/enterprise/EnterpriseKnowledge.tsx')).EnterpriseKnowledge,
  <LibraryNote>正在打开企业知识库…</LibraryNote>,
);

const LONGEST_SEARCH = 250;

interface PartProps {
  library: Library;
}
interface UploadingPartProps extends PartProps {
  /** Opens the file picker, for all kinds or for some. */
  pickFiles: (accept?: string) => void;
}

/** Shown while the directory is not. */
function ExpandButton({ library }: PartProps) {
  return (
    <IconButton label="展开目录" onClick={library.toggleDirectory}>
      <PanelLeft aria-hidden />
    </IconButton>
  );
}

function EnterpriseArea({ library, selection }: PartProps & { selection?: KnowledgeSelection }) {
  const { username, account } = library;
  const isCollapsed = useStore(library.state, (state) => state.isCollapsed);
  const [requests] = useState(() => ({
    request: createWorkbenchRequester(username, 'enterprise'),
    channelRequest: createWorkbenchRequester(username),
    onStartReport: (text: string) => desktopBridge.orvaneWorkbenchDraft(username, text, true),
  }));
  return (
    <section className="flex min-w-0 flex-1 flex-col pt-12">
      {isCollapsed && (
        <div className="px-4">
          <ExpandButton library={library} />
        </div>
      )}
      <div className="min-h-0 flex-1">
        <EnterpriseKnowledge accountId={account} initialProject={selection} {...requests} />
      </div>
    </section>
  );
}

function SearchField({ library }: PartProps) {
  const search = useStore(library.state, (state) => state.search);
  const field = useRef<HTMLElement>(null);
  const [opener] = useState(() => document.activeElement);
  useLayoutEffect(() => {
    const box = field.current;
    return () => {
      const hadFocus = box?.contains(document.activeElement);
      if (hadFocus && opener instanceof HTMLElement) opener.focus();
    };
  }, [opener]);
  return (
    <search ref={field} className="relative min-w-40 flex-1 basis-40">
      <Input
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- it opens to be typed into
        autoFocus
        aria-label="搜索文件名称"
        placeholder="搜索文件名称"
        className="h-8 pr-8 text-sm"
        maxLength={LONGEST_SEARCH}
        value={search}
        onChange={(event) => library.search(event.target.value)}
        onKeyDown={(event) => isEscape(event) && library.toggleSearch()}
      />
      <IconButton
        size="sm"
        label="关闭搜索"
        className="absolute top-1 right-1"
        onClick={library.toggleSearch}
      >
        <X aria-hidden />
      </IconButton>
    </search>
  );
}

function Heading({ library, pickFiles }: UploadingPartProps) {
  const state = useStore(library.state);
  const { section, isCollapsed, isSearching, busy } = state;
  return (
    <header className="flex min-h-9 shrink-0 flex-wrap items-center gap-2">
      {isCollapsed && <ExpandButton library={library} />}
      <h1 className="truncate text-heading-lg font-semibold">
        {library.team ? `团队资料 · ${library.team.name}` : section}
      </h1>
      {isCollapsed && !isSearching && (
        <IconButton label="搜索资料" onClick={library.toggleSearch}>
          <Search aria-hidden />
        </IconButton>
      )}
      {isSearching && <SearchField library={library} />}
      <output className="mr-auto min-w-0 text-xs text-text-secondary">
        {busy && (
          <span className={classes('flex min-w-0 items-center gap-1.5', notAtOnce)}>
            <Spinner className="size-3.5" />
            <span className="truncate">{busy}</span>
          </span>
        )}
      </output>
      {isReadOnly(library.team, state) ? (
        state.snapshot && <span className="text-sm text-text-secondary">只读</span>
      ) : (
        <>
          <Button size="sm" variant="outline" disabled={isBusy(state)} onClick={() => pickFiles()}>
            <Upload aria-hidden />
            上传文件
          </Button>
          <LibraryNewMenu library={library} upload={pickFiles} />
        </>
      )}
    </header>
  );
}

/** What went wrong. A dialog that holds what was typed says it itself. */
function Problem({ library }: PartProps) {
  const state = useStore(library.state);
  const local = useStore(library.local.state);
  const { error, dialog, section } = state;
  const isTold = dialog && /^(?:create|folder|move)$/.test(dialog.kind);
  const texts = [!isTold && error, section === '本地产物' && local.error].filter((text) => text);
  if (texts.length === 0) return null;
  return (
    <div className="flex shrink-0 items-start gap-2 rounded-md border border-border-danger/40 px-3 py-1.5 text-sm text-text-danger">
      <CircleAlert aria-hidden className="mt-0.5 size-4 shrink-0" />
      <p role="alert" className="min-w-0 flex-1 text-pretty wrap-anywhere">
        {explainSystemErrors(texts.join(' '))}
      </p>
      <Button size="xs" variant="outline" disabled={isBusy(state)} onClick={library.reload}>
        刷新
      </Button>
    </div>
  );
}

function FileList({ library, pickFiles }: UploadingPartProps) {
  const state = useStore(library.state);
  const local = useStore(library.local.state);
  const history = useStore(library.history.entries);
  const { section, recentView, typeFilter, folderId } = state;
  // The list may be long: typing goes first, and so does whatever came with the snapshot.
  const search = useDeferredValue(state.search);
  const snapshot = useDeferredValue(state.snapshot);
  const rows = useMemo(
    () =>
      findRows(
        { section, recentView, typeFilter, search, folderId, snapshot },
        history,
        local.rows,
      ),
    [section, recentView, typeFilter, search, folderId, snapshot, history, local.rows],
  );
  const isEmpty = rows.folders.length + rows.items.length === 0;
  const note = emptyText(
    { ...state, isLoading: snapshot !== state.snapshot || state.isLoading },
    local,
  );
  const showsGuide =
    section === '最近' && recentView === '最近访问' && !search && typeFilter === '全部类型';
  return (
    <>
      {isEmpty ? (
        note && (
          <LibraryNote {...(note !== '正在加载…' && { icon: FolderOpen })}>{note}</LibraryNote>
        )
      ) : (
        <LibraryTable library={library} rows={rows} readOnly={isReadOnly(library.team, state)} />
      )}
      {section === '本地产物' && local.more && (
        <p className="py-2 text-xs text-text-tertiary">仅显示前 100 项，请搜索文件名缩小范围。</p>
      )}
      {section === '我的资料' && snapshot && (
        <p className="py-2 text-xs text-text-tertiary">
          单文件上限 {formatBytes(snapshot.maxFileBytes)} · 同名文件分别保留
        </p>
      )}
      {showsGuide && <LibraryGuide library={library} upload={pickFiles} />}
    </>
  );
}

function FilesArea({ library, pickFiles }: UploadingPartProps) {
  const state = useStore(library.state);
  const { section, recentView, search, typeFilter, reloads, folderId } = state;
  const folder = useStore(library.local.state, (local) => local.folder);
  const isLocal = section === '本地产物';
  useEffect(() => (isLocal ? library.local.show() : undefined), [library, isLocal]);
  useEffect(
    () => (isLocal ? library.local.list(search) : undefined),
    [library, isLocal, folder, search, reloads],
  );
  return (
    <section className="flex min-w-0 flex-1 flex-col gap-2 px-4 pt-12 min-[1200px]:px-6">
      <Heading library={library} pickFiles={pickFiles} />
      <LibraryTools library={library} readOnly={isReadOnly(library.team, state)} />
      <LibraryPath library={library} />
      <Problem library={library} />
      {/* Another list is seen from its beginning. */}
      <div
        key={[section, recentView, folderId, typeFilter].join()}
        className="-mx-2 min-h-0 flex-1 overflow-y-auto px-2 pb-6"
      >
        {section === '最近' && recentView === '与我共享' ? (
          <TeamLibraryFiles
            key={reloads}
            username={library.username}
            query={search}
            kind={typeFilter}
            openProject={library.openEnterprise}
          />
        ) : (
          <FileList library={library} pickFiles={pickFiles} />
        )}
      </div>
    </section>
  );
}

function Area({ library, pickFiles }: UploadingPartProps) {
  const destination = useStore(library.state, (state) => state.destination);
  const isCollapsed = useStore(library.state, (state) => state.isCollapsed);
  if (destination.kind === 'enterprise') {
    const { selection } = destination;
    return (
      <EnterpriseArea
        key={JSON.stringify(selection)}
        library={library}
        {...(selection && { selection })}
      />
    );
  }
  if (destination.kind === 'provider') {
    return (
      <section className="flex min-w-0 flex-1 flex-col pt-12">
        <CloudDocPage
          key={destination.provider}
          provider={destination.provider}
          username={library.username}
          collapsed={isCollapsed}
          toggle={library.toggleDirectory}
          back={library.leaveProvider}
        />
      </section>
    );
  }
  return <FilesArea library={library} pickFiles={pickFiles} />;
}

export function LibraryPage(visit: LibraryVisit) {
  const [library] = useState(() => new Library(visit));
  useEffect(() => library.open(), [library]);
  const isCollapsed = useStore(library.state, (state) => state.isCollapsed);
  const edited = useStore(library.state, (state) => state.edited);
  const picker = useRef<HTMLInputElement>(null);
  const pickFiles = (accept = libraryUploadAccept) => {
    if (!picker.current) return;
    picker.current.accept = accept;
    picker.current.click();
  };
  if (edited) return <OnlineDocumentView library={library} item={edited} />;
  return (
    <div className="flex h-full">
      {!isCollapsed && <LibrarySidebar library={library} upload={() => pickFiles()} />}
      <Area library={library} pickFiles={pickFiles} />
      <input
        ref={picker}
        hidden
        multiple
        type="file"
        aria-label="选择上传文件"
        onChange={({ target }) => {
          const files = Array.from(target.files ?? []);
          // The same file can be chosen again.
          target.value = '';
          void upload(library, files);
        }}
      />
      <LibraryDialogs library={library} />
    </div>
  );
}
