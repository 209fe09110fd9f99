/*
 * Lets the user walk through the project folder inside a menu and attach one file to the message.
 * FolderEntries keeps the path below the root and the search text, and useProjectFolder turns them
 * into a listing. A listing of null leads to the system's folder chooser, an undefined one shows
 * that reading goes on, and otherwise the entries appear. Pressing a folder changes the path,
 * while pressing a file reads it through the desktop bridge, hands it to onFiles and closes the
 * picker.
 */
import { ChevronLeft, Folder } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { appConfig, desktopBridge } from '../../agent/bridge.ts';
import { useIsShown } from '../../lib/useIsShown.ts';
import { dirDisplayName, isTaskWorkspaceDir } from '../../sessions/sidebarState.ts';
import { fileWithPath } from '../../shell/files/attachmentFiles.ts';
import { FileTypeIcon } from '../../shell/files/FileTypeIcon.tsx';
import { useProjectFolder } from '../../shell/files/projectFolder.ts';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { FileName } from '../../shell/files/FileName.tsx';
import { PickItem } from '../PickList.tsx';
import { PickerSearchField } from '../pickers/Picker.tsx';

const TYPING_PAUSE_MS = 140;
const LONGEST_NAME = 255;

interface GroupFilesPickerProps {
  /**
   * May be empty; the folder is then asked for without a root.
   */
  workingDir: string;
  onClose: () => void;
  onFiles: (files: File[]) => void;
}

/** The documents and pictures of the project folder, in a menu. */
export function GroupFilesPicker(props: GroupFilesPickerProps) {
  // With an external backend FolderEntries is not even mounted, so no local folder is asked for.
  return (
    <section aria-label="引用分组文件" className="flex max-h-[350px] flex-col">
      {appConfig.get('NIMBREL_EXTERNAL_BACKEND') === true ? (
        <Note>远程会话不读取本机分组目录。</Note>
      ) : (
        <FolderEntries {...props} />
      )}
    </section>
  );
}

const Note = ({ children }: { children: ReactNode }) => (
  <p className="px-2 py-1.5 text-xs text-pretty text-text-tertiary">{children}</p>
);

/**
 * Holds the state of the walk. Moving between folders is immediate, whereas choosing a folder and
 * reading a file go through act, which lets one of them run at a time.
 */
function FolderEntries({ workingDir, onClose, onFiles }: GroupFilesPickerProps) {
  /** The folders from the root on. */
  const [parts, setParts] = useState<readonly string[]>([]);
  const [search, setSearch] = useState('');
  // Passed on as the revision of the listing. After the chooser, root and path are still the same,
  // so this count is what tells the hook that something has changed.
  const [attempt, setAttempt] = useState(0);
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState('');
  const isShown = useIsShown();
  const panel = useRef<HTMLDivElement>(null);
  // The search is trimmed, so spaces around a name make no difference, though the field keeps them
  // as typed.
  const { listing, hasFailed } = useProjectFolder({
    root: workingDir || undefined,
    parts,
    search: search.trim(),
    revision: attempt,
    typingPauseMs: TYPING_PAUSE_MS,
  });
  // The root reported with the listing wins over the one from the props, and files are read
  // relative to it. The prop fills in until a listing is there.
  const root = listing?.root ?? workingDir;
  // The folder of a task without a project has a name that nobody gave it.
  const rootName = isTaskWorkspaceDir(root) ? '' : dirDisplayName(root);

  // Opens the folder at the given path, counted from the root. From ['docs', 'plans'] the back
  // button passes ['docs']. The search is cleared, as it was meant for the folder just left.
  function go(to: readonly string[]): void {
    setParts(to);
    setSearch('');
    setProblem('');
    // The entry that was pressed goes with its folder.
    panel.current?.querySelector('input')?.focus();
  }

  /** Does one thing at a time; `failure` is what the user reads when it does not work. */
  async function act(work: () => Promise<void>, failure: string): Promise<void> {
    // A second press during a running action is dropped, not queued.
    if (isBusy) return;
    setBusy(true);
    setProblem('');
    // The failure is caught here, so the line after it is reached in either case and the picker
    // does not stay busy.
    await work().catch(() => setProblem(failure));
    setBusy(false);
  }

  const chooseFolder = () =>
    act(async () => {
      // Closing the chooser without a choice is no failure: nothing changes and no message
      // appears.
      const { canceled } = await desktopBridge.directoryChooser(workingDir);
      if (!canceled) setAttempt((count) => count + 1);
    }, '目录授权失败。');

  const pick = (name: string) =>
    act(async () => {
      // The folder and the name go separately. For ['docs'] and 'a.pdf' the bridge gets the root,
      // a copy of ['docs'] and 'a.pdf'.
      const file = await desktopBridge.composerRead(root, [...parts], name);
      // The picker may have been closed while the file was read. It is then not attached, since
      // the user has moved on.
      if (!isShown()) return;
      onFiles([fileWithPath(new Uint8Array(file.bytes), file.name, file.type, file.path)]);
      onClose();
    }, '无法引用此文件，请确认文件未移动且不超过 16 MB。');

  // Only null asks for access. The check must not include undefined, or the request would flash up
  // during each first load.
  if (listing === null) {
    return (
      <>
        <Note>请在系统窗口选择当前工作目录以授权访问。</Note>
        <PickItem disabled={isBusy} onClick={() => void chooseFolder()}>
          <Folder aria-hidden />
          选择当前目录
        </PickItem>
        <ErrorLine text={problem} />
      </>
    );
  }
  // A folder that cannot be read matters more than an earlier problem with a single file.
  const error = hasFailed ? '目录读取失败，请检查文件夹或访问权限。' : problem;
  // The element has no box of its own and only serves go, which looks for the search field inside
  // it.
  return (
    <div ref={panel} className="contents">
      <header className="flex min-h-7 items-center gap-1 px-1">
        {parts.length > 0 && (
          <IconButton size="sm" label="返回上级目录" onClick={() => go(parts.slice(0, -1))}>
            <ChevronLeft aria-hidden />
          </IconButton>
        )}
        <b title={[root, ...parts].join('/')} className="min-w-0 truncate px-1 text-xs">
          {parts.at(-1) ?? (rootName || '分组文件')}
        </b>
      </header>
      <PickerSearchField
        label="搜索分组文件"
        placeholder="搜索当前文件夹"
        maxLength={LONGEST_NAME}
        entersFirst={false}
        query={search}
        change={(text) => {
          setSearch(text);
          setProblem('');
        }}
      />
      <ul className="min-h-0 flex-1 overflow-y-auto overscroll-contain">
        {listing?.entries.map(({ name, directory }) => (
          <li key={name}>
            <PickItem
              title={name}
              aria-label={name}
              onClick={() => (directory ? go([...parts, name]) : void pick(name))}
            >
              {directory ? <Folder aria-hidden /> : <FileTypeIcon name={name} />}
              <FileName name={name} />
            </PickItem>
          </li>
        ))}
      </ul>
      <output className="px-2 py-1.5 text-xs text-pretty text-text-tertiary empty:hidden">
        {!listing && !error && '读取中…'}
        {listing?.entries.length === 0 && '没有匹配的文档或图片'}
        {listing?.more && '仅显示前 100 项，请搜索文件名。'}
      </output>
      <div className="px-2 text-xs not-empty:py-1">
        <ErrorLine text={error} />
      </div>
    </div>
  );
}
