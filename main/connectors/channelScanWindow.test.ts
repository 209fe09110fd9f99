import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { startCore } from '../../standins/desktop/testing/startCore.ts';
import type * as ScanWindow from './channelScanWindow.ts';

/**
 * Includes the host, which alone tells a foreign request from an official one on this server.
 */
const asked: string[] = [];
const referrers = new Map<string, string | undefined>();
const server = createServer(({ url = '', headers }, response) => {
  asked.push(`${headers.host}${url}`);
  referrers.set(origin + url, headers.referer);
  // Cutting the connection makes the page load itself fail, which an error status would not do.
  if (url.startsWith('/down')) response.destroy();
  else if (url === '/away') response.writeHead(302, { Location: foreign }).end();
  else response.writeHead(200, { 'Content-Type': 'text/html' }).end('<p>扫码</p>');
}).listen(0, '127.0.0.1');
await once(server, 'listening');
const { port } = server.address() as AddressInfo;
const origin = `http://127.0.0.1:${port}`;
const foreign = `http://localhost:${port}/foreign`;
// Set before `startCore`, so that the origins are in place when the core starts.
vi.stubEnv('ORVANE_SERVICE_ORIGIN', origin);
vi.stubEnv('ORVANE_WECHAT_ORIGIN', origin);

const folder = mkdtempSync(join(tmpdir(), 'scan-'));
const core = startCore(folder);
afterAll(async () => {
  await core.stop();
  server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
});

const finish = (kind: string) => `${origin}/orvane/channel-auth/finish/${kind}`;
const login = (page: string, kind = 'wechat') =>
  `${page}?redirect_uri=${encodeURIComponent(finish(kind))}`;

/**
 * The function runs in the other process and cannot use variables from here, so the file and the
 * address are passed as arguments and the module is loaded over there.
 */
const open = (address: string) =>
  core.run(
    async ({ app, BrowserWindow }, file, url) => {
      await app.whenReady();
      const scan: typeof ScanWindow = process.getBuiltinModule('module').createRequire(file)(file);
      const parent = BrowserWindow.getAllWindows()[0] ?? new BrowserWindow({ show: false });
      await scan.openChannelScanWindow(parent, url, 'wechat');
    },
    join(import.meta.dirname, 'channelScanWindow.ts'),
    address,
  );
/**
 * Skips the first window, which is the parent that `open` uses.
 */
const shown = () =>
  core.run(({ BrowserWindow }) =>
    BrowserWindow.getAllWindows()
      .slice(1)
      .map((window) => window.webContents.getURL()),
  );
/**
 * The timeout lets the call return before the script navigates away from the page that has to
 * answer it. The `true` makes it count as a user gesture.
 */
const inPage = (script: string) =>
  core.run(
    ({ BrowserWindow }, code) =>
      BrowserWindow.getAllWindows()[1]?.webContents.executeJavaScript(
        `setTimeout(() => ${code})`,
        true,
      ),
    script,
  );

// The first address returns to the finish page of the other kind and the second to a foreign page,
// so both are refused before a window exists. The third passes the checks and fails while loading.
test.each([
  [login(`${origin}/login`, 'wecom'), '官方授权回调地址无效。'],
  [login(foreign), '官方授权回调地址无效。'],
  [login(`${origin}/down`), '无法打开官方扫码窗口'],
])('%s leaves no window', async (address, text) => {
  await expect(open(address)).rejects.toThrow(text);
  await expect.poll(shown).toEqual([]);
});

test('a scan replaces the one before, and its window stays with the official pages', async () => {
  await open(login(`${origin}/first`));
  await open(login(`${origin}/second`));
  await expect.poll(shown).toEqual([login(`${origin}/second`)]);
  expect(referrers.get(login(`${origin}/second`))).toBe(`${origin}/`);

  await inPage(`location.href = '${foreign}'`);
  await inPage(`window.open('${foreign}')`);
  await inPage(`location.href = '/away'`);
  // Waits until the redirect has really been asked for; otherwise the check for foreign requests
  // could pass before anything had happened.
  await expect.poll(() => asked).toContain(`127.0.0.1:${port}/away`);
  await inPage(`window.open('${finish('wechat')}')`);
  // One address, not two: an allowed page that is opened as a new window ends up in the scan
  // window itself.
  await expect.poll(shown).toEqual([finish('wechat')]);
  expect(asked.filter((address) => address.includes('foreign'))).toEqual([]);
});
