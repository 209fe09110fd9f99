/*
 * Turns the library's state, its history and the local entries into the folders and rows of the
 * table. The section decides the source: local entries alone, the cloud snapshot, or a mix of
 * cloud files and local entries kept in the history. Each source goes through the same type and
 * name filter before it becomes rows, and history supplies the star and, outside 我的资料, the time.
 */
import type { LibraryFile, LibraryFolder } from '../../../shared/library.ts';
import {
  isLocalEntry,
  libraryFileType,
  type LibraryItem,
  libraryItemKey,
  type LibraryLocalEntry,
} from './libraryItems.ts';
import type { LibraryHistoryEntry } from './libraryHistory.ts';
import type { LibraryState } from './libraryState.ts';

export interface LibraryItemRow {
  readonly key: string;
  readonly item: LibraryItem;
  /** In milliseconds; 0 when there is none. */
  readonly time: number;
  readonly isStarred: boolean;
}

export interface LibraryRows {
  readonly folders: readonly LibraryFolder[];
  readonly items: readonly LibraryItemRow[];
}

export type RowsQuery = Pick<
  LibraryState,
  'section' | 'recentView' | 'typeFilter' | 'search' | 'folderId' | 'snapshot'
>;

const noFiles: readonly LibraryFile[] = [];

/** What the table shows: with a search text, cloud files and folders of every depth. */
export function findRows(
  { section, recentView, typeFilter, search, folderId, snapshot }: RowsQuery,
  history: readonly LibraryHistoryEntry[],
  local: readonly LibraryLocalEntry[],
): LibraryRows {
  const known = new Map(history.map((entry) => [entry.key, entry]));
  const term = search.trim().toLowerCase();
  const matches = ({ name }: { name: string }) => name.toLowerCase().includes(term);
  // Both null and undefined as a parent mean the root, whose folderId is null.
  const isInPlace = (parentId: string | null | undefined) =>
    search !== '' || (parentId ?? null) === folderId;
  const files = snapshot?.files ?? noFiles;

  function toRow(item: LibraryItem): LibraryItemRow {
    const key = libraryItemKey(item);
    const entry = known.get(key);
    const createdAt = isLocalEntry(item) ? 0 : item.createdAt;
    // Uses || because a recorded time of 0 means none and must give way to the creation time. A
    // local entry has no creation time here, so it ends at 0.
    const time = section === '我的资料' ? createdAt : entry?.time || createdAt;
    return { key, item, time, isStarred: entry?.star ?? false };
  }
  // Local folders pass every type filter, otherwise the files inside them could not be reached.
  const isOfType = (item: LibraryItem) =>
    typeFilter === '全部类型' ||
    (isLocalEntry(item) && item.directory === true) ||
    libraryFileType(item.name) === typeFilter;
  const rowsOf = (items: readonly LibraryItem[]) =>
    items.filter((item) => isOfType(item) && matches(item)).map(toRow);

  if (section === '本地产物') return { folders: [], items: rowsOf(local) };
  if (section === '我的资料') {
    return {
      folders: (snapshot?.folders ?? []).filter(
        (folder) => isInPlace(folder.parentId) && matches(folder),
      ),
      items: rowsOf(files.filter((file) => isInPlace(file.folderId))),
    };
  }
  // Entries without a local part vanish here; cloud files come from the snapshot instead.
  const opened = history.flatMap((entry) => entry.local ?? []);
  // Cloud files with a creation time count as recent even when history does not know them.
  const isShown = ({ time, isStarred }: LibraryItemRow) =>
    recentView === '我的收藏' ? isStarred : time > 0;
  const items = rowsOf([...files, ...opened])
    .filter(isShown)
    .toSorted((one, other) => other.time - one.time);
  return { folders: [], items };
}
