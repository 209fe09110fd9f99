/** Each attack meets the real thing and says what must not happen. */
import { generateKeyPairSync, hash } from 'node:crypto';
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Page } from '@playwright/test';
import { afterAll, beforeAll, describe, expect, test, vi, onTestFinished } from 'vitest';
import { buildCore, startCore } from './app/testing/runningCore.ts';
import { tencentDocs } from './connectors/office/testing/officeServices.ts';
import { signArchive } from './updates/releaseSignature.ts';

const { answerMessageBox, setMessageBoxFallback, setMessageBoxHost } =
  await import('./bridge/messageBoxes.ts');
const { checkSharedMessages } = await import('./cloud/phone/shareChecks.ts');
const { runOfficeAgentTool } = await import('./connectors/office/officeAgentTools.ts');
const { runOfficeOperation } = await import('./connectors/office/officeConnections.ts');

/** The questions of the core, each answered with "取消". */
function refuseQuestions(): string[] {
  const asked: string[] = [];
  const frame = {} as never;
  const send = (event: string, id: string, question: { message: string; detail: string }) => {
    if (event !== 'orvane-message-box:open') return;
    asked.push(`${question.message}\n${question.detail}`);
    answerMessageBox(page, frame, id, { response: 0 });
  };
  const page = { isDestroyed: () => false, mainFrame: frame, send } as never;
  setMessageBoxHost(page, frame, true);
  setMessageBoxFallback(() => ({ isDestroyed: () => false, webContents: page }) as never);
  return asked;
}

describe('a document of Tencent Docs', () => {
  const context = { owner: 'o', assertActive: () => undefined };
  const document = 'DWeek38Margin';

  beforeAll(async () => {
    const office = (operation: string, more = {}) =>
      runOfficeOperation({ ...context, openTencentAuthorization: vi.fn() }, operation, more);
    const token = 'orvane-demo-tencent-docs';
    await office('officeConnect', { provider: 'tencent-docs', token });
    const isConnected = async () =>
      (await office('officeStatus'))['tencent-docs'].state === 'connected';
    await vi.waitUntil(isConnected, 60_000);
  });

  /** The lines of the question that the user refuses. */
  async function refuse(operation: string, parameters: object): Promise<string[]> {
    const asked = refuseQuestions();
    const args = { provider: 'tencent-docs', operation, parameters };
    const gaveUp = new AbortController().signal;
    const outcome = runOfficeAgentTool({ ...context, gaveUp, method: 'office_write', args });
    await expect(outcome).rejects.toThrow('操作已取消');
    return asked[0]!.split('\n');
  }

  test('is not deleted behind parameters that the question shows first', async () => {
    const fillers = ['a', 'b', 'c', 'd', 'e'].map((name) => [name, name.repeat(235)]);
    const parameters = { document: '旧草稿', ...Object.fromEntries(fillers), file_id: document };
    const [, , firstParameter, ...others] = await refuse('manage.delete_file', parameters);
    expect(firstParameter).toBe(`"file_id": "${document}"`);
    for (const [, value] of fillers) expect(others.join('\n')).toContain(value);
    expect(tencentDocs.double.documents.has(document)).toBe(true);
  });

  test('is not opened to everybody without a question', async () => {
    const asked = await refuse('manage.set_privilege', { file_id: document, policy: 3 });
    expect(asked).toContain('"policy": 3');
    expect(tencentDocs.double.documents.get(document)?.policy).toBeUndefined();
  });
});

test.each([
  'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.c2lnbmF0dXJl',
  'client_secret=a1b2c3',
  'passwd: a1b2c3',
  'AIzaSyA1234567890abcdefghijklmnopqrstuvw',
  'glpat-a1b2c3d4e5f6g7h8i9j0',
])('no window can have the core send %j to the phone', (content) => {
  const messages = [{ role: 'assistant', id: 'm1', content }];
  expect(() => checkSharedMessages(messages)).toThrow('敏感内容');
});

let core = { program: '', remove: () => {} };
beforeAll(async () => {
  core = await buildCore();
});
afterAll(() => core.remove());

async function start() {
  const running = await startCore(core.program);
  // The program must end also where the test fails before it has quit.
  onTestFinished(() => running.stop());
  return running;
}

