import {
  ChevronLeft,
  ChevronRight,
  FolderOpen,
  FolderPlus,
  Lightbulb,
  Link2,
  type LucideIcon,
  Plus,
  Upload,
} from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useStore } from '../../lib/store.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { Button } from '../../shell/ui/Button.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../shell/ui/DropdownMenu.tsx';
import { type DocumentKind, officeDocumentKinds } from './dialogs/newDocument.ts';
import type { Library } from './library.ts';
import { chooseLocalFolder, chooseTeam, createByInspiration } from './libraryActions.ts';
import { LibraryFileIcon } from './LibraryFileIcon.tsx';
import { isBusy } from './libraryState.ts';
import { uploadFileKinds } from './uploadKinds.ts';

type MenuPage = 'new' | 'more' | 'upload';

const icon = (Icon: LucideIcon) => <Icon aria-hidden className="mx-0.5" />;

interface LibraryNewMenuProps {
  library: Library;
  /** Opens the file picker for files of these kinds. */
  upload: (accept: string) => void;
}

export function LibraryNewMenu({ library, upload }: LibraryNewMenuProps) {
  const busy = useStore(library.state, isBusy);
  const snapshot = useStore(library.state, (state) => state.snapshot);
  const [page, setPage] = useState<MenuPage>('new');
  const menu = useRef<HTMLDivElement>(null);
  // The entry that led to the page has gone, and the keyboard with it.
  useEffect(() => {
    if (menu.current?.contains(document.activeElement) === false) {
      menu.current.querySelector<HTMLElement>('[role=menuitem]')?.focus();
    }
  }, [page]);

  const entry = (label: string, sign: ReactNode, act: () => unknown) => (
    <DropdownMenuItem key={label} onClick={act}>
      {sign}
      {label}
    </DropdownMenuItem>
  );
  const documentEntry = (kind: DocumentKind) =>
    entry(
      officeDocumentKinds[kind].label,
      kind === 'link' ? icon(Link2) : <LibraryFileIcon name={`a.${kind}`} />,
      () => library.show({ kind: 'create', documentKind: kind }),
    );
  const way = (label: string, to: MenuPage, sign: ReactNode) => (
    <DropdownMenuItem closeOnClick={false} onClick={() => setPage(to)}>
      {sign}
      {label}
      {to !== 'new' && <ChevronRight aria-hidden className="ml-auto" />}
    </DropdownMenuItem>
  );
  const back = way('返回新建菜单', 'new', icon(ChevronLeft));
  const pages: Record<MenuPage, () => ReactNode> = {
    new: () => (
      <>
        {entry('通过灵感创建', icon(Lightbulb), () => void createByInspiration(library))}
        <DropdownMenuSeparator />
        {(['docx', 'xlsx', 'pptx', 'md', 'html'] as const).map(documentEntry)}
        {way('更多类型', 'more', <span className="size-5" />)}
        <DropdownMenuSeparator />
        {way('上传和导入', 'upload', icon(Upload))}
        {entry('添加链接', icon(Link2), () =>
          library.show({ kind: 'create', documentKind: 'link' }),
        )}
        {(snapshot?.folders || snapshot?.teamLibraries) && <DropdownMenuSeparator />}
        {snapshot?.folders &&
          entry('新建文件夹', icon(FolderPlus), () => library.show({ kind: 'folder' }))}
        {snapshot?.teamLibraries &&
          !library.team &&
          entry('新建团队资料', icon(kindIcons.team), () => void chooseTeam(library, true))}
      </>
    ),
    more: () => (
      <>
        {back}
        {(['txt', 'csv'] as const).map(documentEntry)}
      </>
    ),
    upload: () => (
      <>
        {back}
        {uploadFileKinds.map(({ label, sample, accept }) =>
          entry(label, <LibraryFileIcon name={sample} />, () => upload(accept)),
        )}
        {entry('选择本地文件夹', icon(FolderOpen), () => void chooseLocalFolder(library))}
      </>
    ),
  };
  return (
    <DropdownMenu onOpenChange={() => setPage('new')}>
      <DropdownMenuTrigger disabled={busy} render={<Button size="sm" />}>
        <Plus aria-hidden />
        新建
      </DropdownMenuTrigger>
      <DropdownMenuContent ref={menu} align="end" className="w-52">
        {pages[page]()}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
