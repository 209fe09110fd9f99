import { randomBytes } from 'node:crypto';

export interface StoredFile {
  id: string;
  name: string;
  size: number;
  /** Null for the root. */
  folderId: string | null;
  /** Milliseconds since 1970. */
  createdAt: number;
}

export interface Folder {
  id: string;
  name: string;
  parentId: string | null;
}

/** The library of an account or of an enterprise; the bytes are kept apart, by the files' ids. */
export interface Space {
  /** Newest first. */
  files: StoredFile[];
  folders: Folder[];
}

export const emptySpace = (): Space => ({ files: [], folders: [] });

export const newId = (): string => randomBytes(16).toString('hex');
