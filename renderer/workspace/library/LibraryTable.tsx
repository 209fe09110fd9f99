/*
 * Lists folders and files of the library in one long table and offers the actions that suit each
 * row. LibraryTable works out once what the current space allows and passes it to all rows; each
 * row then narrows this by its own kind, cloud file or local entry. The rows are memoized, so the
 * values handed down must stay identical between renders unless something has really changed.
 * Clicks end in the library or its actions, and no state is kept here.
 */
import {
  CloudUpload,
  Download,
  Eye,
  FolderInput,
  FolderSearch,
  Pencil,
  SquarePen,
  Star,
  Trash2,
} from 'lucide-react';
import { type ComponentProps, memo, useMemo } from 'react';
import { Link } from 'react-router';
import type { LibraryFile, LibraryFolder } from '../../../shared/library.ts';
import { FileName } from '../../shell/files/FileName.tsx';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { isEditableOfficeFile } from '../../shell/files/libraryFiles.ts';
import { formatBytes } from '../../shell/texts/formats.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import type { Library } from './library.ts';
import { openItem, revealItem, transferItem } from './libraryActions.ts';
import { columns, linkedColumns, ownerCell, placeCell, timeCell } from './columns.ts';
import { LibraryFileIcon } from './LibraryFileIcon.tsx';
import { isLocalEntry, libraryItemLocation, type LibraryLocalEntry } from './libraryItems.ts';
import type { LibraryItemRow, LibraryRows } from './libraryRows.ts';
import { isBusy } from './libraryState.ts';
import { formatMoment, formatRelativeTime } from './libraryTimes.ts';
import { LongTable, LongTableName, LongTableRow } from '../../shell/ui/LongTable.tsx';

/** What the space allows, the same for all rows. */
interface Offers {
  /**
   * Renaming folders and deleting cloud files.
   */
  readonly change: boolean;
  /**
   * Further limited to the section 我的资料 and to snapshots that carry folders.
   */
  readonly move: boolean;
  /**
   * Concerns the space only; whether a given file can be edited is asked per row with
   * isEditableOfficeFile.
   */
  readonly editOnline: boolean;
}

interface RowProps {
  library: Library;
  offers: Offers;
  /**
   * Disables the buttons while the library works, so a change of it redraws all mounted rows.
   */
  busy: boolean;
  /** Whose the cloud files are. */
  owner: string;
  /** Where the row lies in the list. */
  place: number;
}

/**
 * The size is left out because Action fixes it, and the spread that follows would otherwise
 * override it.
 */
interface ActionProps extends Omit<ComponentProps<typeof IconButton>, 'size'> {
  /** The name of the row. */
  of: string;
}

/**
 * The visible label stays short, while the accessible name adds the row, as in '下载 合同.md'. Without
 * that, the same button in different rows would sound alike.
 */
const Action = ({ of, label, ...rest }: ActionProps) => (
  <IconButton size="sm" label={label} aria-label={`${label} ${of}`} {...rest} />
);

/**
 * Memoized by shallow comparison, which works only while library, offers and folder keep their
 * identity.
 */
const FolderRow = memo(function FolderRow({
  folder,
  library,
  offers,
  busy,
  owner,
  place,
}: RowProps & { folder: LibraryFolder }) {
  // Passed as a function so that LongTableRow decides when the buttons are built. In a read-only
  // space undefined is passed instead, as renaming is the only action a folder has.
  const drawActions = () => (
    <Action
      label="重命名文件夹"
      of={folder.name}
      disabled={busy}
      onClick={() => library.show({ kind: 'folder', folder })}
    >
      <Pencil aria-hidden />
    </Action>
  );
  return (
    <LongTableRow columns={columns} place={place} actions={offers.change ? drawActions : undefined}>
      <LongTableName
        title={folder.name}
        disabled={busy}
        onClick={() => library.openFolder(folder.id)}
      >
        <LibraryFileIcon name={folder.name} directory />
        <span className="truncate">{folder.name}</span>
      </LongTableName>
      <td className={ownerCell}>{owner}</td>
      <td className={placeCell}>{library.locate(folder.parentId)}</td>
      <td className={timeCell}>—</td>
    </LongTableRow>
  );
});

