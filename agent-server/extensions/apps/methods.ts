import { z } from 'zod';
import type { MethodTable } from '../../contracts.ts';
import { APP_MIME_TYPE } from '../appPage.ts';
import { importedName, readAppFile, writeAppFile } from './appFile.ts';
import { appUri, findApp, loadApp, loadApps, removeApp, saveApp } from './appStore.ts';

const named = z.object({ name: z.string() });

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
};
