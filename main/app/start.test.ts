/*
 * Starts the built program as a process of its own and drives its windows through Playwright,
 * mostly by calling the bridge inside a page. One build serves all tests. Cores made by start()
 * are stopped after each test, while the group for a single chat window keeps one core and reloads
 * its page instead. Results are read from the answers of the bridge, from the messages a page has
 * collected in received, and from the output and exit code of the process. Much of this arrives
 * late, so many checks poll.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Frame, Page } from '@playwright/test';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { messages, operations } from '../../shared/bridge.ts';
import { buildCore, startCore, type RunningCore } from './testing/runningCore.ts';

/**
 * Until buildCore has answered, remove does nothing, so the cleanup can be called whatever became
 * of the build.
 */
let program = '';
let remove = () => {};
let running: RunningCore[] = [];

beforeAll(async () => {
  ({ program, remove } = await buildCore());
});
afterAll(() => remove());
afterEach(async () => {
  // Some tests have already stopped their core or seen it exit, so stop must bear a process that
  // has ended.
  await Promise.all(running.map((core) => core.stop()));
  running = [];
});

type Bridge = Record<string, (...args: unknown[]) => unknown>;
interface TestWindow {
  desktopBridge: Bridge;
  /**
   * One entry for each message: the channel first, then its arguments.
   */
  received: unknown[][];
}

/**
 * Registers the core for afterEach. A core that has to outlive one test must come from startCore
 * directly.
 */
async function start(options?: Parameters<typeof startCore>[1]): Promise<RunningCore> {
  const core = await startCore(program, options);
  running.push(core);
  return core;
}

/** Calls one operation of the page's bridge; a refusal answers its text. */
const call = (page: Page, name: string, ...args: unknown[]) =>
  page.evaluate(
    async ([key, values]) => {
      // This body runs in the page and sees nothing of the test but the values passed to it.
      const { desktopBridge } = globalThis as unknown as TestWindow;
      try {
        return await desktopBridge[key]?.(...values);
      } catch (error) {
        // Turned into a plain value, so that a refusal can be compared like an answer. An
        // operation missing from the bridge gives undefined instead and is not mistaken for a
        // refusal.
        return { refused: error instanceof Error ? error.message : error };
      }
    },
    [name, args] as const,
  );

const received = (page: Page) =>
  page.evaluate(() => (globalThis as unknown as TestWindow).received);

const guarded = Object.entries(operations).filter(([, { caller }]) => caller === 'chat window');

test('the bridge is whole in a chat window, absent in a page inside it and closed to others', async () => {
  const { windows } = await start();
  const [chat] = await windows(1);
  const keys = await chat!.evaluate(() =>
    Object.keys((globalThis as unknown as TestWindow).desktopBridge),
  );
  // The check below allows additional keys; the exact number does not, so whoever extends the
  // bridge has to change it here.
  expect(keys).toHaveLength(144);
  expect(keys).toEqual(
    expect.arrayContaining([...Object.keys(operations), ...Object.keys(messages)]),
  );
  // The main frame comes first in the list, so index 1 is a frame inside it.
  const inside = await chat!
    .frames()[1]!
    .evaluate(() => ['desktopBridge' in globalThis, 'appConfig' in globalThis]);
  expect(inside).toEqual([false, false]);

  // Shows that the chat window is served while it is on its own page, which gives the refusals
  // below their meaning.
  expect(await call(chat!, 'readNimbrelhints')).toMatchObject({ error: null });
  await call(chat!, 'launchApp', { name: 'my-app', uri: 'ui://a', mcpServers: ['apps'] });
  const appWindow = (await windows(2)).find((page) => page !== chat);
  // The foreign page lies in the renderer folder itself. Being a file of that folder, in a window
  // that was served a moment ago, must not be enough.
  const foreign = join(dirname(dirname(program)), 'renderer', 'foreign.html');
  writeFileSync(foreign, '<title>Foreign</title>');
  await chat!.goto(`file://${foreign}`);

  const refusal = { refused: 'This renderer is not authorized for local file access' };
  const expected = guarded.map(([name]) => [name, refusal]);
  for (const page of [appWindow!, chat!]) {
    const answers = [];
    // The name goes with each answer, so a failure shows which operation let the page in.
    for (const [name] of guarded) answers.push([name, await call(page, name)]);
    expect(answers).toEqual(expected);
  }
});

