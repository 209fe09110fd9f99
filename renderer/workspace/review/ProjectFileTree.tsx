/*
 * Draws a project's folder as a tree that reads each level when it is opened. Every level is the
 * same component: it lists its own folder, remembers which of its subfolders are open and renders
 * itself again for those. Root, open and revision are handed down, the filter is not.
 */
import { Folder, FolderOpen } from 'lucide-react';
import { memo, useState } from 'react';
import { FileName } from '../../shell/files/FileName.tsx';
import { FileTypeIcon } from '../../shell/files/FileTypeIcon.tsx';
import { useProjectFolder } from '../../shell/files/projectFolder.ts';
import { FoldArrow, TreeNote, TreeRow } from './TreeRow.tsx';

const TYPING_PAUSE_MS = 180;

interface TreeProps {
  root: string;
  /** Gets the file's path from the root on. */
  open: (path: string) => void;
  /** The folder's path from the root on, with "/". */
  dir?: string;
  /** Filters the names of this level only. */
  filter?: string;
  /** A new one has the folders read again; what was listed stays meanwhile. */
  revision: unknown;
}

/**
 * Memoised, so a level is drawn again by its parent only when a prop changes; open should
 * therefore keep its identity between renders.
 */
export const ProjectFileTree = memo(function Level({
  root,
  open,
  dir = '',
  filter = '',
  revision,
}: TreeProps) {
  // An empty dir needs its own case, because splitting '' would give one empty part instead of
  // none.
  const { listing, hasFailed } = useProjectFolder({
    root,
    parts: dir ? dir.split('/') : [],
    search: filter,
    revision,
    typingPauseMs: TYPING_PAUSE_MS,
  });
  const [openFolders, setOpenFolders] = useState<ReadonlySet<string>>(new Set());
  if (!root) return <TreeNote>未选择项目</TreeNote>;
  // Null means that the folder cannot be had, undefined that the answer is still pending, so null
  // must be tested first.
  if (hasFailed || listing === null) return <TreeNote>项目目录未授权或无法访问</TreeNote>;
  if (!listing) return <TreeNote>正在读取…</TreeNote>;
  if (listing.entries.length === 0) return <TreeNote>没有可显示的文件</TreeNote>;

  function toggle(path: string) {
    // A copy, since React skips the update when it gets the same Set again.
    const next = new Set(openFolders);
    // Delete answers false when the path was not open, and only then is it added.
    if (!next.delete(path)) next.add(path);
    setOpenFolders(next);
  }

  // A closed folder's level is unmounted, so its open subfolders are forgotten.
  function drawFolder(path: string, name: string) {
    const isOpen = openFolders.has(path);
    const Icon = isOpen ? FolderOpen : Folder;
    return (
      <>
        <TreeRow title={path} aria-expanded={isOpen} onClick={() => toggle(path)}>
          <FoldArrow isOpen={isOpen} />
          <Icon aria-hidden className="size-4 shrink-0 stroke-[1.75] text-text-secondary" />
          <span className="truncate">{name}</span>
        </TreeRow>
        {isOpen && (
          <div className="pl-3">
            <ProjectFileTree root={root} open={open} dir={path} revision={revision} />
          </div>
        )}
      </>
    );
  }

  const drawFile = (path: string, name: string) => (
    <TreeRow title={path} aria-label={name} className="pl-6.5" onClick={() => open(path)}>
      <FileTypeIcon name={name} className="size-4" />
      <FileName name={name} />
    </TreeRow>
  );

  // Paths are joined from the root on: src and b.py give src/b.py, which serves both as the next
  // dir and as the argument of open.
  return (
    <>
      <ul>
        {listing.entries.map(({ name, directory }) => (
          <li key={name}>
            {(directory ? drawFolder : drawFile)(dir ? `${dir}/${name}` : name, name)}
          </li>
        ))}
      </ul>
      {listing.more && <TreeNote>这里只显示前 100 项，请按文件名筛选。</TreeNote>}
    </>
  );
});
