import { Folder, FolderOpen, FolderSearch, GitBranch, SquareArrowOutUpRight } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, use, useEffect, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { isEnter } from '../../shell/ui/keys.ts';
import { showErrorToast, toast } from '../../shell/toasts/toasts.ts';
import { Input } from '../../shell/ui/Input.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../shell/ui/Popover.tsx';
import { addMenuCloseContext } from '../addMenuClose.ts';
import { PickDivider, PickHeading, PickItem, PickList } from '../PickList.tsx';
import {
  folderGroupId,
  isTaskWorkspaceDir,
  noProjectGroupId,
  normalizeDirPath,
} from '../../sessions/sidebarState.ts';
import { moveSession } from './moveSession.ts';

const messages = defineMessages({
  failedToUpdateWorkingDir: {
    id: 'dirSwitcher.failedToUpdateWorkingDir',
    defaultMessage: 'Failed to update working directory',
  },
  currentDirectory: { id: 'dirSwitcher.currentDirectory', defaultMessage: 'Current directory' },
  gitWorktrees: { id: 'dirSwitcher.gitWorktrees', defaultMessage: 'Git worktrees' },
  recentDirectories: {
    id: 'dirSwitcher.recentDirectories',
    defaultMessage: 'Recent directories',
  },
  chooseDirectory: { id: 'dirSwitcher.chooseDirectory', defaultMessage: 'Choose directory…' },
  openInFinder: { id: 'dirSwitcher.openInFinder', defaultMessage: 'Open in file manager' },
  noWorktreesFound: { id: 'dirSwitcher.noWorktreesFound', defaultMessage: 'No worktrees found' },
  enterPath: { id: 'dirSwitcher.enterPath', defaultMessage: 'Enter path' },
  enterPathPlaceholder: {
    id: 'dirSwitcher.enterPathPlaceholder',
    defaultMessage: 'Enter an absolute path (e.g. /home/nimbrel/workspace)',
  },
  enterPathInvalid: {
    id: 'dirSwitcher.enterPathInvalid',
    defaultMessage: 'Working directory must be an absolute path',
  },
});

export const isAbsoluteDirPath = (text: string): boolean =>
  /^(?:\/|\\\\|[A-Za-z]:[\\/])/.test(text);

function splitDirName(path: string): { name: string; parent: string } {
  const segments = path.replace(/[\\/]+$/, '').split(/[\\/]/);
  return { name: segments.at(-1) || path, parent: segments.slice(0, -1).join('/') };
}

function DirLabel({ path, isFull = false }: { path: string; isFull?: boolean }) {
  const { name, parent } = splitDirName(path);
  const detail = isFull ? path : parent;
  return (
    <span className="min-w-0 flex-1">
      <span className="block truncate">{name}</span>
      {detail && (
        <span
          className={classes('block text-xs text-text-tertiary', isFull ? 'break-all' : 'truncate')}
        >
          {detail}
        </span>
      )}
    </span>
  );
}

interface WorkingDirSwitcherProps {
  /** Null for a chat that does not exist yet. */
  sessionId: string | null;
  /** May be empty. */
  workingDir: string;
  /** Notes the folder of a chat without a session. */
  chooseFolder?: ((directory: string) => void) | undefined;
}

export function WorkingDirSwitcher({
  sessionId,
  workingDir,
  chooseFolder,
}: WorkingDirSwitcherProps) {
  const { formatMessage } = useIntl();
  const closeMenu = use(addMenuCloseContext);
  const [isOpen, setOpen] = useState(false);
  const [isChoosing, setChoosing] = useState(false);
  const isNone = !workingDir || folderGroupId(workingDir) === noProjectGroupId;
  const openFolder = () => void desktopBridge.openDirectoryInExplorer(workingDir);

  async function apply(directory: string): Promise<void> {
    setOpen(false);
    if (directory === workingDir) return;
    try {
      if (sessionId === null) chooseFolder?.(directory);
      else await moveSession(sessionId, directory);
    } catch (error) {
      console.error('[DirSwitcher] Failed to update working directory:', error);
      showErrorToast({
        title: formatMessage(messages.failedToUpdateWorkingDir),
        msg: getErrorMessage(error),
      });
      return;
    }
    void desktopBridge.addRecentDir(directory);
  }

  function pick(directory: string): void {
    closeMenu?.();
    void apply(directory);
  }

  async function choose(): Promise<void> {
    setOpen(false);
    setChoosing(true);
    try {
      const { canceled, filePaths } = await desktopBridge.directoryChooser();
      if (!canceled && filePaths[0]) pick(filePaths[0]);
    } catch (error) {
      console.error('Failed to choose a folder:', error);
      toast.error('无法选择文件夹，请重试');
    } finally {
      setChoosing(false);
    }
  }

  function openWithKey(event: MouseEvent): void {
    if (!(event.ctrlKey || event.metaKey) || !workingDir) return;
    event.preventDefault();
    event.stopPropagation();
    openFolder();
  }

  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger
        render={<PickItem />}
        title={workingDir || undefined}
        disabled={isChoosing}
        onClickCapture={openWithKey}
      >
        <Folder aria-hidden />
        <span className="truncate">{isNone ? '无项目' : splitDirName(workingDir).name}</span>
      </PopoverTrigger>
      <PopoverContent side="top" align="start" className="w-[28rem] max-w-[calc(100vw-16px)] p-1">
        <DirectoryList
          workingDir={workingDir}
          apply={(directory) => void apply(directory)}
          pick={pick}
          choose={() => void choose()}
          openFolder={openFolder}
        />
      </PopoverContent>
    </Popover>
  );
}