describe('a chat window', () => {
  let core: RunningCore;
  let chat: Page;

  beforeAll(async () => {
    // Not made with start(), whose cores end after each test; this one serves the whole group.
    core = await startCore(program);
    chat = (await core.windows(1))[0]!;
  });
  beforeEach(async () => {
    // Drops the listeners, frames and globals that the previous test left in the page.
    await chat.reload();
  });
  afterAll(() => core.stop());

  test('reads the files of its own folder and no others', async () => {
    const folder = dirname(dirname(program));
    // The second name begins like the folder. A comparison with the folder's path lacking its
    // final separator would take renderer-keys.js for a file inside renderer.
    for (const name of ['renderer/own.js', 'renderer-keys.js'])
      writeFileSync(join(folder, name), '');
    const read = (address: string) =>
      chat.evaluate(async (url) => {
        const script = Object.assign(document.createElement('script'), { src: url });
        // Loading as a script and reading by fetch are separate ways to a file, so both are tried
        // and both outcomes reported.
        const ran = new Promise((resolve, reject) => {
          script.addEventListener('load', resolve);
          script.addEventListener('error', reject);
        });
        document.head.append(script);
        return (await Promise.allSettled([fetch(url), ran])).map(({ status }) => status);
      }, address);
    expect(await read('own.js')).toEqual(['fulfilled', 'fulfilled']);
    const keys = pathToFileURL(join(folder, 'renderer-keys.js')).href;
    // The same file in three spellings. The browser itself resolves %2e%2e to the parent folder,
    // while %2f stays encoded and makes fileURLToPath throw, which isFileOfPage answers with
    // false.
    for (const address of [keys, '%2e%2e/renderer-keys.js', '..%2frenderer-keys.js']) {
      expect(await read(address)).toEqual(['rejected', 'rejected']);
    }
  });

  test('has permissions that a foreign frame in it does not get', async () => {
    const site = createServer((_request, response) => response.end('<!doctype html>'));
    await once(site.listen(0, '127.0.0.1'), 'listening');
    const src = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
    const embedded = await chat.evaluateHandle(async (address) => {
      const frame = document.createElement('iframe');
      // By default a frame of another origin gets none of these features. Offering them here keeps
      // the empty result below from being a mere lack of delegation.
      Object.assign(frame, { src: address, allow: 'microphone; camera; clipboard-read' });
      document.body.append(frame);
      await new Promise((resolve) => frame.addEventListener('load', resolve));
      return frame;
    }, src);
    const granted = (frame: Frame) =>
      frame.evaluate(async () => {
        const { featurePolicy } = document as unknown as {
          featurePolicy: { allowedFeatures(): string[] };
        };
        const names = ['microphone', 'clipboard-read', 'notifications'] as PermissionName[];
        const states = await Promise.all(
          names.map((name) => navigator.permissions.query({ name })),
        );
        // Notifications are not governed by this policy and would never be listed. Adding the name
        // leaves the decision to the permission's state.
        const allowed = [...featurePolicy.allowedFeatures(), 'notifications'];
        // A feature counts only if the permission is granted and the policy of the frame allows
        // it.
        return names.filter(
          (name, at) => states[at]?.state === 'granted' && allowed.includes(name),
        );
      });
    expect(await granted(chat.mainFrame())).toEqual(['microphone', 'clipboard-read']);
    expect(await granted((await embedded.contentFrame())!)).toEqual([]);
    site.close();
  });

  test('refuses outside scripts and connections', async () => {
    const asked: string[] = [];
    const outside = createServer((request, response) => {
      asked.push(request.url ?? '');
      // The header admits every origin, so a refused fetch cannot be put down to the server.
      response.writeHead(200, { 'Access-Control-Allow-Origin': '*' }).end('window.stolen = true');
    }).listen(0, '0.0.0.0');
    await once(outside, 'listening');
    // Windows may connect to this computer, but not by this name.
    const origin = `http://127.0.0.2:${(outside.address() as AddressInfo).port}`;
    const result = await chat.evaluate(async (from) => {
      const script = document.createElement('script');
      script.src = `${from}/script`;
      const loaded = new Promise((resolve) => {
        script.addEventListener('load', () => resolve('loaded'));
        script.addEventListener('error', () => resolve('refused'));
      });
      document.head.append(script);
      const connected = fetch(`${from}/data`).then(
        () => 'connected',
        () => 'refused',
      );
      return [await loaded, await connected];
    }, origin);
    expect(result).toEqual(['refused', 'refused']);
    // The same server is reached by its permitted address, which proves that it was answering. The
    // single '/' in asked then shows that neither /script nor /data ever arrived.
    const local = origin.replace('127.0.0.2', '127.0.0.1');
    expect(await chat.evaluate(async (from) => (await fetch(from)).status, local)).toBe(200);
    expect(asked).toEqual(['/']);
    outside.close();
  });

  test('stays on its page when a link leads away, and still hears the core', async () => {
    await call(chat, 'reactReady');
    const address = chat.url();
    // Waiting begins before the navigation, as the failure could otherwise pass unnoticed.
    const refused = chat.waitForEvent('requestfailed');
    // This file lies outside the page's folder, so isFileOfPage answers false for it.
    await chat.evaluate(() => void (location.href = 'file:///etc/hostname'));
    await refused;
    await core.startAgain('orvane://extension?cmd=later');
    await expect
      .poll(() => received(chat))
      .toEqual([['add-extension', 'orvane://extension?cmd=later']]);
    expect(chat.url()).toBe(address);
  });

  test('frees a listener that has stopped listening, and no other', async () => {
    const listeners = await chat.evaluateHandle(() => {
      const { desktopBridge } = globalThis as unknown as TestWindow;
      // The listener is created inside this function and only a WeakRef leaves it, so afterwards
      // nothing but the bridge can keep it alive.
      function listen(operation: string, isStopped: boolean, ...channel: string[]) {
        // The listener can reach the function that ends it, as in a view's effect.
        const listener = () => stop;
        const stop: unknown = desktopBridge[operation]?.(...channel, listener);
        if (isStopped && typeof stop === 'function') stop();
        return new WeakRef(listener);
      }
      // The first and the last share a channel: ending one must not take the other along.
      return [
        listen('on', true, 'new-chat'),
        listen('onStartRecipe', true),
        listen('onAccessDefaultChanged', true),
        listen('on', false, 'new-chat'),
      ];
    });
    const findLiving = async () => {
      // A weak reference is cleared only by a collection, so each poll asks for one first.
      await chat.requestGC();
      return await listeners.evaluate((all) => all.map((held) => held.deref() !== undefined));
    };
    // The last listener was never stopped. That it survives shows that the others were freed
    // because they had ended.
    await expect.poll(findLiving).toEqual([false, false, false, true]);
  });

  test('answers a question of the core once, or it counts as cancelled', async () => {
    const request = { message: 'Save?', buttons: ['保存修改', ' Cancel '] };
    // Draws boxes by answering each with the next of these.
    const host = await chat.evaluateHandle(
      (replies) => {
        const { desktopBridge } = globalThis as unknown as TestWindow;
        return desktopBridge['onOrvaneMessageBox']?.((_shown: unknown, reply: unknown) => {
          const next = replies.shift();
          if (next === 'throw') throw new Error('Cannot draw this');
          if (typeof reply === 'function') reply(next);
        });
      },
      [{ response: 0, checkboxChecked: true }, { response: 5 }, 'throw'],
    );
    // The three prepared replies are a valid one, an index beyond the two buttons, and an
    // exception. The boxes are asked for one after another, so each meets its own reply.
    const answers = [];
    for (let box = 0; box < 3; box += 1) answers.push(await call(chat, 'showMessageBox', request));
    // Index 1 is the place of ' Cancel ' among the buttons of the request.
    const cancelled = { response: 1, checkboxChecked: false };
    expect(answers).toEqual([{ response: 0, checkboxChecked: true }, cancelled, cancelled]);

    // Ends the first listener, so that the next one alone draws the box.
    await host.evaluate((stop) => typeof stop === 'function' && stop());

    // The window stops drawing boxes while one is open.
    const withdrawn = await chat.evaluate(async (question) => {
      const { desktopBridge } = globalThis as unknown as TestWindow;
      const cancelledInPage = Promise.withResolvers<string>();
      const shown = Promise.withResolvers<void>();
      const stop = desktopBridge['onOrvaneMessageBox']?.(
        (_request: unknown, _reply: unknown, onCancel: (callback: () => void) => void) => {
          onCancel(() => cancelledInPage.resolve('closed'));
          shown.resolve();
        },
      );
      // Not awaited yet: the answer comes only once the listener has been stopped, further down.
      const answer = desktopBridge['showMessageBox']?.(question);
      // Stopping before the box is shown would test a window that draws no boxes, not one that
      // leaves a box open.
      await shown.promise;
      if (typeof stop === 'function') stop();
      return [await cancelledInPage.promise, await answer];
    }, request);
    expect(withdrawn).toEqual(['closed', cancelled]);
  });

  test('has the system open folders only', async () => {
    const proof = join(dirname(program), 'has-run');
    const script = join(dirname(program), 'script.sh');
    // The script is executable and leaves a file behind when it runs, so an opener that started it
    // would be found out.
    writeFileSync(script, `#!/bin/sh\ntouch '${proof}'`, { mode: 0o755 });
    expect(await call(chat, 'openDirectoryInExplorer', script)).toBe(false);
    expect(existsSync(proof)).toBe(false);
  });
});

