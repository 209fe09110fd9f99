import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { rm } from '../../config/busyFiles.ts';
import { isMissing, lock, readTextFile, replaceFile } from '../../config/changeFile.ts';
import { dataRoot } from '../../config/dataRoot.ts';
import { checkPage, isAppName, readAppFile, type StoredApp, writeAppFile } from './appFile.ts';

const folder = () => join(dataRoot(), 'data', 'apps');
const pathOf = (name: string) => join(folder(), `${name}.html`);

export const appUri = (name: string): string => `ui://apps/${encodeURIComponent(name)}`;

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

/** Stores what `make` answers. No other agent server changes an app meanwhile. */
export async function saveApp(make: () => Promise<StoredApp>): Promise<StoredApp> {
  await mkdir(folder(), { recursive: true, mode: 0o700 });
  const unlock = await lock(`${folder()}.lock`);
  try {
    const app = await make();
    checkPage(app.html);
    await replaceFile(pathOf(app.name), 0o600, writeAppFile(app));
    return app;
  } finally {
    unlock();
  }
}

export async function removeApp(name: string): Promise<void> {
  await rm(pathOf((await loadApp(name)).name));
}
