/** The documents that agents and the user have on this computer, as the library lists them. */
import type { ProjectFileListing } from '../../../shared/files.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { acpListRecentSessions } from '../../agent/session/sessions.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';
import { isTaskWorkspaceDir } from '../../sessions/sidebarState.ts';
import { fileWithPath } from '../../shell/files/attachmentFiles.ts';
import type { LibraryLocalEntry } from './libraryItems.ts';

/** A folder that is listed; with a `workspace` it is one in which an agent works. */
export type LocalFolder = Omit<LibraryLocalEntry, 'name' | 'directory'>;

interface LocalState {
  /** Without one, the folders of the latest conversations are listed together. */
  readonly folder?: LocalFolder | undefined;
  readonly pickedRoot?: string | undefined;
  readonly rows: readonly LibraryLocalEntry[];
  /** There is more than the rows. */
  readonly more: boolean;
  readonly isLoading: boolean;
  readonly error: string;
}

const MOST_SESSIONS = 30;
const MOST_ROWS = 100;
const TYPING_PAUSE_MS = 160;

const libraryEntriesWithRoot = (
  { root, entries }: ProjectFileListing,
  folder: LocalFolder,
): LibraryLocalEntry[] => entries.map((entry) => ({ ...folder, ...entry, root }));

/** A key that is the same for two ways of writing the path of one folder. */
function folderKey(path: string): string {
  const plain = path.replaceAll('\\', '/');
  return /^[a-z]:/i.test(plain) ? plain.toLowerCase() : path;
}

async function findAgentFolders(): Promise<LocalFolder[]> {
  const folders = new Map<string, LocalFolder>();
  for (const { id, name, workingDir } of await acpListRecentSessions(MOST_SESSIONS)) {
    const key = folderKey(workingDir);
    if (!isTaskWorkspaceDir(workingDir) || folders.has(key)) continue;
    const workspace = name || 'Agent 任务';
    folders.set(key, { root: workingDir, parts: [], workspace, sessionId: id });
  }
  return [...folders.values()];
}

type Rows = Pick<LocalState, 'rows' | 'more'>;

async function listFolder(folder: LocalFolder, search: string): Promise<Rows> {
  const listing = await desktopBridge.composerList(folder.root, [...folder.parts], search);
  if (!listing) throw new Error('The folder is not open to this window.');
  return { rows: libraryEntriesWithRoot(listing, folder), more: listing.more };
}

/** A folder that has gone is left out. */
async function listAgentFiles(search: string): Promise<Rows> {
  const listings = (await findAgentFolders()).map((folder) =>
    listFolder(folder, search).catch(() => ({ rows: [], more: false })),
  );
  const found = await Promise.all(listings);
  const rows = found.flatMap((listing) => listing.rows);
  const more = rows.length > MOST_ROWS || found.some((listing) => listing.more);
  return { rows: rows.slice(0, MOST_ROWS), more };
}

export class LocalArtifacts {
  readonly state = createStore<LocalState>({
    rows: [],
    more: false,
    isLoading: false,
    error: '',
  });
  readonly #username: string;
  readonly #list = latestOnly();
  /** How often the user has said what is to be listed. */
  #choices = 0;
  /** The window's right to the folder that the user chose on an earlier visit. */
  #restored: Promise<string | null> | undefined;
  #hasRestored = false;

  constructor(username: string) {
    this.#username = username;
  }

  #change(part: Partial<LocalState>): void {
    this.state.set({ ...this.state.get(), ...part });
  }

  #restore(): Promise<string | null> {
    return (this.#restored ??= desktopBridge
      .libraryFolder(this.#username, 'restore')
      .catch(() => null));
  }

  /** Begins to show the listing; the folder of an earlier visit opens when it is first shown. */
  show(): () => void {
    let isShown = true;
    if (!this.#hasRestored) {
      const choices = this.#choices;
      void this.#restore().then((root) => {
        if (!isShown) return;
        this.#hasRestored = true;
        if (root !== null && choices === this.#choices) this.#openPicked(root);
      });
    }
    return () => void (isShown = false);
  }

  /** The rows of another folder go at once. */
  #open(folder: LocalFolder | undefined): void {
    this.#change({ folder, rows: [], more: false, isLoading: true });
  }

  #openPicked(root: string): void {
    this.#change({ pickedRoot: root });
    this.#open({ root, parts: [] });
  }

  /** Answers whether the user chose a folder. */
  async choose(): Promise<boolean> {
    const choice = ++this.#choices;
    const root = await desktopBridge.libraryFolder(this.#username, 'choose');
    if (root === null || choice !== this.#choices) return false;
    this.#hasRestored = true;
    this.#restored = Promise.resolve(root);
    this.#openPicked(root);
    return true;
  }

  readonly showAgentFiles = (): void => {
    this.#choices += 1;
    this.#open(undefined);
  };

  readonly showPicked = (): void => {
    const { pickedRoot } = this.state.get();
    if (pickedRoot !== undefined) this.#openPicked(pickedRoot);
  };

  enter({ name, directory: _directory, ...folder }: LibraryLocalEntry): void {
    this.#open({ ...folder, parts: [...folder.parts, name] });
  }

  /** From the root of an agent's folder the way leads back to those of all agents. */
  readonly leaveFolder = (): void => {
    const { folder } = this.state.get();
    if (folder?.parts.length) {
      this.#open({ ...folder, parts: folder.parts.slice(0, -1) });
    } else if (folder?.workspace !== undefined) this.showAgentFiles();
  };

  /** Lists the folder anew. Whatever an earlier call still waits for is dropped. */
  list(search: string): () => void {
    const isLatest = this.#list();
    const { folder } = this.state.get();
    const term = search.trim();
    this.#change({ isLoading: true, error: '' });
    const work = async () => {
      const found = await (folder ? listFolder(folder, term) : listAgentFiles(term)).catch(() => ({
        rows: [],
        more: false,
        error: folder ? '文件夹已失效，请重新选择。' : '暂时无法读取 Agent 产物，请刷新重试。',
      }));
      if (isLatest()) this.#change({ ...found, isLoading: false });
    };
    const timer = setTimeout(() => void work(), term ? TYPING_PAUSE_MS : 0);
    return () => {
      clearTimeout(timer);
      this.#list();
    };
  }

  /** Fails when the file is not open to this window, or cannot be read. */
  async read(entry: LibraryLocalEntry): Promise<File> {
    await this.#openTo(entry);
    const { root, parts, name } = entry;
    const file = await desktopBridge.composerRead(root, [...parts], name);
    return fileWithPath(new Uint8Array(file.bytes), file.name, file.type, file.path);
  }

  async reveal(entry: LibraryLocalEntry): Promise<void> {
    await this.#openTo(entry);
    await desktopBridge.previewReveal(entry.root, [...entry.parts], entry.name);
  }

  /** The window may read an agent's folder at any time, the chosen one only once it is restored. */
  async #openTo({ workspace }: LibraryLocalEntry): Promise<void> {
    if (workspace === undefined) await this.#restore();
  }
}