test('settings are shared by the windows; those of older versions count until they are written', async () => {
  const { windows, startAgain } = await start();
  const [first] = await windows(1);
  await startAgain('orvane://new-session');
  const second = (await windows(2)).find((page) => page !== first);
  // Puts values under the old keys straight into storage, past the bridge: a boolean as text, a
  // theme name and a text that cannot be parsed.
  await first!.evaluate(() => {
    localStorage.setItem('use_system_theme', 'true');
    localStorage.setItem('theme', 'aura');
    localStorage.setItem('seenAnnouncementIds', 'no JSON');
  });
  const read = async (...keys: string[]) =>
    await Promise.all(keys.map((key) => call(first!, 'getSetting', key)));
  // The text 'true' becomes a boolean, 'aura' is read as 'dark', and the unreadable list comes
  // back empty.
  expect(await read('useSystemTheme', 'theme', 'seenAnnouncementIds')).toEqual([true, 'dark', []]);
  await call(second!, 'setSetting', 'useSystemTheme', false);
  // The value written by the other window now wins over the 'true' in storage.
  expect(await read('useSystemTheme')).toEqual([false]);

  await call(first!, 'setSetting', 'language', 'pt-BR');
  await call(first!, 'setSetting', 'mine', 1);
  // Neither the language 'pt-BR' nor the unknown key was taken, and neither call had to throw for
  // that.
  expect(await read('language', 'mine')).toEqual(['system', undefined]);
  await call(first!, 'setSetting', 'language', 'zh-TW');
  const locale = () => Reflect.get(globalThis, 'appConfig').get('NIMBREL_LOCALE');
  // Both pages report the new locale without having been reloaded.
  expect([await first!.evaluate(locale), await second!.evaluate(locale)]).toEqual([
    'zh-TW',
    'zh-TW',
  ]);

  const change = { mode: 'light', useSystemTheme: false, theme: 'light' };
  await call(first!, 'broadcastThemeChange', change);
  await call(first!, 'createChatWindow', { query: 'for the other window' });
  // The theme message arrives before this page has called reactReady.
  await expect.poll(() => received(second!)).toEqual([['theme-changed', change]]);
  await call(second!, 'reactReady');
  await expect
    .poll(() => received(second!))
    .toContainEqual(['set-initial-message', 'for the other window', {}]);
  // The first window caused both messages and gets neither of them back.
  expect(await received(first!)).toEqual([]);
});

