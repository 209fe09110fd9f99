import { z } from 'zod';
import type { MethodTable } from '../../contracts.ts';
import { APP_MIME_TYPE } from '../appPage.ts';
import { importedName, readAppFile, writeAppFile } from './appFile.ts';
import {
  appNameIn,
  appUri,
  changeStorage,
  findApp,
  loadApp,
  loadApps,
  readStorage,
  removeApp,
  saveApp,
} from './appStore.ts';

const named = z.object({ name: z.string() });
const addressed = z.object({ uri: z.string() });
const changed = addressed.extend({
  changes: z.array(z.tuple([z.string(), z.string().nullable()])),
});

async function freeName(wanted: string): Promise<string> {
  let name = wanted;
  for (let count = 2; await findApp(name); count += 1) name = `${wanted.slice(0, 54)}-${count}`;
  return name;
}

/** The stored apps; they are the same for every session. */
export const appMethods: MethodTable = {
  async 'apps/list'() {
    const apps = (await loadApps()).map(({ html, ...details }) => ({
      ...details,
      uri: appUri(details.name),
      mimeType: APP_MIME_TYPE,
      text: html,
      mcpServers: ['apps'],
      deletable: true,
    }));
    return { apps };
  },

  async 'apps/export'(params) {
    return { html: writeAppFile(await loadApp(named.parse(params).name)) };
  },

  /** An app of the same name stays; the new one gets a number. */
  async 'apps/import'(params) {
    const app = readAppFile(z.object({ html: z.string() }).parse(params).html);
    await saveApp(async () => ({ ...app, name: await freeName(importedName(app)) }));
  },

  async 'apps/delete'(params) {
    await removeApp(named.parse(params).name);
  },

  async 'apps/storage/read'(params) {
    return { data: await readStorage(appNameIn(addressed.parse(params).uri)) };
  },

  async 'apps/storage/change'(params) {
    const { uri, changes } = changed.parse(params);
    await changeStorage(appNameIn(uri), changes);
  },
};
