import { renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import type { MatrixUploadPart } from '../../shared/account.ts';
import { startCore } from '../../standins/desktop/testing/startCore.ts';
import { type Application, signIn, startApplication } from './application.ts';

test.describe.configure({ mode: 'default' });

let application: Application;
test.beforeAll(async () => {
  application = await startApplication();
  await signIn(application, application.page);
  await expect(application.page.getByRole('textbox', { name: '消息' })).toBeVisible();
});
test.afterAll(() => application.stop());

/** Does what the workbench's own window once did, in another program, and takes its partition over. */
async function fillFormerStorage(items: Record<string, string>): Promise<void> {
  const partitionIn = (...profile: string[]) =>
    join(application.folder, ...profile, 'web', 'partition-orvane-workbench');
  const former = startCore(join(application.folder, 'former'));
  await former.run(
    async ({ app, BrowserWindow }, url, values) => {
      await app.whenReady();
      const webPreferences = { partition: 'persist:orvane-workbench', javascript: false };
      const window = new BrowserWindow({ show: false, webPreferences });
      await window.loadURL(url);
      const code = `void Object.assign(localStorage, ${JSON.stringify(values)})`;
      await window.webContents.executeJavaScriptInIsolatedWorld(1, [{ code }]);
    },
    application.page.url(),
    items,
  );
  await former.stop();
  renameSync(partitionIn('former'), partitionIn('config', 'Orvane'));
}

test("the former workbench's records are taken over once, and replace nothing", async () => {
  const { page, cloud } = application;
  const owner = cloud.state.findAccount('demo')!.storageId;
  const board = `orvane:employee-workbench:v1:${owner}`;
  const desk = `orvane:publishing-desk:v1:${owner}`;
  const foreign = 'orvane:publishing-desk:v1:another';
  await fillFormerStorage({ [board]: 'former', [desk]: '"former"', [foreign]: 'former' });
  await page.evaluate((key) => localStorage.setItem(key, 'present'), board);
  const migrate = () =>
    page.evaluate(
      async (keys) => {
        await window.desktopBridge.orvaneMigrateWorkbench('demo');
        return keys.map((key) => localStorage.getItem(key));
      },
      [board, desk, foreign],
    );

  expect(await migrate()).toEqual(['present', '"former"', null]);
  await page.evaluate((key) => localStorage.removeItem(key), desk);
  expect(await migrate()).toEqual(['present', null, null]);

  // A full storage has no place for the note that this was done, and nothing is left to take over.
  await page.evaluate(
    ([key, note]) => {
      localStorage.setItem(key, 'present');
      localStorage.removeItem(note);
      for (let size = 2 ** 23; size >= 1; size /= 2) {
        try {
          localStorage.setItem(`filling ${size}`, 'x'.repeat(size));
        } catch {
          // Half of it may fit.
        }
      }
    },
    [desk, `orvane:workbench-migration:v1:${owner}`] as const,
  );
  expect(await migrate()).toEqual(['present', 'present', null]);
  await page.evaluate(() => localStorage.clear());
});

test('a handed-over task waits in the text box, unsent', async () => {
  const { page } = application;
  await page.evaluate(() => window.desktopBridge.orvaneWorkbenchDraft('demo', '整理本周的订单'));
  const textBox = page.getByRole('textbox', { name: '消息' }).filter({ visible: true });
  await expect(textBox).toHaveValue('整理本周的订单');
  await expect(page.getByRole('article')).toHaveCount(0);
});

test('a page uploads a planned part and installs the media package', async () => {
  const outcomes = await application.page.evaluate(async () => {
    const { orvaneWorkbenchRequest, orvaneMatrixPart, orvaneMediaSkill } = window.desktopBridge;
    const ask = (data: object) => orvaneWorkbenchRequest('cloud', 'matrix', data, 'demo');
    const { scope } = (await ask({ op: 'summary' })).result as { scope: string };
    const start = { op: 'provider', scope, operation: 'upload_start' };
    const { result } = await ask({ ...start, payload: { fileSize: 300_000 } });
    const [part] = (result as { parts: [MatrixUploadPart] }).parts;
    return [
      await orvaneMatrixPart(part, new Uint8Array(300_000)),
      await orvaneMediaSkill(1, 'install'),
      (await window.desktopBridge.orvaneGetAppCatalog()).length,
    ];
  });
  expect(outcomes).toEqual([{}, true, 5]);
});