test('a page opens no folder that the user has not chosen', async () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-private-')));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, '.nimbrelhints'), 'private');
  const running = await start();
  const [page] = await running.windows(1);
  const recent = await page!.evaluate(async (dir) => {
    const { desktopBridge: bridge } = globalThis as any;
    await bridge.addRecentDir(dir);
    bridge.createChatWindow({ dir });
    return bridge.listRecentDirs();
  }, folder);
  // The folder is offered, and the next window without one would begin in it.
  expect(recent).toEqual([folder]);
  await running.windows(2);
  await running.startAgain('orvane://new-session');
  for (const window of await running.windows(3)) {
    const hints = await window.evaluate(() => (globalThis as any).desktopBridge.readNimbrelhints());
    expect(hints).toMatchObject({ file: '', error: null });
  }
});

describe.runIf(process.platform === 'linux')('a release that the owner has not signed', () => {
  const keys = generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
  const folder = mkdtempSync(join(tmpdir(), 'orvane-feed-'));
  const installed = join(folder, 'Orvane.AppImage');
  const files = new Map<string, string>();
  const server = createServer(({ url = '' }, response) => {
    const body = files.get(url.split('?')[0]!);
    response.writeHead(body === undefined ? 404 : 200).end(body);
  });
  let host = '';

  beforeAll(async () => {
    const settings = join(dirname(core.program), 'dev-app-update.yml');
    writeFileSync(settings, 'updaterCacheDirName: orvane-updater');
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
    const source = { owner: 'o', repository: 'r', host, protocol: 'http', api: `http://${host}` };
    vi.stubEnv('ORVANE_RELEASES', JSON.stringify({ ...source, publicKey: keys.publicKey }));
    vi.stubEnv('ENABLE_DEV_UPDATES', 'true');
    vi.stubEnv('APPIMAGE', installed);
  });
  afterAll(() => {
    vi.unstubAllEnvs();
    server.close();
    rmSync(folder, { recursive: true, force: true });
  });

  const program = (text: string) => `#!/bin/sh\n# ${text}\n`;

  function sign(content: string) {
    writeFileSync(join(folder, 'signed'), content);
    return signArchive(join(folder, 'signed'), '99.0.0', keys.privateKey);
  }

  /** `signed` names the program whose signature lies beside the published one. */
  async function publish(text: string, signed?: string, announced = text) {
    const signature = signed === undefined ? undefined : await sign(program(signed));
    const release = '/o/r/releases/download/v99.0.0';
    const link = `<link href="http://${host}/o/r/releases/tag/v99.0.0"/>`;
    const entry = `<entry>${link}<title>99</title><content>New</content></entry>`;
    const feed = {
      version: '99.0.0',
      files: [{ url: 'Orvane.AppImage', sha512: hash('sha512', program(announced), 'base64') }],
    };
    files.clear();
    files.set('/o/r/releases.atom', `<feed xmlns="http://www.w3.org/2005/Atom">${entry}</feed>`);
    files.set('/api/v3/repos/o/r/releases/latest', '{"tag_name":"v99.0.0"}');
    files.set(`${release}/latest-linux.yml`, JSON.stringify(feed));
    files.set(`${release}/Orvane.AppImage`, program(text));
    if (signature) files.set(`${release}/Orvane.AppImage.sig`, signature);
  }

  /**
   * Has the core look for a release and take it; answers what becomes of that. Its events would not
   * tell: the core also looks by itself, shortly after its start.
   */
  const take = (page: Page) =>
    page.evaluate(async () => {
      const { desktopBridge: bridge } = globalThis as any;
      // The updater is set up shortly after the first window.
      while ((await bridge.checkForUpdates()).error?.includes('not initialized')) {
        await new Promise((resolve) => setTimeout(resolve, 200));
      }
      // The first answer may be that of a look which began before the release was published.
      await bridge.checkForUpdates();
      return (await bridge.downloadUpdate()).error ?? 'downloaded';
    });

  test('takes the place of the program neither by a click nor on quitting', async () => {
    writeFileSync(installed, 'the installed program');
    await publish('foreign');
    const running = await start();
    const [page] = await running.windows(1);
    expect(await take(page!)).toContain('not signed');
    await publish('foreign', 'sound');
    expect(await take(page!)).toContain('not signed');
    await publish('foreign', 'sound', 'sound');
    expect(await take(page!)).toContain('sha512 checksum mismatch');
    await page!.evaluate(() => (globalThis as any).desktopBridge.installUpdate());
    await running.stop();
    expect(readFileSync(installed, 'utf8')).toBe('the installed program');
  });

  test('does not keep the owner from publishing one', async () => {
    writeFileSync(installed, 'the installed program');
    await publish('sound', 'sound');
    const running = await start();
    const [page] = await running.windows(1);
    expect(await take(page!)).toBe('downloaded');
    await running.stop();
    expect(readFileSync(installed, 'utf8')).toBe(program('sound'));
  });
});