test('an error that nobody caught goes into the log without its secrets, and the program goes on', async () => {
  const config = mkdtempSync(join(tmpdir(), 'core-log-'));
  const fault = join(config, 'fault.mjs');
  // One signal causes both kinds of failure. The rejection is made first, but Node reports it only
  // after the thrown exception, and the pattern below expects that order.
  writeFileSync(
    fault,
    `process.on('SIGUSR2', () => {
      Promise.reject(new Error('lost answer'));
      throw new Error('refused: password=opensesame');
    });`,
  );
  // The configuration folder moves to a temporary place, where the log can be read, and the import
  // loads the fault before the program.
  const env = { XDG_CONFIG_HOME: config, NODE_OPTIONS: `--import=${fault}` };
  const core = await start({ env });
  const [chat] = await core.windows(1);
  core.process.kill('SIGUSR2');
  const log = () => readFileSync(join(config, 'Orvane', 'logs', 'main.log'), 'utf8');
  await expect.poll(log).toMatch(/Uncaught Exception: .*refused.*Unhandled Rejection: .*lost/s);
  // The message itself is logged, as 'refused' above shows; only the password is missing.
  expect(log()).not.toContain('opensesame');
  expect(await call(chat!, 'readNimbrelhints')).toMatchObject({ error: null });
  // The program has to end before its folder is deleted, which afterEach would be too late for.
  await core.stop();
  rmSync(config, { recursive: true, force: true });
});

