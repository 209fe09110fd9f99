import { type ReactNode, useEffect, useMemo, useRef } from 'react';
import { ChatFileContext, useChatFiles } from '../../shell/files/chatFiles.ts';
import type { GeneratedImage } from '../messages/generatedImages.ts';
import { findHeldImage } from './deliveries.ts';

/** A file that is opened from in here brings the turn's picture of it along, in case it is gone. */
export function ImageFallbackScope({
  images,
  children,
}: {
  images: readonly GeneratedImage[];
  children: ReactNode;
}) {
  const files = useChatFiles();
  // The list is new with every chunk of an answer, whose links must not all be drawn again.
  const latest = useRef(images);
  useEffect(() => {
    latest.current = images;
  });
  const scoped = useMemo(
    () =>
      files && {
        ...files,
        open: (path: string) => {
          const image = findHeldImage(latest.current, files.root ?? '', path);
          files.open(path, image && `data:${image.mimeType};base64,${image.data}`);
        },
      },
    [files],
  );
  return <ChatFileContext value={scoped}>{children}</ChatFileContext>;
}
