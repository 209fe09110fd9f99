/*
 * Starts cores as processes of their own and checks that windows, messages, menus, dialogs and
 * shutdown behave as code written for Electron expects. Functions given to `core.run` work in the
 * core and those given to `page.evaluate` in the page, so values from here reach them as
 * arguments. The tests in the first group share one core, window and page, opened in `beforeAll`;
 * handlers and listeners added by one test remain for the next. The tests after that group start
 * cores of their own, with data folders below one temporary folder.
 */
import { once } from 'node:events';
import { globSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { type Browser, chromium, type Page } from '@playwright/test';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { WebSocketServer } from 'ws';
import { createCertificate } from '../../agent-server/server/certificate.ts';
import { findFreePort } from '../../main/agent-host/agentEnvironment.ts';
import { startCore, type TestCore } from './testing/startCore.ts';

/** Set by `testing/contractPreload.cjs`. */
declare const bridge: Record<string, any>;

const testing = join(import.meta.dirname, 'testing');
/**
 * The fragment matters: tests compare this exact text with the frame's address as the core sees it
 * and with the list of open pages.
 */
const pageUrl = `${pathToFileURL(join(testing, 'contractPage.html')).href}#/?`;
const preload = join(testing, 'contractPreload.cjs');
const folder = mkdtempSync(join(tmpdir(), 'desktop-'));

// A browser process that is just ending can still hold or write files here, hence the retries with
// growing pauses.
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));

/** A server like an agent's: its certificate is its own. */
async function startSecureServer(): Promise<{ port: number; pin: string; close: () => void }> {
  const { key, cert, fingerprint } = createCertificate();
  const server = createServer({ key, cert });
  // The greeting proves that the TLS handshake succeeded, because a client that refuses the
  // certificate never gets as far as a message.
  new WebSocketServer({ server }).on('connection', (socket) => socket.send('hello'));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  // The fingerprint is hex with colons, while the verify callback sees base64 after a `sha256/`
  // prefix. `AB:CD` becomes `ABCD`, then two bytes, then `q80=`.
  const digest = Buffer.from(fingerprint.replaceAll(':', ''), 'hex').toString('base64');
  return { port, pin: `sha256/${digest}`, close: () => server.close() };
}

/** The core's part in the tests below: handlers, a policy, a pinned certificate and one window. */
function prepareCore(core: TestCore, pin: string): Promise<void> {
  // The function runs in the core's process, where the constants of this module do not exist. The
  // address, the preload path and the pin therefore follow it as arguments and arrive as `url`,
  // `script` and `pinned`.
  return core.run(
    async ({ app, BrowserWindow, ipcMain, session }, url, script, pinned) => {
      await app.whenReady();
      const partition = session.fromPartition('persist:nimbrel');
      partition.webRequest.onHeadersReceived(({ responseHeaders, resourceType }, callback) => {
        // `connect-src` admits any loopback port over `wss`. A refused connection in the
        // certificate test therefore comes from the verify callback below and not from this
        // policy.
        const policy =
          "default-src 'self';script-src 'self' 'unsafe-inline';img-src 'self' ov-media:;" +
          'connect-src http://127.0.0.1:* wss://127.0.0.1:*;upgrade-insecure-requests;';
        const headers = { ...responseHeaders, 'Content-Security-Policy': [policy] };
        // An empty answer leaves the headers of a subframe as they are; other resources get the
        // policy added to theirs.
        callback(resourceType === 'subFrame' ? {} : { responseHeaders: headers });
      });
      partition.setCertificateVerifyProc(({ certificate }, callback) => {
        // In Electron's terms 0 accepts the certificate and -2 rejects it, whatever the browser's
        // own check has found.
        callback(certificate.fingerprint === pinned ? 0 : -2);
      });
      partition.protocol.handle('ov-media', ({ url: address }) => {
        const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>';
        const status = address === 'ov-media://preview/picture' ? 200 : 404;
        return new Response(picture, { status, headers: { 'content-type': 'image/svg+xml' } });
      });
      // Returning the arguments unchanged sends a value through the message format twice, once in
      // each direction.
      ipcMain.handle('echo', (_event, ...values) => values);
      ipcMain.handle('fail', () => {
        throw new TypeError('No such folder');
      });
      ipcMain.handle('who', ({ sender, senderFrame }) => [
        senderFrame === sender.mainFrame,
        senderFrame?.url,
        BrowserWindow.fromWebContents(sender)?.getTitle(),
      ]);
      // Assigning `returnValue` is what answers `sendSync`, during which the page's script stands
      // still.
      ipcMain.on('sync', (event, value) => (event.returnValue = { value }));
      const webPreferences = {
        preload: script,
        partition: 'persist:nimbrel',
        additionalArguments: ['{"first":1}'],
      };
      const window = new BrowserWindow({ width: 640, height: 480, webPreferences });
      // Loading comes last, so that the policy, the certificate check, the scheme and the message
      // handlers are in place before the page's first request or message.
      await window.loadURL(url);
    },
    pageUrl,
    preload,
    pin,
  );
}

