import { type ReactNode, useEffect, useMemo, useRef } from 'react';
import { findWrittenFile } from '../../agent/activity/fileChanges.ts';
import type { Message } from '../../agent/message.ts';
import { ChatFileContext, useChatFiles } from '../../shell/files/chatFiles.ts';
import type { GeneratedImage } from '../messages/generatedImages.ts';
import { findHeldImage } from './deliveries.ts';

interface TurnFilesScopeProps {
  messages: readonly Message[];
  images: readonly GeneratedImage[];
  children: ReactNode;
}

/**
 * In here the files that a turn has written are known. One that is opened brings the turn's picture
 * of it along, in case it is gone.
 */
export function TurnFilesScope({ messages, images, children }: TurnFilesScopeProps) {
  const files = useChatFiles();
  // The lists are new with every step of a turn, whose links must not all be drawn again.
  const latest = useRef({ messages, images });
  useEffect(() => {
    latest.current = { messages, images };
  });
  const scoped = useMemo(
    () =>
      files && {
        ...files,
        findWritten: (path: string) =>
          findWrittenFile(latest.current.messages, files.root ?? '', path),
        open: (path: string) => {
          const image = findHeldImage(latest.current.images, files.root ?? '', path);
          files.open(path, image && `data:${image.mimeType};base64,${image.data}`);
        },
      },
    [files],
  );
  return <ChatFileContext value={scoped}>{children}</ChatFileContext>;
}
