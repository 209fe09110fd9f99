/** What the cloud library keeps, as its service answers: the user's own space or that of a team. */
export interface LibraryFile {
  id: string;
  name: string;
  /** Counted in bytes. */
  size: number;
  /** Null or absent for the root. */
  folderId?: string | null;
  /** Milliseconds since 1970. */
  createdAt: number;
}

export interface LibraryFolder {
  id: string;
  name: string;
  /** Null for the root. */
  parentId: string | null;
}

export interface LibraryLimits {
  maxFileBytes: number;
  usedBytes: number;
  quotaBytes: number;
}

export interface LibrarySnapshot extends LibraryLimits {
  files: LibraryFile[];
  /** Absent where the library has none. */
  folders?: LibraryFolder[];
  /** Tells of a team's space: anything but true means that the user may only read. */
  canWrite?: boolean;
  teamId?: string | null;
  onlineOffice: boolean;
  /** The account may open team spaces. */
  teamLibraries: boolean;
  /** The file that the request has just made. */
  createdId?: string;
}

export interface LibraryDownload {
  id: string;
  name: string;
  size: number;
  base64: string;
  createdAt: number;
}

/** The user's own library, by the user's name, or the space of a team. */
export type LibraryTarget = string | { readonly username: string; readonly teamId: string };

/** A file of another name is refused when it is fetched. */
export function isLibraryFileName(name: unknown): name is string {
  return typeof name === 'string' && /^[^\\/:\p{Cc}]+$/u.test(name);
}
