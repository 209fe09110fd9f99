/*
 * Checks that a chat changes office documents only after the user agrees, and that an inserted
 * picture is stored byte for byte. Local doubles of Feishu and KDocs keep their documents in a
 * temporary folder, which the test reads directly instead of trusting what the page says.
 * `connect` logs in to a provider, and `write` then takes one change through the approval and the
 * confirmation box.
 */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import { createOfficeTool } from '../../standins/services/officeTools/officeTool.ts';
import { readDocuments, readPicture } from '../../standins/services/officeTools/storedDocuments.ts';
import { settingsOf, startDouble } from '../../standins/services/services.ts';
import {
  type Application,
  installExtension,
  send,
  signIn,
  startApplication,
} from './application.ts';
import { agree, askOffice, installBrowser } from './officeServices.ts';

/** The head of the file tells a size of 3 by 2. */
const picture = Buffer.from('89504e470d0a1a0a0000000d494844520000000300000002', 'hex');

let folder: string;
let application: Application;
let stopServices: () => Promise<unknown>;

test.beforeEach(async () => {
  // The temporary folder can be a symbolic link, as on macOS; this gives its real path, so that
  // paths derived from it agree with resolved ones.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-office-')));
  const services = [
    await startDouble(await createOfficeTool('feishu', folder)),
    await startDouble(await createOfficeTool('kdocs', folder)),
  ];
  stopServices = () => Promise.all(services.map(({ stop }) => stop()));
  const env = { ...settingsOf(services), PATH: installBrowser(folder) };
  application = await startApplication({ env });
});
// The application goes first, while its services still answer, and the folder last.
test.afterEach(async () => {
  await application.stop();
  await stopServices();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * `link` is the number of the first link to agree to and `links` how many follow. Feishu with 1
 * and 2 takes links 1 and 2; KDocs with 3 and 1 takes only link 3, since the count runs over both.
 */
async function connect(provider: string, link: number, links: number): Promise<void> {
  const { page } = application;
  await askOffice(page, 'officeConnect', { provider });
  for (let next = link; next < link + links; next += 1) {
    if (provider === 'kdocs') {
      // The KDocs page has to be asked for, and the request is repeated until it gives no error.
      const open = () => askOffice(page, 'officeOpenAuthorization', { provider });
      await expect.poll(async () => (await open()).error).toBeUndefined();
    }
    await agree(folder, next);
  }
  const state = async () => (await askOffice(page, 'officeStatus')).result?.[provider];
  await expect.poll(state).toEqual({ state: 'connected' });
}

test('documents are changed by a chat only with the word of the user, and pictures arrive whole', async () => {
  const { page } = application;
  await signIn(application, page);
  await installExtension(application, 'orvane-channels');
  await page.reload();
  await connect('feishu', 1, 2);
  await connect('kdocs', 3, 1);

  /** The model calls, the user allows the call, and answers the box that follows. */
  async function write(app: string, operation: string, parameters: object, choice: string) {
    // The message itself spells out the tool and its arguments for the demo model, so no scripted
    // server is needed here.
    const call = JSON.stringify({ app, operation, parameters });
    await send(page, `演示指令：工具 orvane-channels__app_write ${call}`);
    const approval = page.getByRole('region', { name: '访问审核' });
    // The question names the document.
    await expect(approval).toContainText(String(Object.values(parameters)[0]));
    await approval.getByRole('button', { name: '允许执行' }).click();
    const box = page.getByRole('dialog');
    await expect(box).toContainText(operation);
    await box.getByRole('button', { name: choice }).click();
    // Without this wait the next call could find the old box and answer that one.
    await expect(box).toBeHidden();
  }

  const titles = () => readDocuments(folder, 'feishu').map(({ title }) => title);
  // The document's id has to stay the first property, because `write` looks for the first value,
  // here `docxPlan`, in the approval.
  const plan = { 'file-token': 'docxPlan', type: 'docx' };
  await write('feishu', 'drive +delete', plan, '取消');
  await expect(page.getByText('操作已取消或确认已过期').last()).toBeVisible();
  // The call was approved but the box was cancelled, and both documents are still there: the
  // approval alone changes nothing.
  expect(titles()).toEqual(['产品周报', '三季度计划']);
  await write('feishu', 'drive +delete', plan, '允许本次操作');
  await expect.poll(titles).toEqual(['产品周报']);

  const file = join(folder, '趋势.png');
  writeFileSync(file, picture);
  const documents = { feishu: 'docxWeekly', kdocs: 'kdocNotes' } as const;
  const places = { feishu: {}, kdocs: { position: { index: 1 } } };
  for (const app of ['feishu', 'kdocs'] as const) {
    const parameters = { document: documents[app], local_file: file, ...places[app] };
    await write(app, 'insert_image', parameters, '允许本次操作');
    // Collects the bytes of the pictures in all documents of the app; blocks without one add
    // nothing.
    const pictures = () =>
      readDocuments(folder, app)
        .flatMap(({ blocks }) => blocks)
        .flatMap(({ picture: id }) => (id ? [readPicture(folder, id)] : []));
    // A single equal entry means that the picture was inserted once and not altered on the way.
    await expect.poll(pictures).toEqual([picture]);
  }
});
