/** The workbench once had a window, and so a storage, of its own. */
import { BrowserWindow, type WebContents } from 'electron';
import { rendererIndexUrl } from '../../app/chatWindowRegistry.ts';
import { textCopy } from '../../storage/textCopy.ts';

/**
 * Must keep this exact name, under which Electron finds the old data on disk.
 */
const LEGACY_PARTITION = 'persist:orvane-workbench';
/** A script world apart from the page's own, whose scripts could have replaced the storage. */
const MIGRATION_WORLD_ID = 1002;

type StoredPair = [key: string, value: string];

/**
 * Writes the values into the call as JSON, so a stored text arrives as a string and is not run as
 * code. Only values that survive JSON can be passed.
 */
function runInPage(page: WebContents, script: string, ...values: unknown[]): Promise<unknown> {
  const code = `(${script})(...${JSON.stringify(values)})`;
  return page.executeJavaScriptInIsolatedWorld(MIGRATION_WORLD_ID, [{ code }]);
}

const readOne = '(key) => localStorage.getItem(key)';
/**
 * A key that was never stored comes back with `null`, and the reader drops that pair.
 */
const readAll = '(keys) => keys.map((key) => [key, localStorage.getItem(key)])';
/** Answers what it has stored. */
const copyOnce = `(marker, pairs) => {
  const stored = [];
  const store = (key, value) => {
    localStorage.setItem(key, value);
    stored.push([key, value]);
  };
  if (localStorage.getItem(marker) === '1') return stored;
  for (const [key, value] of pairs) {
    if (localStorage.getItem(key) === null) store(key, value);
  }
  try {
    store(marker, '1');
  } catch {
    // The storage is full. Nothing is missing: the next time looks again, and copies over nothing.
  }
  return stored;
}`;

/**
 * Storage belongs to an origin within a partition, so the app's page has to be loaded in the old
 * partition to reach it. With `javascript` off the page's own scripts do not run there.
 */
async function readLegacyWorkbenchStorage(keys: string[]): Promise<StoredPair[]> {
  const window = new BrowserWindow({
    show: false,
    webPreferences: {
      partition: LEGACY_PARTITION,
      javascript: false,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: true,
    },
  });
  try {
    const page = window.webContents;
    page.setWindowOpenHandler(() => ({ action: 'deny' }));
    // `loadURL` does not raise this event, so the load below still goes through.
    page.on('will-navigate', (event) => event.preventDefault());
    page.on('will-redirect', (event) => event.preventDefault());
    await window.loadURL(rendererIndexUrl);
    const pairs = await runInPage(page, readAll, keys);
    if (!Array.isArray(pairs)) throw new Error('无法读取旧工作台存储');
    return pairs.filter(
      (pair): pair is StoredPair =>
        Array.isArray(pair) && keys.includes(pair[0]) && typeof pair[1] === 'string',
    );
  } finally {
    window.destroy();
  }
}

/** Copies an owner's task board and publishing desk into a page's storage: once, and over nothing. */
export async function migrateWorkbench(
  page: WebContents,
  owner: string,
  assertActive: () => void,
): Promise<void> {
  const marker = `orvane:workbench-migration:v1:${owner}`;
  // Spares every later call the hidden window.
  if ((await runInPage(page, readOne, marker)) === '1') return;
  const pairs = await readLegacyWorkbenchStorage([
    `orvane:employee-workbench:v1:${owner}`,
    `orvane:publishing-desk:v1:${owner}`,
  ]);
  // Reading the old storage takes a while, and up to here nothing has been written for the owner.
  assertActive();
  // Looks at the marker again inside the page: if two calls both got past the first check, the
  // second now finds '1' and stores nothing.
  const stored = await runInPage(page, copyOnce, marker, pairs);
  const time = Date.now();
  // Covers only what was really written, the marker included; a key that already had a value is
  // not among them.
  for (const [key, text] of stored as StoredPair[]) textCopy().take({ key, text, time });
  assertActive();
}
