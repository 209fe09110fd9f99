import { createContext, useContext } from 'react';

/** What the workspace beside a chat does with the files and pages that the chat names. */
export interface ChatFiles {
  /** The chat's project folder. */
  readonly root?: string | undefined;
  /** Shows a file in a tab; `fallback` is the copy of an image that the chat holds, a data URL. */
  readonly open: (path: string, fallback?: string) => void;
  /** The file that the turn around has written, also when only its name is given. */
  readonly findWritten?: ((path: string) => string | undefined) | undefined;
  /** Opens a document that nobody has asked for, without disturbing the user beside the chat. */
  readonly openDocument?: ((path: string) => void) | undefined;
  readonly browse: (url: string) => void;
  /** Shows a file that the user picked. */
  readonly previewFile?: ((file: File) => void) | undefined;
  /** Shows what a tool call changed, at one file when a path is given. */
  readonly review?: ((requestId: string, path?: string) => void) | undefined;
  readonly toggle?: (() => void) | undefined;
}

/** Without a value the chat has no workspace: then nothing offers to open files there. */
export const ChatFileContext = createContext<ChatFiles | undefined>(undefined);

export const useChatFiles = (): ChatFiles | undefined => useContext(ChatFileContext);