/**
 * Generic over the item, so that cloud and local actions each get their narrowed type while
 * StarButton accepts both.
 */
interface FileActionsProps<Item> extends Pick<RowProps, 'library' | 'offers' | 'busy'> {
  item: Item;
  isStarred: boolean;
}

/**
 * Makes the same call whether the item is starred or not; only the label, the pressed state and
 * the filled icon depend on isStarred.
 */
function StarButton({ library, item, isStarred, busy }: FileActionsProps<LibraryItemRow['item']>) {
  return (
    <Action
      label={isStarred ? '取消收藏' : '收藏'}
      of={item.name}
      aria-pressed={isStarred}
      disabled={busy}
      onClick={() => library.history.change(item, 'star')}
    >
      <Star aria-hidden className={classes(isStarred && 'fill-current text-text-warning')} />
    </Action>
  );
}

/**
 * The preview button appears just for files that can be edited online. For those, a click on the
 * name opens the editor (see ItemRow), so the preview needs a way of its own. Moving and deleting
 * only call library.show with the item; neither is carried out here.
 */
function CloudActions(props: FileActionsProps<LibraryFile>) {
  const { library, offers, item, busy } = props;
  const common = { of: item.name, disabled: busy };
  return (
    <>
      {offers.editOnline && isEditableOfficeFile(item) && (
        <>
          <Action label="预览或加入企业知识库" {...common} onClick={() => openItem(library, item)}>
            <Eye aria-hidden />
          </Action>
          <Action label="在线编辑" {...common} onClick={() => library.editOnline(item)}>
            <SquarePen aria-hidden />
          </Action>
        </>
      )}
      {offers.move && (
        <Action
          label="移动到文件夹"
          {...common}
          onClick={() => library.show({ kind: 'move', item })}
        >
          <FolderInput aria-hidden />
        </Action>
      )}
      <StarButton {...props} />
      <Action label="下载" {...common} onClick={() => transferItem(library, item)}>
        <Download aria-hidden />
      </Action>
      {offers.change && (
        <Action
          label="删除云端文件"
          {...common}
          className="hover:text-text-danger"
          onClick={() => library.show({ kind: 'delete', item })}
        >
          <Trash2 aria-hidden />
        </Action>
      )}
    </>
  );
}

/**
 * The offers are not consulted: a local entry has the same three buttons whatever the cloud space
 * allows. The transferItem that downloads a cloud file is here the upload.
 */
function LocalActions(props: FileActionsProps<LibraryLocalEntry>) {
  const { library, item, busy } = props;
  const common = { of: item.name, disabled: busy };
  return (
    <>
      <StarButton {...props} />
      <Action label="上传至我的资料" {...common} onClick={() => transferItem(library, item)}>
        <CloudUpload aria-hidden />
      </Action>
      <Action label="在文件夹中显示" {...common} onClick={() => void revealItem(library, item)}>
        <FolderSearch aria-hidden />
      </Action>
    </>
  );
}

/**
 * A cloud file shows its folder, and a local entry its location as text. Only a local entry with a
 * session becomes a link to the conversation it came from. The id is encoded so that one like
 * 'a&b' stays a single query value, 'a%26b'.
 */
function Location({ library, item }: Pick<RowProps, 'library'> & Pick<LibraryItemRow, 'item'>) {
  if (!isLocalEntry(item)) return library.locate(item.folderId);
  const location = libraryItemLocation(item);
  if (item.sessionId === undefined) return location;
  return (
    <Link
      to={`/pair?resumeSessionId=${encodeURIComponent(item.sessionId)}`}
      title={`打开来源对话 · ${location}`}
      aria-label={`打开来源对话 ${location}`}
      className="text-text-info underline underline-offset-2"
    >
      {location}
    </Link>
  );
}