test('the program goes on when the terminal it was started from closes', async () => {
  const core = await start();
  const [chat] = await core.windows(1);
  // Closes the reading ends, so that whatever the program prints from now on fails to be written.
  for (const output of [core.process.stdout, core.process.stderr]) output?.destroy();
  // A new window makes the program print its start line, and so write to the closed output.
  await call(chat!, 'createChatWindow', {});
  const second = (await core.windows(2)).find((page) => page !== chat);
  expect(await call(second!, 'readNimbrelhints')).toMatchObject({ error: null });
  const ended = once(core.process, 'exit');
  core.process.kill('SIGTERM');
  // Code 0 without a signal means that the program ended by itself on SIGTERM; a process killed by
  // it would give [null, 'SIGTERM'].
  expect(await ended).toEqual([0, null]);
});

test('a second start ends and hands its link to the first', async () => {
  const { windows, startAgain, output } = await start();
  const [chat] = await windows(1);
  await startAgain('orvane://extension?cmd=first');
  await startAgain('orvane://recipe?config=a+b&topic=x');
  await startAgain('orvane://extension?cmd=second');
  // Links wait until the page has called reactReady.
  expect(await received(chat!)).toEqual([]);
  await call(chat!, 'reactReady');
  // Of the two extension links only the later one is left, and the recipe link is kept beside it.
  // Its plus sign survives, where the usual decoding of a query would make it a space, and topic
  // becomes a parameter.
  await expect
    .poll(() => received(chat!))
    .toEqual([
      ['add-extension', 'orvane://extension?cmd=second'],
      ['start-recipe', { recipeDeeplink: 'a+b', recipeParameters: { topic: 'x' } }],
    ]);

  await startAgain('orvane://resume/');
  await startAgain('orvane://new-session?prompt=hello');
  const second = (await windows(2)).find((page) => page !== chat);
  await call(second!, 'reactReady');
  // A prompt from a link is marked as foreign and is not to be submitted by itself.
  await expect
    .poll(() => received(second!))
    .toEqual([['set-initial-message', 'hello', { noAutoSubmit: true, foreign: true }]]);

  // A start without a link brings the first window forward.
  await expect.poll(() => call(second!, 'isAnyWindowFocused')).toBe(true);
  // The page may vanish before it can answer, which rejects the call though the window closed as
  // asked.
  await call(second!, 'closeWindow').catch(() => undefined);
  await expect.poll(() => call(chat!, 'isAnyWindowFocused')).toBe(false);
  await startAgain();
  await expect.poll(() => call(chat!, 'isAnyWindowFocused')).toBe(true);
  // One start line for each of the two windows: neither the resume link without a session nor the
  // bare start has opened another.
  expect(output().match(/Starting Orvane/g)).toHaveLength(2);
});

test('a cold start by a link ends with one window, whatever the link', async () => {
  // Each link with the hash its single window must end on. A resume link without a session and an
  // address that cannot be parsed both lead to the plain start page.
  const expected = {
    'orvane://resume/': '#/?',
    'orvane://[': '#/?',
    'orvane://resume/20261226_1': '#/pair?resumeSessionId=20261226_1',
    'orvane://new-session?prompt=hello': '#/pair?',
  };
  const opened = Object.keys(expected).map(async (link) => {
    const { windows, output } = await start({ args: [link] });
    const [chat] = await windows(1);
    // A further window would have begun with its agent server by now.
    await expect.poll(() => output().match(/Starting Orvane/g)).toHaveLength(1);
    return [link, new URL(chat!.url()).hash];
  });
  expect(Object.fromEntries(await Promise.all(opened))).toEqual(expected);
});

