import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { rm } from '../../config/busyFiles.ts';
import { isMissing, lock, readTextFile, replaceFile } from '../../config/changeFile.ts';
import { dataRoot } from '../../config/dataRoot.ts';
import { checkPage, isAppName, readAppFile, type StoredApp, writeAppFile } from './appFile.ts';

/** A page may store 5 MB, which its own script sees to; as JSON, a character takes up to six. */
const STORAGE_LIMIT = 32 * 1024 * 1024;

const folder = () => join(dataRoot(), 'data', 'apps');
const pathOf = (name: string) => join(folder(), `${name}.html`);
const storagePath = (name: string) => join(folder(), `${name}.json`);

export const appUri = (name: string): string => `ui://apps/${encodeURIComponent(name)}`;
export const appNameIn = (uri: string): string => decodeURIComponent(uri.replace(appUri(''), ''));

export async function findApp(name: string): Promise<StoredApp | undefined> {
  const text = isAppName(name) ? await readTextFile(pathOf(name)) : undefined;
  return text === undefined ? undefined : { ...readAppFile(text), name };
}

export async function loadApp(name: string): Promise<StoredApp> {
  const app = await findApp(name);
  if (!app) throw new Error(`没有名为 ${name} 的应用。`);
  return app;
}

/** A file that cannot be read hides no other app. */
export async function loadApps(): Promise<StoredApp[]> {
  const files = await readdir(folder()).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  const names = files.filter((file) => file.endsWith('.html')).map((file) => file.slice(0, -5));
  const apps = await Promise.all(names.toSorted().map((name) => findApp(name).catch(() => null)));
  return apps.flatMap((app) => app ?? []);
}

let lastChange: Promise<unknown> = Promise.resolve();

/** Changes wait for those that were asked for earlier, and for those of other agent servers. */
function changeAlone<Result>(change: () => Promise<Result>): Promise<Result> {
  const changed = lastChange.then(async () => {
    await mkdir(folder(), { recursive: true, mode: 0o700 });
    const unlock = await lock(`${folder()}.lock`);
    try {
      return await change();
    } finally {
      unlock();
    }
  });
  lastChange = changed.catch(() => undefined);
  return changed;
}

export function saveApp(make: () => Promise<StoredApp>): Promise<StoredApp> {
  return changeAlone(async () => {
    const app = await make();
    checkPage(app.html);
    await replaceFile(pathOf(app.name), 0o600, writeAppFile(app));
    return app;
  });
}

export function removeApp(name: string): Promise<void> {
  return changeAlone(async () => {
    await rm(pathOf((await loadApp(name)).name));
    await rm(storagePath(name), { force: true });
  });
}

/** What the app's page has in its `localStorage`: a list of keys with their texts, as JSON. */
export async function readStorage(name: string): Promise<string> {
  return (await readTextFile(storagePath((await loadApp(name)).name))) ?? '[]';
}

/** A text of null removes its key. The page of a deleted app may still store while its window closes. */
export function changeStorage(name: string, changes: [string, string | null][]): Promise<void> {
  return changeAlone(async () => {
    const texts = new Map<string, string | null>(JSON.parse(await readStorage(name)));
    for (const [key, text] of changes) texts.set(key, text);
    const data = JSON.stringify([...texts].filter(([, text]) => text !== null));
    if (data.length > STORAGE_LIMIT) throw new Error('应用保存的内容过大。');
    await replaceFile(storagePath(name), 0o600, data);
  });
}
