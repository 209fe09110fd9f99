/*
 * Runs the view modules inside a started core and checks them from outside. Requests go in through
 * `core.run`, and the tests then look at the states sent to the windows, at the pages that exist
 * and at the visits that the local site recorded. The functions given to `core.run` find
 * everything through the global `held`, which `beforeAll` fills once, and take values of the test
 * as arguments. Before each test the account is switched and the records are emptied.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { BrowserWindow } from 'electron';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { CloudDocRequest, PreviewBrowserRequest } from '../../shared/embeddedViews.ts';
import { startCore } from '../../standins/desktop/testing/startCore.ts';
import { startWebSite } from '../../tests/webSite.ts';

/** The core has these: the modules under test, two windows, and what they were told. */
declare const held: {
  /**
   * All four modules are merged into one object, so if two exported the same name, the later one
   * in `files` would win.
   */
  code: typeof import('./cloudDocViews.ts') &
    typeof import('./previewBrowser.ts') &
    typeof import('../connectors/tencentDocs/authWindow.ts') &
    typeof import('../cloud/accountSwitch.ts');
  windows: BrowserWindow[];
  /**
   * Both windows push into this one array, so it also keeps the order between them.
   */
  states: Record<string, unknown>[];
};

/**
 * Its addresses are known only once it runs, so it starts before the variables are set and the
 * core is made.
 */
const site = await startWebSite();
vi.stubEnv('ORVANE_SERVICE_ORIGIN', site.origin);
vi.stubEnv('ORVANE_ORIGIN_MAP', site.originMap);
const folder = mkdtempSync(join(tmpdir(), 'views-'));
const core = startCore(folder);
const files = [
  'cloudDocViews.ts',
  'previewBrowser.ts',
  '../connectors/tencentDocs/authWindow.ts',
  '../cloud/accountSwitch.ts',
].map((file) => join(import.meta.dirname, file));

beforeAll(() =>
  core.run(async ({ app, BrowserWindow }, paths) => {
    // Electron creates windows only after the app is ready.
    await app.whenReady();
    const load = process.getBuiltinModule('module').createRequire(paths[0]!);
    const windows = [0, 1].map(() => new BrowserWindow());
    // States land in the record instead of a page. `held` is looked up at each call, so a push
    // reaches the array that `beforeEach` has put in last.
    for (const { webContents } of windows)
      webContents.send = (_, state) => void held.states.push(state);
    const code = Object.assign({}, ...paths.map((path) => load(path)));
    Object.assign(globalThis, { held: { code, windows, states: [] } });
  }, files),
);
beforeEach(async () => {
  await core.run(() => {
    // Comes before the reset, so that states sent during the switch are dropped with the old ones.
    held.code.switchAccount();
    held.states = [];
  });
  site.visits.length = 0;
  site.answers.clear();
});
afterAll(async () => {
  // The core ends before its folder is removed, and the removal is tried again while files in it
  // are still in use.
  await core.stop();
  site.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
});

/** The requests are made at once, so the later ones arrive while an owner is not known yet. */
const ask = (requests: CloudDocRequest[], windowIndex = 0) =>
  core.run(
    async (_, list, index) => {
      // One refused request rejects the whole call, though the others still run on.
      const { code, windows } = held;
      await Promise.all(
        list.map((one) => code.handleCloudDocAction(windows[index]!, one, async () => 'lin')),
      );
    },
    requests,
    windowIndex,
  );
const preview = (request: PreviewBrowserRequest) =>
  core.run((_, one) => held.code.handlePreviewBrowser(held.windows[0]!, one), request);
const states = () => core.run(() => held.states);
/**
 * Asks again until the last state matches, because a page may still be loading when `ask` has
 * returned.
 */
const lastState = () => expect.poll(async () => (await states()).at(-1));
/**
 * The first two contents are taken to be those of the two windows; what follows was opened by the
 * modules.
 */
const foreignPages = () =>
  core.run(({ webContents }) =>
    webContents
      .getAllWebContents()
      .slice(2)
      .map((page) => page.getURL()),
  );
/**
 * Runs in the last contents of the list; `true` lets the script count as a user's gesture.
 */
const inView = (script: string) =>
  core.run(
    ({ webContents }, code) =>
      webContents.getAllWebContents().at(-1)?.executeJavaScript(code, true),
    script,
  );

const doc = 'https://docs.qq.com/doc/Week38';
const open = (id: string, url = doc): CloudDocRequest => ({
  id,
  action: 'open',
  provider: 'tencent',
  url,
});
const editorPath = `/orvane/office/open/${'k'.repeat(43)}`;

// In order: an empty id, a provider name that every plain object inherits, a link of another
// provider, a foreign origin, and an address with a query added.
test.each<[CloudDocRequest, string]>([
  [open(''), '页面无效'],
  [{ ...open('a'), provider: 'toString' as 'wps' }, '平台无效'],
  [{ ...open('a'), provider: 'wps' }, '文档链接与平台不匹配'],
  [{ id: 'a', action: 'office', url: `https://foreign.example${editorPath}` }, '在线编辑链接无效'],
  [{ id: 'a', action: 'office', url: `${site.origin}${editorPath}?x` }, '在线编辑链接无效'],
])('%j is refused', async (request, text) => {
  await expect(ask([request])).rejects.toThrow(text);
});