describe('a window', () => {
  let core: TestCore;
  let browser: Browser;
  let page: Page;
  let server: Awaited<ReturnType<typeof startSecureServer>>;

  beforeAll(async () => {
    // The port has to be known before the start, because it is handed over as a switch and then
    // used to connect to the same browser.
    const port = await findFreePort();
    server = await startSecureServer();
    core = startCore(join(folder, 'window'), `--remote-debugging-port=${port}`);
    await prepareCore(core, server.pin);
    browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const [found] = browser.contexts().flatMap((context) => context.pages());
    if (!found) throw new Error('The window has no page');
    page = found;
  });

  // The question marks matter when `beforeAll` fails halfway: what was started is still ended, and
  // what was never assigned is skipped.
  afterAll(async () => {
    await browser?.close();
    await core?.stop();
    server?.close();
  });

  test('exposes copies, functions, promises and callbacks, all read-only', async () => {
    const seen = await page.evaluate(async () => {
      const echo = Promise.withResolvers<unknown>();
      const stop = bridge['on']('news', echo.resolve);
      return {
        argument: bridge['values'].argv,
        frozen: Object.isFrozen(bridge) && Object.isFrozen(bridge['values']),
        sync: bridge['sendSync']('sync', 5),
        async: await bridge['invoke']('who'),
        unsubscribe: typeof stop,
        node: typeof (globalThis as Record<string, unknown>)['require'],
      };
    });
    // The three values of `async` come from the `who` handler: the sender is the main frame, its
    // address includes the fragment, and the window found through the sender bears the page's
    // title. `node` shows that the preload's `require` does not leak into the page.
    expect(seen).toEqual({
      argument: ['{"first":1}'],
      frozen: true,
      sync: { value: 5 },
      async: [true, pageUrl, 'Contract'],
      unsubscribe: 'function',
      node: 'undefined',
    });
  });

  test('has no page before its first one to go back to', async () => {
    // An empty document shown before `loadURL` would count as an entry of its own and make the
    // length 2.
    await expect.poll(() => page.evaluate(() => history.length)).toBe(1);
  });

  test('carries structured clones both ways', async () => {
    const isSame = await page.evaluate(async () => {
      // JSON would fail on this object: it cannot express the cycle, turns the date into text and
      // drops the key `none`, which the check below looks for with `in`.
      const cyclic: Record<string, unknown> = { when: new Date(5), none: undefined };
      cyclic['self'] = cyclic;
      const values = [cyclic, new Map([[1, new Set(['a'])]]), 2n ** 70n, new Float32Array([0.5])];
      // Both texts break in a careless trip through UTF-8: a decoder may strip the leading byte
      // order mark, and half a surrogate pair has no encoding and would be replaced. Repeating
      // them gives 60,000 and 120,000 code units, so long messages are covered as well.
      const texts = ['\ufeff周报', 'half \ud83d'].map((text) => text.repeat(20_000));
      const [object, map, big, floats, ...same] = await bridge['invoke'](
        'echo',
        ...values,
        ...texts,
      );
      // The comparison happens in the page, since returning the values themselves would test
      // Playwright's serialization along with the bridge's.
      return [
        object.self === object && 'none' in object && object.when.getTime() === 5,
        map.get(1).has('a'),
        big === 2n ** 70n,
        floats instanceof Float32Array && floats[0] === 0.5,
        same.join() === texts.join(),
      ];
    });
    expect(isSame).toEqual([true, true, true, true, true]);
  });

  test.each([
    ["bridge.invoke('fail')", "Error invoking remote method 'fail': TypeError: No such folder"],
    [
      "bridge.invoke('nobody')",
      "Error invoking remote method 'nobody': Error: No handler registered for 'nobody'",
    ],
    ["bridge.invoke('echo', () => {})", 'An object could not be cloned.'],
    ['bridge.fail()', 'Refused by the preload'],
  ])('%s fails with the message only', async (call, message) => {
    // The async wrapper turns an immediate throw, as from `bridge.fail()`, into a rejection, so
    // both kinds of failure end in the same `catch`. A call that succeeds yields its own result
    // and fails the comparison.
    const failure = page.evaluate(`(async () => ${call})().catch((error) => error.message)`);
    expect(await failure).toBe(message);
  });

  test('keeps the order of short and long messages both ways', async () => {
    await core.run(({ BrowserWindow, ipcMain }) => {
      // The core sends each parcel straight back, so the order seen in the page covers both
      // directions.
      ipcMain.on('parcel', (_event, number, bytes) => {
        BrowserWindow.getAllWindows()[0]?.webContents.send('parcel', number, bytes);
      });
    });
    const seen = await page.evaluate(async () => {
      const arrived: [number, number][] = [];
      const { promise, resolve } = Promise.withResolvers<void>();
      bridge['on']('parcel', (number: number, bytes: Uint8Array) => {
        // `push` returns the new length, so the fourth arrival ends the wait.
        if (arrived.push([number, bytes.length]) === 4) resolve();
      });
      // Large and tiny parcels alternate because a short message could overtake a long one if the
      // two travelled differently. `entries()` numbers them 0 to 3 in the order of sending.
      for (const [number, size] of [3_000_000, 1, 200_000, 2].entries()) {
        bridge['send']('parcel', number, new Uint8Array(size));
      }
      await promise;
      return arrived;
    });
    expect(seen).toEqual([
      [0, 3_000_000],
      [1, 1],
      [2, 200_000],
      [3, 2],
    ]);
  });

  test('gives no bridge to a frame inside the page', async () => {
    const frame = page.frames().find((candidate) => candidate.parentFrame() !== null);
    // The text `inside` proves that the frame's document has loaded; in an empty frame the missing
    // bridge would mean little.
    expect(await frame?.evaluate('[typeof bridge, document.body.innerText]')).toEqual([
      'undefined',
      'inside',
    ]);
  });

  test('obeys the policy that the core adds to its file', async () => {
    const refused = await page.evaluate(async () => {
      const directives: string[] = [];
      const { promise, resolve } = Promise.withResolvers<void>();
      // Listening starts before the two forbidden requests are made, and the second violation ends
      // the wait.
      document.addEventListener('securitypolicyviolation', ({ effectiveDirective }) => {
        if (directives.push(effectiveDirective) === 2) resolve();
      });
      const script = document.createElement('script');
      script.src = 'https://example.com/script.js';
      document.head.append(script);
      fetch('https://example.com/').catch(() => {});
      await promise;
      // The order of the two reports is not fixed, hence the sorting. A script element is reported
      // as `script-src-elem` although the policy names `script-src`, from which that directive
      // falls back.
      return directives.toSorted();
    });
    expect(refused).toEqual(['connect-src', 'script-src-elem']);
  });

  test('connects to a server with its own certificate only when the core knows it', async () => {
    // The second server differs in its certificate and port. Its fingerprint was never given to
    // the core, so the callback answers -2 for it.
    const stranger = await startSecureServer();
    const connect = (port: number) =>
      page.evaluate(async (given) => {
        const socket = new WebSocket(`wss://127.0.0.1:${given}/`);
        return new Promise((resolve) => {
          socket.addEventListener('message', ({ data }) => resolve(data));
          socket.addEventListener('error', () => resolve('refused'));
        });
      }, port);
    const answers = [await connect(server.port), await connect(stranger.port)];
    stranger.close();
    expect(answers).toEqual(['hello', 'refused']);
  });

  test("shows media of the application's own scheme", async () => {
    const shown = await page.evaluate(async () => {
      const image = new Image();
      image.src = 'ov-media://preview/picture';
      await image.decode();
      // The width of 7 comes from the SVG that the core's handler returns. Both readings of the
      // address must give what the page wrote, so a different address used for loading must not
      // show through.
      return [image.naturalWidth, image.src, image.getAttribute('src')];
    });
    expect(shown).toEqual([7, 'ov-media://preview/picture', 'ov-media://preview/picture']);
  });

  test('tells the path of a picked file, however often it is asked', async () => {
    const protocol = await page.context().newCDPSession(page);
    const { root } = await protocol.send('DOM.getDocument');
    const { nodeId } = await protocol.send('DOM.querySelector', {
      nodeId: root.nodeId,
      selector: 'input',
    });
    // This fills the input as a user's choice would, with a file that exists on disk and without
    // opening a dialog. The node id it needs is found by way of the document's root.
    await protocol.send('DOM.setFileInputFiles', { nodeId, files: [preload] });
    const paths = page.evaluate(() => {
      const file = document.querySelector('input')?.files?.[0];
      // A file made by script has no path and yields an empty text, without shifting its
      // neighbours. The same file given twice gets its path in both places.
      const together = bridge['getPathsForFiles']([file, new File([], 'made in the page'), file]);
      // Twenty calls in a row without an `await` show that the answer is there when the call
      // returns, and that one request leaves nothing behind to disturb the next.
      return [together, ...Array.from({ length: 20 }, () => bridge['getPathForFile'](file))];
    });
    const [together, ...single] = await paths;
    expect(together).toEqual([preload, '', preload]);
    expect(new Set(single)).toEqual(new Set([preload]));
  });

  test('loses no event that arrives while it asks for a path', async () => {
    await core.run(({ ipcMain }) => {
      ipcMain.on('count', ({ sender }, number) => sender.send('counted', number));
    });
    // A handle keeps the array in the page, so the poll sees it grow. `evaluate` would return a
    // copy made before the events could be heard.
    const events = await page.evaluateHandle(() => {
      const heard: unknown[] = [];
      bridge['on']('counted', (number: unknown) => heard.push(number));
      for (let number = 0; number < 3; number += 1) {
        bridge['send']('count', number);
        // Asking for a path halts the page's script while the reply to the `count` just sent may
        // be on its way. The replies must still be heard, once each and in order.
        bridge['getPathForFile'](new File([], 'made in the page'));
      }
      return heard;
    });
    await expect.poll(() => events.jsonValue()).toEqual([0, 1, 2]);
  });

  test('asks the core before it leaves its page or opens another', async () => {
    await core.run(({ BrowserWindow }) => {
      const contents = BrowserWindow.getAllWindows()[0]?.webContents;
      contents?.on('will-navigate', (event, url) => {
        // Preventing the navigation also keeps the page alive, and with it the list in which the
        // test collects the reports.
        event.preventDefault();
        contents.send('refused', 'navigation', url);
      });
      contents?.setWindowOpenHandler(({ url }) => {
        contents.send('refused', 'window', url);
        return { action: 'deny' };
      });
    });
    await page.evaluate(() => {
      const refused: unknown[] = [];
      // Stored on `window`, the list can be read by name in later `evaluate` calls.
      Object.assign(window, { refused });
      bridge['on']('refused', (...what: unknown[]) => refused.push(what));
    });
    await page.click('a');
    // A plain click asks to navigate, whereas a click with Control asks for a new window, so the
    // two reach different handlers in the core.
    await page.click('a', { modifiers: ['Control'] });
    await expect
      .poll(() => page.evaluate('refused'))
      .toEqual([
        ['navigation', 'https://example.com/'],
        ['window', 'https://example.com/'],
      ]);
    // The refusals must also have had an effect: no second page has opened, and the first still
    // has its address.
    await expect
      .poll(() =>
        page
          .context()
          .pages()
          .map((open) => open.url()),
      )
      .toEqual([pageUrl]);
  });

  test('holds a page of another partition, which the user can click', async () => {
    await core.run(async ({ BrowserWindow, WebContentsView }) => {
      const view = new WebContentsView({ webPreferences: { partition: 'site' } });
      BrowserWindow.getAllWindows()[0]?.contentView.addChildView(view);
      // The view stands at 300, 200 in the window, but its page must count from its own corner.
      // The click at 30, 20 within the picture therefore has to arrive as `30 20`, not as `330
      // 220`.
      view.setBounds({ x: 300, y: 200, width: 200, height: 100 });
      const script = 'document.title = event.clientX + " " + event.clientY';
      await view.webContents.loadURL(`data:text/html,<html onclick='${script}'>`);
    });
    const picture = page.locator('desktop-view');
    await picture.click({ position: { x: 30, y: 20 } });
    const readTitles = () =>
      core.run(({ webContents }) =>
        webContents.getAllWebContents().map((contents) => contents.getTitle()),
      );
    await expect.poll(readTitles).toContain('30 20');
    // The view's contents are the newest, so they stand last in the list. Closing them must also
    // remove the element that shows them in the window's page.
    await core.run(({ webContents }) => webContents.getAllWebContents().at(-1)?.close());
    await picture.waitFor({ state: 'detached' });
  });

  test('answers the keys and choices of its menus', async () => {
    // Not awaited yet: the function in the core finishes after two menu clicks, which the steps
    // below bring about.
    const chosen = core.run(async ({ BrowserWindow, Menu }) => {
      const clicked: string[] = [];
      const { promise, resolve } = Promise.withResolvers<void>();
      const click = ({ label }: { label: string }) => {
        if (clicked.push(label) === 2) resolve();
      };
      const item = { label: 'New', accelerator: 'CommandOrControl+T', click };
      const submenu = [item, { label: 'Jump', accelerator: 'CommandOrControl+J', click }];
      Menu.setApplicationMenu(Menu.buildFromTemplate([{ label: 'File', submenu }]));
      const [window] = BrowserWindow.getAllWindows();
      const popup = Menu.buildFromTemplate([{ label: 'One' }, { label: 'Two', click }]);
      if (window) popup.popup({ window });
      await promise;
      return clicked;
    });
    await page.getByRole('menuitem', { name: 'Two' }).click();
    // A key that the page uses does not reach the menu.
    await page.evaluate(() => {
      addEventListener('keydown', (event) => event.key === 'j' && event.preventDefault());
    });
    // The order of the keys gives the test its force. `Two` was the first choice, so if the page
    // failed to hold back Control+J, `Jump` would be the second and end the wait before Control+T.
    await page.keyboard.press('Control+j');
    await page.keyboard.press('Control+t');
    expect(await chosen).toEqual(['Two', 'New']);
  });

  test('is seen in the picture of its screen, of which a part can be cut out', async () => {
    const seen = await core.run(async ({ desktopCapturer, screen }) => {
      const { id, size } = screen.getPrimaryDisplay();
      const options = { types: ['screen' as const], thumbnailSize: size };
      const sources = await desktopCapturer.getSources(options);
      // `display_id` is a text while the display's `id` is a number, hence the conversion.
      const own = sources.find((source) => source.display_id === String(id));
      const part = own?.thumbnail.crop({ x: 5, y: 6, width: 70, height: 30 });
      // The images stay in the core, and what comes back is plain data: sizes and the length of
      // the encoded part.
      return [own?.thumbnail.getSize(), size, part?.getSize(), part?.toPNG().length];
    });
    const [picture, size, part, length] = seen;
    expect([picture, part]).toEqual([size, { width: 70, height: 30 }]);
    expect(length).toBeGreaterThan(60);
  });

  test('is asked and answered by a message box', async () => {
    // Waiting starts before the box is requested; otherwise its page could open unnoticed.
    const opened = page.context().waitForEvent('page');
    const answer = core.run(({ dialog }) =>
      dialog.showMessageBox({ message: 'Delete it?', buttons: ['Cancel', 'Delete'] }),
    );
    const button = (await opened).getByRole('button', { name: 'Delete' });
    // The box may be gone before the mouse button is let go.
    await button.click().catch(() => undefined);
    // The response is the index of the button: `Delete` stands second, after `Cancel`.
    expect(await answer).toEqual({ response: 1, checkboxChecked: false });
  });

  test('is asked by a message box that crashes, which counts as closed', async () => {
    const opened = page.context().waitForEvent('page');
    const answer = core.run(({ dialog }) =>
      dialog.showMessageBox({ message: 'Delete it?', buttons: ['Delete', 'Cancel'] }),
    );
    const box = await opened;
    // The box has to be on screen before it is crashed, so that the crash hits a question already
    // being asked.
    await box.getByRole('button', { name: 'Delete' }).waitFor();
    const session = await box.context().newCDPSession(box);
    session.send('Page.crash').catch(() => undefined);
    // The buttons are the other way round than in the test above, so 1 now means `Cancel`. A box
    // that vanishes counts as cancelled, not as its first button.
    expect(await answer).toEqual({ response: 1, checkboxChecked: false });
  });
});