const ItemRow = memo(function ItemRow({
  row: { item, time, isStarred },
  library,
  offers,
  busy,
  owner,
  place,
}: RowProps & { row: LibraryItemRow }) {
  // Kept in a constant that TypeScript can narrow through, so each later branch knows which kind
  // of item it has.
  const isLocal = isLocalEntry(item);
  // Completes the tooltip. A local entry with root 'out' and parts 'a' and 'b.md' gives
  // 'out/a/b.md'; a cloud file gives its folder and size.
  const details = isLocal
    ? [item.root, ...item.parts].join('/')
    : `${library.locate(item.folderId)} · ${formatBytes(item.size)}`;
  // Decides what a click on the name does: the online editor if true, otherwise openItem. Local
  // entries are never edited online.
  const isEdited = !isLocal && offers.editOnline && isEditableOfficeFile(item);
  const common = { library, offers, isStarred, busy };
  const drawActions = () =>
    isLocal ? <LocalActions {...common} item={item} /> : <CloudActions {...common} item={item} />;
  // Local directories get no actions at all, since actions is undefined for them. A time of 0 or
  // less is shown as a dash without a tooltip.
  return (
    <LongTableRow
      columns={isLocal && item.sessionId !== undefined ? linkedColumns : columns}
      place={place}
      actions={isLocal && item.directory ? undefined : drawActions}
    >
      <LongTableName
        aria-label={item.name}
        title={`${item.name} · ${details}`}
        disabled={busy}
        onClick={() => (isEdited ? library.editOnline(item) : openItem(library, item))}
      >
        <LibraryFileIcon name={item.name} directory={isLocal && item.directory} />
        <FileName name={item.name} />
        {isStarred && (
          <Star aria-hidden className="size-3 shrink-0 fill-current text-text-warning" />
        )}
      </LongTableName>
      <td className={ownerCell}>{isLocal ? '—' : owner}</td>
      <td className={placeCell}>
        <Location library={library} item={item} />
      </td>
      <td className={timeCell} title={time > 0 ? formatMoment(time) : undefined}>
        {time > 0 ? formatRelativeTime(time) : '—'}
      </td>
    </LongTableRow>
  );
});

interface LibraryTableProps {
  library: Library;
  rows: LibraryRows;
  /**
   * Switches off changing, moving and online editing together, whatever the snapshot says.
   */
  readOnly: boolean;
}

/** The folders come first. */
export function LibraryTable({ library, rows: { folders, items }, readOnly }: LibraryTableProps) {
  const section = useStore(library.state, (state) => state.section);
  const busy = useStore(library.state, isBusy);
  const snapshot = useStore(library.state, (state) => state.snapshot);
  // An empty folder list still permits moving; only a snapshot without the list rules it out. Both
  // are plain booleans, so a reloaded snapshot with the same answers leaves the memo below
  // untouched.
  const [move, editOnline] = [
    !readOnly && section === '我的资料' && snapshot?.folders !== undefined,
    !readOnly && snapshot?.onlineOffice === true,
  ];
  // Keeps one object for as long as the three flags stay the same. A new one on each render would
  // defeat the memo of all rows.
  const offers = useMemo<Offers>(
    () => ({ change: !readOnly, move, editOnline }),
    [readOnly, move, editOnline],
  );
  // This object is new each time, but it is spread into props, so the rows compare its values and
  // not the object.
  const common = { library, offers, busy, owner: library.team?.name ?? '我' };
  // Turns a place in the joined list into a row. With two folders and three items the count is 5:
  // places 0 and 1 are folders, place 2 is items[0] and place 4 is items[2]. A place past the end
  // finds nothing and draws nothing.
  function drawRow(place: number) {
    const folder = folders[place];
    if (folder) return <FolderRow key={folder.id} {...common} folder={folder} place={place} />;
    const row = items[place - folders.length];
    return row && <ItemRow key={row.key} {...common} row={row} place={place} />;
  }
  return (
    <LongTable columns={columns} count={folders.length + items.length} drawRow={drawRow}>
      <th>名称</th>
      <th className={ownerCell}>所有者</th>
      <th className={placeCell}>位置</th>
      <th className={timeCell}>{section === '我的资料' ? '上传时间' : '访问时间'}</th>
      <th className="sr-only">操作</th>
    </LongTable>
  );
}