interface DirectoryListProps {
  workingDir: string;
  /** Takes a typed path: whoever types goes on with the keyboard. */
  apply: (directory: string) => void;
  pick: (directory: string) => void;
  choose: () => void;
  openFolder: () => void;
}

/** Built anew each time the list opens, and with it what it offers. */
function DirectoryList({ workingDir, apply, pick, choose, openFolder }: DirectoryListProps) {
  const { formatMessage } = useIntl();
  const { worktrees, recent } = useDirectories(workingDir);
  const [typed, setTyped] = useState('');

  function answerKey(event: KeyboardEvent): void {
    const path = typed.trim();
    if (!isEnter(event) || !path) return;
    event.preventDefault();
    if (isAbsoluteDirPath(path)) apply(path);
    else toast.error(formatMessage(messages.enterPathInvalid));
  }

  const label = formatMessage(messages.enterPath);
  return (
    <PickList>
      {workingDir && (
        <>
          <PickHeading>{formatMessage(messages.currentDirectory)}</PickHeading>
          <PickItem isCurrent onClick={openFolder}>
            <FolderOpen aria-hidden />
            <DirLabel path={workingDir} isFull />
          </PickItem>
          <PickDivider />
        </>
      )}
      <PickHeading>{label}</PickHeading>
      <div className="px-2 pb-1">
        <Input
          aria-label={label}
          placeholder={formatMessage(messages.enterPathPlaceholder)}
          value={typed}
          className="h-8 text-sm"
          onChange={({ target }) => setTyped(target.value)}
          onKeyDown={answerKey}
        />
      </div>
      <PickDivider />
      <PickHeading>{formatMessage(messages.gitWorktrees)}</PickHeading>
      {worktrees.map((path) => (
        <PickItem key={path} title={path} onClick={() => pick(path)}>
          <GitBranch aria-hidden />
          <DirLabel path={path} />
        </PickItem>
      ))}
      {worktrees.length === 0 && (
        <p className="px-2 py-1 text-sm text-text-tertiary">
          {formatMessage(messages.noWorktreesFound)}
        </p>
      )}
      {recent.length > 0 && (
        <>
          <PickDivider />
          <PickHeading>{formatMessage(messages.recentDirectories)}</PickHeading>
          {recent.map((path) => (
            <PickItem key={path} title={path} onClick={() => pick(path)}>
              <Folder aria-hidden />
              <DirLabel path={path} />
            </PickItem>
          ))}
        </>
      )}
      <PickDivider />
      <PickItem onClick={choose}>
        <FolderSearch aria-hidden />
        {formatMessage(messages.chooseDirectory)}
      </PickItem>
      {workingDir && (
        <PickItem onClick={openFolder}>
          <SquareArrowOutUpRight aria-hidden />
          {formatMessage(messages.openInFinder)}
        </PickItem>
      )}
    </PickList>
  );
}

interface Directories {
  readonly worktrees: readonly string[];
  readonly recent: readonly string[];
}

function useDirectories(workingDir: string): Directories {
  const [found, setFound] = useState<Directories>({ worktrees: [], recent: [] });
  useEffect(() => {
    let isCurrent = true;
    const isOther = (path: string) =>
      path !== '' && normalizeDirPath(path) !== normalizeDirPath(workingDir);
    void Promise.all([
      desktopBridge.listGitWorktreeDirs(workingDir).catch(() => []),
      desktopBridge.listRecentDirs().catch(() => []),
    ]).then(([worktrees, recent]) => {
      if (!isCurrent) return;
      setFound({
        worktrees: worktrees.filter(isOther),
        recent: recent.filter((path) => isOther(path) && !isTaskWorkspaceDir(path)),
      });
    });
    return () => {
      isCurrent = false;
    };
  }, [workingDir]);
  return found;
}
