/*
 * Draws the strip of controls above the library's file list and the line telling where the open
 * folder lies. Both read the library's shared state through useStore and change it only by calling
 * the library's own methods, so neither keeps state of its own. The current section decides which
 * controls appear, while the file type filter is there in every section. Local folders are kept in
 * a second store, library.local.state, and moving between them also clears the search.
 */
import { ChevronUp, FolderOpen, FolderPlus } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import type { Library } from './library.ts';
import { chooseLocalFolder } from './libraryActions.ts';
import { libraryTypeFilters } from './libraryItems.ts';
import { isBusy, recentViews } from './libraryState.ts';

interface ToolsProps {
  library: Library;
  readOnly: boolean;
}

/**
 * The props are spread last, so a caller's attribute replaces the default of the same name; a
 * className passed here would drop the whole look rather than add to it. The pressed style follows
 * aria-pressed alone.
 */
const ViewButton = (props: ComponentProps<'button'>) => (
  <button
    type="button"
    className="h-7 shrink-0 rounded-md px-2.5 text-text-secondary hover:text-text-primary disabled:opacity-50 aria-pressed:bg-background-tertiary aria-pressed:text-text-primary"
    {...props}
  />
);

/**
 * Switches between the agent's files and the folder the user picked. The second button exists only
 * once a folder was picked, and the last one picks the first folder or another in its place.
 */
function LocalTools({ library }: { library: Library }) {
  const { folder, pickedRoot } = useStore(library.local.state);
  const isBusyWithWork = useStore(library.state, (state) => state.busy !== '');
  // Having no open folder counts as being among the agent's files, as does a folder with a
  // workspace. Only an open folder without a workspace marks the picked side as pressed.
  const isAgentFolder = !folder || folder.workspace !== undefined;
  // Builds a click handler: it first shows the chosen place, then empties the search, so a term
  // typed for one place does not go on filtering the other.
  const open = (show: () => void) => () => {
    show();
    library.search('');
  };
  return (
    <>
      <ViewButton aria-pressed={isAgentFolder} onClick={open(library.local.showAgentFiles)}>
        Agent 产物
      </ViewButton>
      {pickedRoot !== undefined && (
        <ViewButton aria-pressed={!isAgentFolder} onClick={open(library.local.showPicked)}>
          我的文件夹
        </ViewButton>
      )}
      <Button
        size="sm"
        variant="ghost"
        className="h-7 px-2.5"
        disabled={isBusyWithWork}
        onClick={() => void chooseLocalFolder(library)}
      >
        <FolderOpen aria-hidden />
        {pickedRoot === undefined ? '选择文件夹' : '切换文件夹'}
      </Button>
    </>
  );
}

/** What the section offers, and the choice of a kind of files. */
export function LibraryTools({ library, readOnly }: ToolsProps) {
  // The whole state is taken, not a part of it, because isBusy needs it to disable the folder
  // button.
  const state = useStore(library.state);
  const { section, recentView, typeFilter, snapshot } = state;
  return (
    <div className="flex min-h-8 shrink-0 flex-wrap items-center gap-1 text-sm">
      {section === '最近' &&
        recentViews.map((view) => (
          <ViewButton
            key={view}
            aria-pressed={view === recentView}
            onClick={() => library.showRecent(view)}
          >
            {view}
          </ViewButton>
        ))}
      {section === '本地产物' && <LocalTools library={library} />}
      {section === '我的资料' && snapshot?.folders && !readOnly && (
        <Button
          size="sm"
          variant="ghost"
          className="-ml-3 h-7"
          disabled={isBusy(state)}
          onClick={() => library.show({ kind: 'folder' })}
        >
          <FolderPlus aria-hidden />
          新建文件夹
        </Button>
      )}
      <Select
        aria-label="文件类型"
        className="ml-auto h-7 w-28 text-sm"
        options={libraryTypeFilters.map((label) => ({ value: label, label }))}
        value={typeFilter}
        onValueChange={library.filter}
      />
    </div>
  );
}

interface PathProps {
  up: () => void;
  isAtTop?: boolean;
  title?: string;
  children: ReactNode;
}

/**
 * One step up and the place's name. The text is cut when it is too long, so the title can hold the
 * full path for hovering.
 */
const Path = ({ up, isAtTop = false, title, children }: PathProps) => (
  <div className="flex h-8 shrink-0 items-center gap-2 text-sm text-text-secondary">
    <Button size="xs" variant="outline" disabled={isAtTop} onClick={up}>
      <ChevronUp aria-hidden />
      上一级
    </Button>
    <span title={title} className="truncate">
      {children}
    </span>
  </div>
);

/** Where the shown folder lies, unless it is the outermost. */
export function LibraryPath({ library }: { library: Library }) {
  // Both stores are read before any return, since hooks must run in the same order on each render.
  const { section, folderId, snapshot } = useStore(library.state);
  const { folder } = useStore(library.local.state);
  if (section === '本地产物' && folder) {
    // The label starts with the workspace, or with the root path if there is none: root "/a" with
    // parts "b" and "c" reads "/a / b / c". Going up is barred only at a picked root with no
    // parts; a workspace can be left even from its top.
    const { root, parts, workspace } = folder;
    const leave = () => {
      library.local.leaveFolder();
      library.search('');
    };
    return (
      <Path up={leave} isAtTop={workspace === undefined && parts.length === 0} title={root}>
        {[workspace ?? root, ...parts].join(' / ')}
      </Path>
    );
  }
  // A null folderId is the outermost level of the cloud library, which needs no path.
  if (section !== '我的资料' || folderId === null) return null;
  // Falls back to null if the folders are not loaded, the folder is not among them or it has no
  // parent. Going up then leads to the outermost level.
  const parent = snapshot?.folders?.find(({ id }) => id === folderId)?.parentId ?? null;
  return <Path up={() => library.openFolder(parent)}>{library.locate(folderId)}</Path>;
}
