import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { findFreePort } from '../../main/agent-host/agentEnvironment.ts';
import { startCloud } from '../../standins/cloud/server.ts';
import { type Application, connect, listFiles, send } from './application.ts';
import { startModelServer } from './modelServer.ts';
import { placesOf } from './processes.ts';

const command = join(import.meta.dirname, '..', '..', 'tools', 'start.ts');

type Started = Pick<Application, 'folder' | 'process' | 'output'>;

/** Runs what `npm start` runs, for as long as `use` takes. */
async function whileStarted(
  folder: string,
  settings: NodeJS.ProcessEnv,
  use: (page: Page, started: Started) => Promise<void>,
): Promise<void> {
  const port = await findFreePort();
  const env = {
    PATH: process.env['PATH'],
    CHROMIUM: process.env['CHROMIUM'],
    LANG: 'zh_CN.UTF-8',
    HOME: folder,
    PLAYWRIGHT_DEBUG_PORT: String(port),
    ...settings,
  };
  const child = spawn(process.execPath, [command], { env, stdio: ['ignore', 'pipe', 'pipe'] });
  const ended = once(child, 'exit');
  // A journey that runs out of time is broken off without its clean-up.
  process.once('exit', () => child.kill());
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.on('data', (chunk) => (output += String(chunk)));
  }
  try {
    const { page } = await connect(port, child, () => output);
    await use(page, { folder, process: child, output: () => output });
  } finally {
    child.kill();
    await ended;
  }
}

test('one command starts it all; the next needs no sign-in and keeps a real key to the cloud', async () => {
  test.slow();
  const folder = mkdtempSync(join(tmpdir(), 'orvane-start-'));
  const key = 'key-of-a-real-provider';
  const provider = await startModelServer(key);
  const cloud = { STANDIN_PORT: String(await findFreePort()) };
  const forwarding = {
    ...cloud,
    STANDIN_UPSTREAM_URL: `${provider.url}/v1`,
    STANDIN_UPSTREAM_KEY: key,
    STANDIN_UPSTREAM_MODELS: 'nemotron-demo=first-model',
  };
  try {
    await whileStarted(folder, cloud, async (page, { output }) => {
      // The cloud plays the phone.
      await page.getByRole('button', { name: '微信扫码登录' }).click();
      await listFiles(page);
      expect(output().match(/account "demo"/g)).toHaveLength(1);
    });
    await whileStarted(folder, forwarding, async (page, started) => {
      await send(page, '你是谁');
      await expect(page.getByRole('paragraph').getByText('这里是 first-model。')).toBeVisible();
      expect(started.output()).toContain('spend STANDIN_UPSTREAM_KEY');
      // The command and the cloud; the core is `start.js`.
      expect(placesOf(started, [key])).toEqual(['environment of start.ts']);
    });
  } finally {
    await provider.stop();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
});

test("the start does not take another user's cloud for its own", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-start-'));
  const foreign = await startCloud({ secret: 'of another user' });
  try {
    const settings = { STANDIN_PORT: new URL(foreign.origin).port };
    const started = whileStarted(folder, settings, async () => {});
    await expect(started).rejects.toThrow(/Port \d+ is taken/);
  } finally {
    await foreign.stop();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
});
