/**
 * The folders that the user picked in the application's own dialogs. A window may use what was
 * picked in it until it closes; the account that picked it may use it in every window from then on.
 */
import { hash } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { app, type BrowserWindow } from 'electron';
import { accountRevision } from '../../cloud/accountSwitch.ts';
import { localOwnerId } from '../../cloud/owner.ts';
import { canEncrypt } from '../../cloud/secureStorage.ts';
import { readSecureStore, writeSecureStore } from '../../cloud/secureStore.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { errorMessage } from '../../lib/errorTexts.ts';
import {
  findDirectoryIdentity,
  isSameDirectory,
  parseIdentity,
  storedIdentity,
  type DirectoryIdentity,
} from '../../lib/fileIdentity.ts';
import { mainLog } from '../../lib/log.ts';
import { SerialQueue } from '../../lib/serialQueue.ts';
import { releaseWithWindow } from '../../lib/windowResources.ts';

/** A folder stands under its real path and under the one by which it was picked. */
type Folders = Map<string, DirectoryIdentity>;

interface AccountFolders {
  readonly file: string;
  readonly folders: Folders;
}

const chosenInWindows = new Map<number, Folders>();

let known: { revision: number; account: Promise<AccountFolders> } | undefined;
const writes = new SerialQueue();

const recordsFolder = () => join(app.getPath('userData'), 'chosen-folders');

/** Undefined for what this keychain cannot open. */
async function readFolders(file: string): Promise<Folders | undefined> {
  try {
    const stored = await readSecureStore(file);
    const folders: Folders = new Map();
    for (const [path, record] of Object.entries(isObject(stored) ? stored : {})) {
      const folder = parseIdentity(record);
      if (folder) folders.set(path, folder);
    }
    return folders;
  } catch (error) {
    mainLog.warn(`The chosen folders are asked for anew: ${errorMessage(error)}`);
    return undefined;
  }
}

async function readAccountFolders(): Promise<AccountFolders> {
  // A locked keychain hides the folders and whose they are.
  if (!canEncrypt()) throw new Error('The secure storage is not available');
  const owner = hash('sha256', await localOwnerId());
  const file = join(recordsFolder(), `${owner}.enc`);
  const folders = await readFolders(file);
  if (folders) return { file, folders };
  // The keychain that sealed them may come back. What is chosen until then has a file of its own.
  const second = join(recordsFolder(), `${owner}-2.enc`);
  return { file: second, folders: (await readFolders(second)) ?? new Map() };
}

/** Fails while it cannot be told who is signed in; the next caller asks again. */
function accountFolders(): Promise<AccountFolders> {
  const revision = accountRevision();
  if (known?.revision !== revision) {
    const reading = { revision, account: readAccountFolders() };
    known = reading;
    reading.account.catch(() => {
      if (known === reading) known = undefined;
    });
  }
  return known.account;
}

function add(folders: Folders, picked: string, folder: DirectoryIdentity): void {
  folders.set(resolve(picked), folder).set(folder.path, folder);
}

/**
 * Takes only what the user has picked in a dialog of the application or named to the program at its
 * start, never what a page names.
 */
export async function rememberChosenFolder(path: string): Promise<void> {
  try {
    const folder = await findDirectoryIdentity(path);
    if (!folder || !canEncrypt()) return;
    const { file, folders } = await accountFolders();
    add(folders, path, folder);
    await writes.add(() => {
      const records = Array.from(folders, ([key, value]) => [key, storedIdentity(value)]);
      return writeSecureStore(file, Object.fromEntries(records));
    });
  } catch (error) {
    mainLog.warn(`A chosen folder is not remembered: ${errorMessage(error)}`);
  }
}

export async function grantChosenFolder(window: BrowserWindow, path: string): Promise<void> {
  const { id } = window;
  const folder = await findDirectoryIdentity(path).catch(() => undefined);
  if (!folder) return;
  const folders: Folders = chosenInWindows.get(id) ?? new Map();
  add(folders, path, folder);
  chosenInWindows.set(id, folders);
  releaseWithWindow(window, () => chosenInWindows.delete(id));
  // The service may take its time to tell who is signed in.
  void rememberChosenFolder(path);
}

async function findRemembered(path: string): Promise<DirectoryIdentity | undefined> {
  const revision = accountRevision();
  const account = await accountFolders().catch(() => undefined);
  return revision === accountRevision() ? account?.folders.get(path) : undefined;
}

/** Asks for all accounts: the first window opens before it is known who will sign in. */
export async function wasChosenHere(path: string): Promise<boolean> {
  const records = await readdir(recordsFolder()).catch(() => []);
  for (const name of records) {
    const folder = (await readFolders(join(recordsFolder(), name)))?.get(resolve(path));
    if (folder && (await isSameDirectory(folder))) return true;
  }
  return false;
}

/** The real path of `root`, while it is the very folder that was picked. */
export async function authorizedChosenFolder(
  windowId: number,
  root: string,
): Promise<string | null> {
  const path = resolve(root);
  const here = chosenInWindows.get(windowId)?.get(path);
  if (here && (await isSameDirectory(here))) return here.path;
  const folder = await findRemembered(path);
  return folder && (await isSameDirectory(folder)) ? folder.path : null;
}
