/** `found` with the text; not found with neither text nor error; or failed with an error. */
export interface FileReadResult {
  file: string;
  filePath: string;
  error: string | null;
  found: boolean;
}

/** The most that a window may read or save as a whole. */
export const MAX_DOCUMENT_BYTES = 16 * 1024 * 1024;

export interface ProjectFileListing {
  root: string;
  entries: { name: string; directory: boolean }[];
  /** The folder holds more than was listed. */
  more: boolean;
}

/** What a message can name of a folder. */
export interface FolderScan {
  root: string;
  /** The paths are below the root, with "/" between the names on every system. */
  entries: { path: string; isDirectory: boolean }[];
}

export interface ProjectFileContent {
  name: string;
  path: string;
  /** A content type, or "legacy-office". */
  type: string;
  bytes: Uint8Array;
}

export interface PreviewMediaResult {
  size: number;
  url: string;
}

/** Where a file lies: the folder the window may use, the folders below it. */
export interface ProjectPlace {
  root: string;
  parts: string[];
}

export interface SaveDocumentRequest {
  name: string;
  bytes: Uint8Array;
  /** SHA-256 of the content the edit started from, in lower-case hexadecimal digits. */
  digest: string;
  project?: ProjectPlace | undefined;
  copy?: boolean | undefined;
}

export type SaveDocumentResult = 'saved' | 'copy' | 'cancelled';

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface SaveDialogOptions {
  title?: string | undefined;
  defaultPath?: string | undefined;
  buttonLabel?: string | undefined;
  filters?: FileFilter[] | undefined;
}

export interface SaveDialogResult {
  canceled: boolean;
  filePath?: string | undefined;
}

export interface FolderDialogResult {
  canceled: boolean;
  filePaths: string[];
}

export interface ImportedFile {
  filePath: string;
  contents: string;
  error?: string;
}

export interface LanguagePackIssue {
  offset: number;
  length: number;
  message: string;
  warning: boolean;
}

export interface LanguagePackResult {
  installed: boolean;
  issues?: LanguagePackIssue[];
}

export type VideoReadRequest =
  | { id: string; nativeModel: string }
  | { id: string; mode?: unknown; start?: unknown; end?: unknown; count?: unknown };

export type VideoReadAnswer =
  | { data: string }
  | { summary: string; sheet?: string | null }
  | { error: string };