test('a second start hands its arguments to the first and ends', async () => {
  const userData = join(folder, 'instance');
  const first = startCore(userData);
  // This run stays pending until the second start reports itself, so its promise is kept and
  // awaited at the end.
  const told = first.run(async ({ app }) => {
    const hasLock = app.requestSingleInstanceLock();
    const start = new Promise((resolve) => {
      app.on('second-instance', (_event, argv, workingDirectory) => {
        resolve([argv.at(-1), workingDirectory]);
      });
    });
    await app.whenReady();
    return [hasLock, await start];
  });
  // The first core must be up, with its lock requested, before the second one starts with the same
  // data folder.
  await first.run(({ app }) => app.whenReady());
  const second = startCore(userData, 'orvane://new-session');
  const hasLock = await second.run(({ app }) => {
    const answer = app.requestSingleInstanceLock();
    // The short delay lets the answer travel back to the test before the process ends.
    setTimeout(() => app.quit(), 10);
    return answer;
  });
  await once(second.process, 'exit');
  // The second core is refused the lock. The first receives the other's last argument and its
  // working directory, which is this process's own because the child inherits it.
  expect([hasLock, await told]).toEqual([false, [true, ['orvane://new-session', process.cwd()]]]);
  await first.stop();
});

test('a page can refuse to be reloaded or closed, unless the core overrules it', async () => {
  const core = startCore(join(folder, 'unload'));
  const seen = await core.run(async ({ app, BrowserWindow }) => {
    // With a listener here, Electron's default of quitting after the last window no longer
    // applies, so the core lives on to return `marks`.
    app.on('window-all-closed', () => undefined);
    await app.whenReady();
    const window = new BrowserWindow({ webPreferences: { partition: 'persist:nimbrel' } });
    const page = window.webContents;
    await window.loadURL(
      'data:text/html,<script>onbeforeunload = (e) => e.preventDefault()</script>',
    );
    // The browser itself heeds only a page that its user has touched.
    await page.executeJavaScript('window.mark = "kept"', true);
    const refused = () => new Promise((resolve) => page.once('will-prevent-unload', resolve));
    const marks = [];
    // Both ways of leaving are tried while nothing overrules the page. The mark lives in the
    // document, so reading `kept` afterwards proves that the page was neither reloaded nor closed.
    for (const leave of [() => window.reload(), () => window.close()]) {
      leave();
      await refused();
      marks.push(await page.executeJavaScript('window.mark'));
    }
    // Here `preventDefault` cancels the page's refusal, not the leaving: from now on the reload
    // and the close go ahead.
    page.on('will-prevent-unload', (event) => event.preventDefault());
    window.reload();
    await new Promise<void>((resolve) => page.once('did-finish-load', () => resolve()));
    // A reloaded document has lost the mark, so the fallback `new` shows that the reload took
    // place.
    marks.push(await page.executeJavaScript('window.mark ?? "new"'));
    window.close();
    await new Promise<void>((resolve) => window.once('closed', () => resolve()));
    return marks;
  });
  expect(seen).toEqual(['kept', 'kept', 'new']);
  await core.stop();
});

