/*
 * Lists the uploaded assets of one kind, folder by folder, and lets the user tick them. The path
 * of opened folders is the only state kept here, and its last entry decides which folder is
 * queried. The selection belongs to the parent: a tick goes from a row through toggle to onPick
 * and comes back as selected. Opening another folder does not touch it, so a selection can span
 * several folders. After a change made by the tools or the folder form, startAnew empties it and
 * reloads the list.
 */
import { ChevronRight, Film, Folder, ImageIcon, Play } from 'lucide-react';
import { type ReactNode, type Ref, useState } from 'react';
import type { MatrixAsset } from '../../../../shared/matrix.ts';
import { desktopBridge } from '../../../agent/bridge.ts';
import { classes } from '../../../shell/classes.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { Checkbox } from '../../../shell/ui/Checkbox.tsx';
import { MatrixPager } from '../MatrixPager.tsx';
import { useMatrixPagedQuery } from '../matrixQueries.ts';
import { MatrixQueryStatus } from '../MatrixQueryStatus.tsx';
import { formatMatrixUtcTime, matrixAssetKey, secureUrl } from '../matrixRecords.ts';
import { FolderForm } from './AssetTools.tsx';

/**
 * With this many ticked, the other boxes are disabled, while ticked ones still work so that the
 * user can make room. toggle itself does not check the limit.
 */
const MOST_SELECTED = 100;

interface MatrixAssetBrowserProps {
  /** Images instead of videos. */
  image: boolean;
  /** They stand in the order in which they were ticked. */
  selected: readonly MatrixAsset[];
  /**
   * Gets the whole new selection, not just the asset that was ticked.
   */
  onPick: (selected: readonly MatrixAsset[]) => void;
  /** Folders can be chosen too. */
  manage?: boolean;
  /** Asks for the name of a new folder in the one that is shown. */
  makesFolder?: boolean;
  folderNameField?: Ref<HTMLInputElement>;
  /** What can be done with the selection. It stays in reach while the list is longer than the panel. */
  drawTools?: ((onChanged: () => void) => ReactNode) | undefined;
}

/**
 * One opened folder. The id goes into the query; the name is only shown, and folders of the same
 * name stay apart by their ids.
 */
interface PathEntry {
  readonly name: string;
  readonly id: string;
}

export function MatrixAssetBrowser({
  image,
  selected,
  onPick,
  manage = false,
  makesFolder = false,
  folderNameField,
  drawTools,
}: MatrixAssetBrowserProps) {
  // Runs from the outermost folder to the one shown; empty means the root. With A, B and C open, a
  // click on B has index 1 and keeps slice(0, 2), so A and B.
  const [path, setPath] = useState<readonly PathEntry[]>([]);
  // The root has no entry in the path and is asked for as '0'.
  const folderId = path.at(-1)?.id ?? '0';
  const assetType = image ? 2 : 1;
  const query = useMatrixPagedQuery('assets', { assetType, sourceType: 2, folderId });
  const page = query.data ?? query.former;
  // Type 1 is a folder and needs a folderId, anything else needs a fileId. A record without its id
  // is not listed.
  const entries = page?.records.filter(({ type, ...asset }) =>
    type === 1 ? asset.folderId : asset.fileId,
  );
  // Compared by key, so an asset that was fetched again as a new object still counts as ticked.
  const chosen = new Set(selected.map(matrixAssetKey));

  // Adds at the end, which keeps the order of ticking: unticking B in A, B, C leaves A, C, and
  // ticking it again gives A, C, B.
  const toggle = (asset: MatrixAsset) => {
    const key = matrixAssetKey(asset);
    onPick(
      chosen.has(key)
        ? selected.filter((other) => matrixAssetKey(other) !== key)
        : [...selected, asset],
    );
  };

  // Moved or deleted assets may no longer be where they were ticked, so the selection goes before
  // the reload. The folder form shares this callback, so a new folder empties the selection too.
  const startAnew = () => {
    onPick([]);
    query.reload();
  };

  return (
    <div className="grid grid-cols-1 gap-2 text-sm">
      <nav aria-label="目录" className="flex flex-wrap items-center text-xs text-text-tertiary">
        <span className="mr-1">当前空间 · 上传素材</span>
        <Button size="xs" variant="ghost" className="px-1.5" onClick={() => setPath([])}>
          根目录
        </Button>
        {path.map(({ name, id }, index) => (
          <span key={id} className="inline-flex min-w-0 items-center">
            <ChevronRight aria-hidden className="size-3" />
            <Button
              size="xs"
              variant="ghost"
              className="min-w-0 px-1.5"
              onClick={() => setPath(path.slice(0, index + 1))}
            >
              <span className="truncate">
                {name} · {id}
              </span>
            </Button>
          </span>
        ))}
      </nav>
      {/* Hidden, it keeps a half-written name. */}
      <div hidden={!makesFolder}>
        <FolderForm
          assetType={assetType}
          folderId={folderId}
          onChanged={startAnew}
          nameField={folderNameField}
        />
      </div>
      <div>
        <ul className="grid grid-cols-1 gap-x-3 border-t @min-[370px]:grid-cols-2">
          {entries?.map((asset) => {
            const key = matrixAssetKey(asset);
            const isChosen = chosen.has(key);
            // Files always get this. A folder gets it only with manage; otherwise it can be opened
            // but not ticked.
            const check = {
              isChosen,
              disabled: !isChosen && selected.length >= MOST_SELECTED,
              onToggle: () => toggle(asset),
            };
            return asset.type === 1 ? (
              <FolderRow
                key={key}
                asset={asset}
                check={manage ? check : undefined}
                onOpen={(folder) => setPath([...path, folder])}
              />
            ) : (
              <FileRow key={key} asset={asset} image={image} check={check} />
            );
          })}
        </ul>
        <MatrixQueryStatus
          query={query}
          empty={page?.records.length === 0}
          text="这个目录没有素材"
        />
        {selected.length > 0 && (
          <div
            className={classes(
              'flex flex-wrap items-center gap-2 py-2',
              drawTools && 'sticky bottom-0 -mx-3 border-t bg-background-primary px-3',
            )}
          >
            {drawTools?.(startAnew)}
            <Button size="xs" variant="ghost" className="-mr-2 ml-auto" onClick={() => onPick([])}>
              清空所选 {selected.length} 项
            </Button>
          </div>
        )}
        <MatrixPager query={query} />
      </div>
    </div>
  );
}

