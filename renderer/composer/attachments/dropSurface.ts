import { type DragEvent, useState } from 'react';
import { filesFromDataTransfer } from '../../shell/files/attachmentFiles.ts';

type FileReceiver = (files: File[]) => void;

/** Whether files are dragged, and over this element: dialogs opened in it lie elsewhere. */
function isFileDrag({ currentTarget, target, dataTransfer }: DragEvent): boolean {
  if (!(target instanceof Node) || !currentTarget.contains(target)) return false;
  const { types, files, items } = dataTransfer;
  return (
    types.includes('Files') ||
    files.length > 0 ||
    Array.from(items).some(({ kind }) => kind === 'file')
  );
}

/** Properties that make an element take dropped files, before anything inside it does. */
export function useAttachmentDropSurface(onFiles: FileReceiver, isDisabled = false) {
  const [isDragging, setIsDragging] = useState(false);

  function invite(event: DragEvent): void {
    if (!isFileDrag(event)) return;
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = isDisabled ? 'none' : 'copy';
    setIsDragging(!isDisabled);
  }

  return {
    // The window refuses files everywhere else.
    'data-drop-zone': 'true',
    'data-attachment-drag': isDragging && !isDisabled ? 'active' : undefined,
    onDragEnterCapture: invite,
    onDragOverCapture: invite,
    onDragLeaveCapture: ({ currentTarget, relatedTarget }: DragEvent) => {
      const isInside = relatedTarget instanceof Node && currentTarget.contains(relatedTarget);
      if (!isInside) setIsDragging(false);
    },
    onDropCapture: (event: DragEvent) => {
      setIsDragging(false);
      if (!isFileDrag(event)) return;
      event.preventDefault();
      event.stopPropagation();
      const files = isDisabled ? [] : filesFromDataTransfer(event.dataTransfer);
      if (files.length > 0) onFiles(files);
    },
  };
}