const waysToStart = [
  { by: 'its icon', args: [] },
  { by: 'a link', args: ['orvane://resume/20261226_1'] },
];

test.each(waysToStart)(
  'when a start by $by finds no agent server, the user decides how it goes on',
  async ({ args }) => {
    const core = await start({ args, agent: { exitsWith: 1 } });
    const answer = async (label: string) => {
      // The wait for the close is set up before the click, since the box can be gone at once.
      const question = await core.question();
      const closed = question.waitForEvent('close');
      // The box may be gone before the button is let go.
      await question
        .getByRole('button', { name: label })
        .click()
        .catch(() => undefined);
      await closed;
    };
    await core.question();
    // Whoever sees no window may start the program once more.
    await core.startAgain();
    await answer('重试');
    await core.question();
    // One line for the first attempt and one for the retry; the additional start in between has
    // not caused an attempt.
    expect(core.output().match(/Starting Orvane/g)).toHaveLength(2);
    const ended = once(core.process, 'exit');
    await answer('退出');
    expect(await ended).toEqual([0, null]);
    expect(core.output().match(/Starting Orvane/g)).toHaveLength(2);
  },
);

test.each(waysToStart)('closing the first window ends a start by $by', async ({ args }) => {
  // The agent server would take ten minutes, so the window is closed while the start is still
  // pending.
  const core = await start({ args, agent: { startsAfterMs: 600_000 } });
  const [chat] = await core.windows(1);
  const ended = once(core.process, 'exit');
  await chat!.close();
  expect(await ended).toEqual([0, null]);
  expect(core.output().match(/Starting Orvane/g)).toHaveLength(1);
});

test('a link that finds the disk full is opened once there is room', async () => {
  const link = 'orvane://resume/20261226_1';
  const played = join(dirname(program), 'full-disk.cjs');
  // Preloaded into the program, this makes the first look at the disk find 0 free bytes and the
  // next one 5e8 of 1e9. A spawn that names the program's own script is printed instead of run,
  // others pass through. The last line carries the replacements over to modules that import these
  // functions by name.
  writeFileSync(
    played,
    `const [fs, processes] = [require('node:fs'), require('node:child_process')];
    let bavail = 0;
    fs.statfsSync = () => ({ bsize: 1, blocks: 1e9, bavail: (bavail += 5e8) - 5e8 });
    const { spawn } = processes;
    processes.spawn = (program, args, options) => {
      if (!args.includes(process.argv[1])) return spawn(program, args, options);
      console.log('Starts anew:', args.at(-1));
      return { unref() {} };
    };
    require('node:module').syncBuiltinESMExports();`,
  );
  const core = await start({ args: [link], env: { NODE_OPTIONS: `--require=${played}` } });
  // Unlike exit, close comes after the output has been read to its end, so the line looked for
  // below cannot be missing.
  const ended = once(core.process, 'close');
  const question = await core.question();
  // The box may be gone before the button is let go.
  const retry = question.getByRole('button', { name: '重试' });
  await retry.click().catch(() => undefined);
  expect(await ended).toEqual([0, null]);
  // The link is the last argument of the new start, so it is not lost with the old process.
  expect(core.output()).toContain(`Starts anew: ${link}`);
});

test('an agent server that is still starting ends with the program', async () => {
  const core = await start({ agent: { startsAfterMs: 60_000 } });
  await expect.poll(core.output).toMatch(/Starting Orvane .* on port \d+\b/);
  // The port tells this agent server from those of other tests in the list of processes.
  const port = /Starting Orvane .* on port (\d+)/.exec(core.output())?.[1];
  const agents = () =>
    execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })
      .split('\n')
      .filter((line) => line.includes('fakeAgent.ts') && line.includes(`--port ${port}`));
  // The server must have been seen running, or the empty list at the end would prove nothing.
  await expect.poll(agents).toHaveLength(1);
  await core.stop();
  // A killed process is listed until its end is done.
  await expect.poll(agents).toEqual([]);
});
