import { z } from 'zod';
import type { ToolCallContext, ToolSource } from '../../contracts.ts';
import { appPageResource } from '../appPage.ts';
import { ownTool, ownToolSource, success, text } from '../ownTools.ts';
import { appFields, checkPage } from './appFile.ts';
import { appNameIn, findApp, loadApp, loadApps, removeApp, saveApp } from './appStore.ts';

/** The chat's window opens or reloads the app's own one when it hears this. */
function announce(context: ToolCallContext, type: string, name: string): void {
  const params = { extension: 'apps', event_type: type, app_name: name };
  context.notify({ type: 'platform_event', params });
}

async function requireFree(name: string): Promise<void> {
  if (await findApp(name))
    throw new Error(`已有名为 ${name} 的应用。请换名，或用 update_app 修改。`);
}

const createApp = ownTool({
  name: 'create_app',
  description:
    'Store a small app and open it in a window of its own. Only when the user asks for an app. ' +
    'It is one complete HTML page with inline styles and scripts, run in a sandbox: no network, ' +
    'libraries, IndexedDB, full screen, pop-ups, alert or confirm. It opens web and mail addresses ' +
    'by links, not by `location`. What it has in localStorage is kept. It must store each change at ' +
    'once, not when it closes.',
  input: z.object({
    name: appFields.name.describe('Like "unit-converter" or "番茄钟"; the title of its window'),
    description: appFields.description,
    html: z.string(),
    width: appFields.width.default(800),
    height: appFields.height.default(600),
  }),
  readOnly: false,
  async inspect({ name, html }) {
    checkPage(html);
    await requireFree(name);
    return {};
  },
  async run(app, context) {
    await saveApp(() => requireFree(app.name).then(() => ({ ...app, resizable: true })));
    announce(context, 'app_created', app.name);
    return success(text(`已保存应用 ${app.name}，它在独立窗口中打开。`));
  },
});

const updateApp = ownTool({
  name: 'update_app',
  description:
    'Change a stored app; what you leave out stays, and so does its localStorage. `html` replaces ' +
    'the whole page. An open window of the app reloads.',
  input: z
    .object({ ...appFields, html: z.string() })
    .partial()
    .required({ name: true }),
  readOnly: false,
  async inspect({ name, html }) {
    checkPage(html ?? (await loadApp(name)).html);
    return {};
  },
  async run({ name, description, html, width, height }, context) {
    await saveApp(async () => {
      const app = await loadApp(name);
      return {
        ...app,
        description: description ?? app.description,
        html: html ?? app.html,
        width: width ?? app.width,
        height: height ?? app.height,
      };
    });
    announce(context, 'app_updated', name);
    return success(text(`已更新应用 ${name}。`));
  },
});

const readApp = ownTool({
  name: 'read_app',
  description: 'Read the HTML of a stored app. Without a name: list the stored apps.',
  input: z.object({ name: z.string().optional() }),
  readOnly: true,
  async run({ name }) {
    if (name) return success(text((await loadApp(name)).html));
    const lines = (await loadApps()).map((app) => `${app.name}: ${app.description}`);
    return success(text(lines.join('\n') || '还没有应用。'));
  },
});

const deleteApp = ownTool({
  name: 'delete_app',
  description:
    'Delete a stored app with all that it has in localStorage. Only when the user asks for it.',
  input: z.object({ name: z.string() }),
  readOnly: false,
  async inspect({ name }) {
    await loadApp(name);
    return {};
  },
  async run({ name }, context) {
    await removeApp(name);
    announce(context, 'app_deleted', name);
    return success(text(`已删除应用 ${name}。`));
  },
});

export function openApps(): ToolSource {
  return ownToolSource('apps', [createApp, updateApp, readApp, deleteApp], {
    async readResource(uri) {
      const { html } = await loadApp(appNameIn(uri));
      return appPageResource(uri, html);
    },
  });
}