test('the newest opening wins, and a close ends one that still waits', async () => {
  // Both arrive in one batch, so the close finds an opening that has no page yet.
  await ask([open('a'), { id: 'a', action: 'close' }]);
  expect(await foreignPages()).toEqual([]);
  await ask([open('b', `${doc}b`), open('c', `${doc}?tab=1`)]);
  // The opening of `b` has already lost to `c`, so closing it must leave `c` alone.
  await ask([{ id: 'b', action: 'close' }]);
  // The document's address comes without the query, while the page itself keeps `?tab=1`.
  await lastState().toMatchObject({ id: 'c', documentUrl: doc, loading: false, back: false });
  expect(await foreignPages()).toEqual([`${doc}?tab=1`]);
});

test('a redirect may lead to a sign-in page, but to no other site', async () => {
  site.answers.set('/docx/A', { to: 'https://open.weixin.qq.com/connect' });
  await ask([{ ...open('a', 'https://shop.feishu.cn/docx/A'), provider: 'feishu' }]);
  await lastState().toMatchObject({ host: 'open.weixin.qq.com', loading: false, error: false });
  site.answers.set('/away', { to: 'https://foreign.example/' });
  // The timer lets the script return its result before the page starts to leave.
  await inView(`void setTimeout(() => (location = '/away'))`);
  await expect.poll(states).toContainEqual(expect.objectContaining({ blocked: true }));
  expect(site.visits.join()).not.toContain('foreign.example');
});

test('the office view stays on its address, and fails with its server', async () => {
  site.answers.set(editorPath, { status: 404 });
  await ask([{ id: 'a', action: 'office', url: site.origin + editorPath }]);
  await lastState().toMatchObject({ host: '127.0.0.1', loading: false, error: true });
  await ask([
    { id: 'a', action: 'reload' },
    { id: 'a', action: 'home' },
  ]);
  // Tries both ways out, a new window and a navigation of the page itself.
  await inView(`void setTimeout(() => { open('/new'); location = '/other'; })`);
  await expect.poll(states).toContainEqual(expect.objectContaining({ blocked: true }));
  // A single visit in all: neither `reload` and `home` nor the two ways out asked the site again.
  expect(site.visits).toEqual([site.host + editorPath]);
});

test('wiping a sign-in closes all that uses it, and nothing opens meanwhile', async () => {
  await ask([open('a')]);
  await ask([open('b')], 1);
  // Two calls, but the list below holds one sign-in page.
  await core.run(() => {
    for (const _ of [1, 2]) held.code.openTencentDocsAuthWindow(held.windows[0]!, 'lin');
  });
  await expect.poll(foreignPages).toEqual([doc, doc, 'https://docs.qq.com/open/auth/mcp.html']);
  const both = ask([{ id: 'a', action: 'disconnect' }, open('c')]);
  await expect(both).rejects.toThrow('请等待登录清理完成');
  expect(await foreignPages()).toEqual([]);
  expect((await states()).filter(({ closed }) => closed).map(({ id }) => id)).toEqual(['a', 'b']);
  // Refused for as long as the wiping lasts, so it is repeated for up to 30 seconds.
  await vi.waitFor(() => ask([open('d')]), 30_000);
  await lastState().toMatchObject({ id: 'd', host: 'docs.qq.com', loading: false });
});

test('a page in the browser reaches no file, no permission and nothing of the core', async () => {
  for (const url of ['file:///etc/passwd', 'ov-media://preview/a', `http://me@${site.host}/`]) {
    await expect(preview({ action: 'load', url })).rejects.toThrow('HTTP');
  }
  // The page's policy forbids every connection, so an attempt made from within it would be listed
  // in `leaked`.
  const body = `<meta http-equiv="Content-Security-Policy" content="connect-src 'none'"><script>
    const leaked = [];
    addEventListener('securitypolicyviolation', (event) => leaked.push(event.blockedURI));
  </script>`;
  site.answers.set('/curious', { body });
  await preview({ action: 'load', url: `${site.origin}/curious` });
  await lastState().toMatchObject({ url: `${site.origin}/curious`, loading: false });
  // A shortcut is what the desktop layer asks the core about.
  await core.run(({ webContents }) => {
    const page = webContents.getAllWebContents().at(-1)!;
    // Listens before the key is pressed, so that the event cannot be missed.
    const heard = new Promise((resolve) => page.once('before-input-event', () => resolve(null)));
    Reflect.get(page, 'pressBrowserKey').call(page, 'b', 66);
    return heard;
  });
  const found = await inView(`(async () => {
    open('file:///etc/passwd');
    const { state } = await navigator.permissions.query({ name: 'microphone' });
    return { bridge: typeof desktopBridge, state, leaked };
  })()`);
  expect(found).toEqual({ bridge: 'undefined', state: 'denied', leaked: [] });
  expect(await foreignPages()).toEqual([`${site.origin}/curious`]);
  await preview({ action: 'close' });
  expect(await foreignPages()).toEqual([]);
});