interface Check {
  isChosen: boolean;
  disabled: boolean;
  onToggle: () => void;
}

/**
 * has-checked colours the row from the checkbox inside it, so no class has to be switched by hand.
 */
const row =
  'flex h-12 items-center gap-2 border-b px-1 has-checked:bg-background-secondary hover:bg-background-secondary';
const picture =
  'grid size-8 shrink-0 place-items-center overflow-hidden rounded-sm bg-background-tertiary text-text-secondary';

interface FolderRowProps {
  asset: MatrixAsset;
  /** Undefined where only files can be chosen. */
  check: Check | undefined;
  onOpen: (folder: PathEntry) => void;
}

/**
 * The checkbox and the button stand side by side and not in one label, so a click on the name
 * opens the folder without ticking it.
 */
function FolderRow({ asset: { folderId = '', folderName = '' }, check, onOpen }: FolderRowProps) {
  return (
    <li className={classes(row, 'col-span-full')}>
      {check ? (
        <Checkbox
          aria-label={`选择目录 ${folderName}`}
          checked={check.isChosen}
          disabled={check.disabled}
          onChange={check.onToggle}
        />
      ) : (
        <span className="w-4" />
      )}
      <button
        type="button"
        className="flex h-full min-w-0 flex-1 items-center gap-2 text-left"
        onClick={() => onOpen({ name: folderName, id: folderId })}
      >
        <span className={picture}>
          <Folder aria-hidden className="size-4" strokeWidth={1.75} />
        </span>
        <span className="min-w-0 flex-1 truncate" title={folderName}>
          {folderName}
          <span className="text-text-tertiary tabular-nums"> · {folderId}</span>
        </span>
        <ChevronRight aria-hidden className="size-4 text-text-tertiary" strokeWidth={1.75} />
      </button>
    </li>
  );
}

interface FileRowProps {
  asset: MatrixAsset;
  image: boolean;
  check: Check;
}

/**
 * The whole row is a label, so a click on the id or the time ticks the box. The play button inside
 * it is interactive content, and a label does not pass clicks on such content to its checkbox.
 */
function FileRow({ asset, image, check }: FileRowProps) {
  const address = secureUrl(image ? asset.imageUrl : asset.coverImageUrl);
  const video = secureUrl(asset.videoUrl);
  const Icon = image ? ImageIcon : Film;
  // Falsy without an address. An icon then takes its place, or, in the play button, the bare play
  // sign without the dark layer.
  const still = address && (
    <img
      src={address}
      alt=""
      loading="lazy"
      referrerPolicy="no-referrer"
      className="size-full object-cover"
    />
  );
  return (
    <li>
      <label className={row}>
        <Checkbox
          aria-label={`上传 ${asset.fileId}`}
          checked={check.isChosen}
          disabled={check.disabled}
          onChange={check.onToggle}
        />
        {video ? (
          <PlayButton name={`上传 ${asset.fileId}`} url={video} still={still} />
        ) : (
          <span className={picture}>
            {still || <Icon aria-hidden className="size-4" strokeWidth={1.75} />}
          </span>
        )}
        <span className="grid min-w-0 flex-1 tabular-nums">
          <span className="truncate">上传 {asset.fileId}</span>
          <span className="truncate text-xs text-text-tertiary">
            {formatMatrixUtcTime(asset.createTime)}
          </span>
        </span>
      </label>
    </li>
  );
}

interface PlayButtonProps {
  name: string;
  url: string;
  still: ReactNode;
}

/** A window plays nothing from other addresses, so the system's browser does. */
function PlayButton({ name, url, still }: PlayButtonProps) {
  return (
    <button
      type="button"
      aria-label={`播放 ${name}`}
      title="在浏览器中播放"
      className={classes(picture, 'relative')}
      onClick={() => void desktopBridge.openExternal(url)}
    >
      {still}
      <span
        className={classes(
          'absolute inset-0 grid place-items-center',
          Boolean(still) && 'bg-black/40 text-white',
        )}
      >
        <Play aria-hidden className="size-3.5 fill-current" />
      </span>
    </button>
  );
}
