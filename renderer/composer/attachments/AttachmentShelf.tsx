/*
 * Shows attachments as a wrapping row of tiles that scrolls when it grows too high. The owner
 * keeps the list and the callbacks; a tile keeps only whether its picture is zoomed. From the
 * loading flag, the error and the picture of an item, each tile derives whether it is a small
 * square or a chip with a name, and both its size and its content follow from that. A click zooms
 * a picture and otherwise calls the item's own opener.
 */
import { CircleAlert, X } from 'lucide-react';
import { memo, type MouseEvent, useEffect, useRef, useState } from 'react';
import { openChatContextMenu } from '../../shell/files/chatContextMenu.ts';
import { useChatFiles } from '../../shell/files/chatFiles.ts';
import { classes } from '../../shell/classes.ts';
import { Dialog, DialogContent, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { isImageFile, pathOfFile } from '../../shell/files/attachmentFiles.ts';
import { FileName } from '../../shell/files/FileName.tsx';
import { FileTypeGlyph } from './FileTypeGlyph.tsx';

/**
 * Tiles are compared by this object's identity, so a new object for an unchanged file draws its
 * tile again. The key must be unique within the shelf.
 */
export interface ShelfItem {
  readonly key: string;
  readonly source?: File | undefined;
  readonly name: string;
  /** The picture to show, as a data URL. */
  readonly url?: string | undefined;
  /**
   * While this is set the tile can be neither opened nor removed.
   */
  readonly loading?: boolean | undefined;
  readonly error?: string | undefined;
  /** Opens a file that has no picture. */
  readonly onOpen?: (() => void) | undefined;
  readonly onRemove?: (() => void) | undefined;
  readonly removeLabel?: string | undefined;
}

interface AttachmentShelfProps {
  items: readonly ShelfItem[];
  /** Nothing can be removed at the moment. */
  disabled?: boolean;
  label?: string;
}

/**
 * From the 51st item on, tiles out of sight are not painted. Picture tiles, known by their class
 * `w-10`, are left out of this: such containment clips at the edge of the tile and would cut off
 * the remove button on its corner.
 */
const MANY_ITEMS = 50;
/** The turning marks of a thousand files out of sight would take up every frame. */
const onlyInSight =
  '[&>:not(.w-10)]:[contain-intrinsic-size:auto_120px_auto_40px] [&>:not(.w-10)]:[content-visibility:auto]';

export function AttachmentShelf({
  items,
  disabled = false,
  label = '本轮附件',
}: AttachmentShelfProps) {
  const shelf = useRef<HTMLElement>(null);
  // The length at the last effect. It starts at 0, so a shelf that opens with items also scrolls
  // to its end.
  const count = useRef(0);
  useEffect(() => {
    // Going from 2 to 3 items scrolls the new one into view; going from 3 to 2 leaves the place
    // where the user was.
    const isLonger = items.length > count.current;
    count.current = items.length;
    if (isLonger) shelf.current?.scrollTo({ top: shelf.current.scrollHeight });
  }, [items.length]);
  // This stands below the hooks, which must run in the same order even for an empty shelf.
  if (items.length === 0) return null;
  return (
    <section
      ref={shelf}
      aria-label={label}
      // The margin makes room for the buttons that stand out over the pictures.
      className={classes(
        '-m-1.5 flex max-h-[172px] flex-wrap gap-2 overflow-y-auto p-1.5',
        items.length > MANY_ITEMS && onlyInSight,
      )}
    >
      {items.map((item) => (
        <ShelfTile key={item.key} item={item} disabled={disabled} />
      ))}
    </section>
  );
}

interface ShelfTileProps {
  item: ShelfItem;
  disabled: boolean;
}

/** Drawn anew only for another item: there may be thousands. */
const ShelfTile = memo(function ShelfTile({ item, disabled }: ShelfTileProps) {
  const { source, name, url, loading, error, onOpen, onRemove } = item;
  const [isZoomed, setZoomed] = useState(false);
  const files = useChatFiles();
  const path = source && pathOfFile(source);
  // An error always makes a chip, since its text needs room. While loading there may be no picture
  // yet, so the kind of the source file decides: an image gets its square at once and does not
  // jump when the picture arrives. Afterwards only `url` counts, so an image read without one
  // becomes a chip.
  const isPicture = !error && (loading ? source && isImageFile(source) : url);
  // A failed item with a picture is not zoomed; its click goes to `onOpen`, if there is one.
  const canZoom = isPicture && !loading;

  function openMenu(event: MouseEvent): void {
    // The chat has a menu for files that it knows by their path.
    if (!source || (path && files)) return;
    // Reached for a file without a path, or outside a chat that knows files. The item's own opener
    // comes before the preview of the chat.
    void openChatContextMenu(event, {
      root: '',
      picked: source,
      preview: onOpen ?? files?.previewFile,
    });
  }

  return (
    <div
      title={error || name}
      data-chat-file={path}
      onContextMenu={openMenu}
      className={classes(
        'relative flex h-10 min-w-0 items-center rounded-lg border text-xs',
        isPicture && 'w-10',
        // An error is read in full.
        error ? 'max-w-full border-border-danger' : 'max-w-[200px]',
      )}
    >
      <button
        type="button"
        aria-label={canZoom ? `放大图片 ${name}` : name}
        disabled={loading || !(url || onOpen)}
        onClick={() => (canZoom ? setZoomed(true) : onOpen?.())}
        className={classes(
          'flex h-full min-w-0 items-center gap-2 rounded-[7px] disabled:cursor-default',
          isPicture ? 'w-full cursor-zoom-in justify-center overflow-hidden' : 'px-2.5 text-left',
          // The room of the button that comes when the file is read.
          loading && onRemove && !isPicture && 'pr-[32px]',
        )}
      >
        <TileContent item={item} isPicture={Boolean(isPicture)} />
      </button>
      {!loading && onRemove && (
        <button
          type="button"
          aria-label={item.removeLabel ?? `移除 ${name}`}
          title={item.removeLabel ?? `移除 ${name}`}
          disabled={disabled}
          onClick={onRemove}
          className={classes(
            'grid shrink-0 place-items-center after:absolute after:-inset-1 disabled:opacity-50',
            isPicture
              ? 'absolute -top-1.5 -right-1.5 size-4 rounded-full bg-background-inverse text-text-inverse ring-2 ring-background-primary'
              : 'relative mr-1.5 -ml-1 size-5 rounded-sm text-text-secondary hover:bg-background-tertiary hover:text-text-primary',
          )}
        >
          <X aria-hidden className="size-3" />
        </button>
      )}
      {url && <ZoomedPicture name={name} url={url} isOpen={isZoomed} setOpen={setZoomed} />}
    </div>
  );
});

function TileContent({ item, isPicture }: { item: ShelfItem; isPicture: boolean }) {
  const { name, url, loading, error } = item;
  // While loading, the spinner takes precedence and the error is not written out.
  if (error && !loading) {
    return (
      <>
        <CircleAlert aria-hidden className="size-3.5 shrink-0 text-text-danger" />
        <span className="grid min-w-0 leading-4">
          <span className="max-w-[200px]">
            <FileName name={name} />
          </span>
          <span role="alert" className="truncate text-text-danger">
            {error}
          </span>
        </span>
      </>
    );
  }
  if (isPicture && !loading) {
    // The alternative text is empty because the button around the picture already carries the
    // name.
    return <img src={url} alt="" draggable={false} className="size-full object-cover" />;
  }
  // What is left is a chip, or the square of an image that is still loading; the square has no
  // room for a name and shows the spinner alone.
  return (
    <>
      {loading ? <Spinner className="size-3.5 text-text-info" /> : <FileTypeGlyph name={name} />}
      {!isPicture && <FileName name={name} />}
    </>
  );
}

interface ZoomedPictureProps {
  name: string;
  url: string;
  isOpen: boolean;
  setOpen: (isOpen: boolean) => void;
}

/**
 * The tile owns the open state, so that its button can open the dialog, while Escape reports back
 * through `setOpen`. The hidden title gives the dialog its accessible name, and a click on the
 * picture closes it.
 */
function ZoomedPicture({ name, url, isOpen, setOpen }: ZoomedPictureProps) {
  return (
    <Dialog open={isOpen} onOpenChange={setOpen}>
      <DialogContent
        overlayClassName="bg-black/80"
        showCloseButton={false}
        className="max-h-none w-auto max-w-none overflow-visible rounded-md border-0 bg-transparent p-0 shadow-none sm:max-w-none"
      >
        <DialogTitle className="sr-only">{`查看图片 ${name}`}</DialogTitle>
        <button
          type="button"
          aria-label="关闭图片"
          className="cursor-zoom-out rounded-md"
          onClick={() => setOpen(false)}
        >
          <img
            src={url}
            alt={name}
            className="max-h-[86vh] max-w-[90vw] rounded-md object-contain"
          />
        </button>
      </DialogContent>
    </Dialog>
  );
}