test('the end of the last window ends the program in the known order', async () => {
  const core = startCore(join(folder, 'order'));
  const events: unknown[] = [];
  core.process.on('message', (message: { event?: string }) => {
    // Messages without an `event` also pass this listener and are skipped.
    if (message.event) events.push(message.event);
  });
  await core.run(async ({ app, BrowserWindow }) => {
    const tell = (event: string) => process.send?.({ event });
    // The listener replaces the default, so the quit has to be called here. That is why
    // `before-quit` can only follow `window-all-closed`.
    app.on('window-all-closed', () => {
      tell('window-all-closed');
      app.quit();
    });
    app.on('before-quit', () => tell('before-quit'));
    app.on('will-quit', () => tell('will-quit'));
    app.on('quit', () => tell('quit'));
    await app.whenReady();
    const window = new BrowserWindow({ webPreferences: { partition: 'persist:nimbrel' } });
    window.on('closed', () => tell('closed'));
    await window.loadURL('data:text/html,<p>Short life</p>');
    window.close();
  });
  // The exit is awaited before comparing, so that the events of the shutdown have had their chance
  // to arrive. The first argument of `exit` is the code.
  const [exitCode] = await once(core.process, 'exit');
  const order = ['closed', 'window-all-closed', 'before-quit', 'will-quit', 'quit'];
  expect({ exitCode, events }).toEqual({ exitCode: 0, events: order });
});

test.runIf(process.platform === 'linux')('no browser outlives a killed core', async () => {
  const userData = join(folder, 'killed');
  const countBrowsers = () =>
    globSync('/proc/[0-9]*/cmdline').filter((file) => {
      try {
        return readFileSync(file, 'utf8').includes(join(userData, 'web'));
      } catch {
        // The process ended between the listing and the reading.
        return false;
      }
    }).length;
  const core = startCore(userData);
  await core.run(({ app }) => app.whenReady());
  const before = countBrowsers();
  // SIGKILL leaves the core no moment to clean up, so the browser has to end without being told by
  // it.
  core.process.kill('SIGKILL');
  await expect.poll(countBrowsers, { interval: 100 }).toBe(0);
  // Without this check a search that never matched anything would pass as well, since its count is
  // 0 from the start.
  expect(before).toBeGreaterThan(0);
});
