/*
 * Turns a plain list of files into tiles of the shared shelf, with callbacks bound to the file or
 * its place. Without `onRemove` the shelf is labelled as part of a message.
 */
import type { AttachmentItem } from './attachmentItems.ts';
import { AttachmentShelf } from './AttachmentShelf.tsx';

interface AttachmentItemsShelfProps {
  items: readonly AttachmentItem[];
  disabled?: boolean;
  /**
   * The index is the place in `items` as last drawn, which tells apart two equal files.
   */
  onRemove?: (index: number) => void;
  onPreview?: (file: File) => void;
}

/** The shelf of the composers that keep their attachments themselves, and of their messages. */
export function AttachmentItemsShelf({
  items,
  disabled = false,
  onRemove,
  onPreview,
}: AttachmentItemsShelfProps) {
  return (
    <AttachmentShelf
      disabled={disabled}
      label={onRemove ? '本轮附件' : '消息附件'}
      items={items.map(({ file, url }, index) => ({
        key: `${file.name}-${file.lastModified}-${index}`,
        source: file,
        name: file.name,
        url,
        onOpen: onPreview && (() => onPreview(file)),
        onRemove: onRemove && (() => onRemove(index)),
      }))}
    />
  );
}
