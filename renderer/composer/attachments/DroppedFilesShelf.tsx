import { useState } from 'react';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { AttachmentShelf, type ShelfItem } from './AttachmentShelf.tsx';
import type { DroppedFile } from './droppedFiles.ts';
import { useFileDrop } from './useFileDrop.ts';

const messages = defineMessages({
  removeImage: { id: 'chatInput.removeImage', defaultMessage: 'Remove image' },
  removeFile: { id: 'chatInput.removeFile', defaultMessage: 'Remove file' },
});

interface DroppedFilesShelfProps {
  /** Where the files are kept. It stays the same. */
  place: string;
  /** The pressed button is gone. */
  onRemoved: () => void;
}

/** The attached files. A file that has not changed keeps its item, and so its tile is not drawn anew. */
export function DroppedFilesShelf({ place, onRemoved }: DroppedFilesShelfProps) {
  const { formatMessage } = useIntl();
  const { droppedFiles, removeDroppedFile } = useFileDrop(place);
  const [items] = useState(() => new WeakMap<DroppedFile, ShelfItem>());
  if (droppedFiles.length === 0) return null;

  function toItem(file: DroppedFile): ShelfItem {
    const { id, source, name, isImage, dataUrl, isLoading, error } = file;
    const item = items.get(file) ?? {
      key: id,
      source,
      name,
      url: dataUrl,
      loading: isLoading,
      error,
      onRemove: () => {
        removeDroppedFile(id);
        onRemoved();
      },
      removeLabel: formatMessage(isImage ? messages.removeImage : messages.removeFile),
    };
    items.set(file, item);
    return item;
  }
  return (
    <div className="mb-2">
      <AttachmentShelf items={droppedFiles.map(toItem)} />
    </div>
  );
}
