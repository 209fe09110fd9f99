/*
 * Returns the path of a browser's program and, on Windows, installs the browser first when it is
 * missing. QQ Browser comes from a downloaded and verified setup program, the others from the
 * Playwright command line in the tools folder. Both ways end in `runInstaller`, whose success only
 * means that the installer ended with status 0. The path therefore comes from a new search,
 * repeated until the program appears or the time is up.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { rm } from '../../../agent-server/config/busyFiles.ts';
import type { BrowserId } from '../../../shared/bridge.ts';
import { toolsLayout } from '../../../shared/toolsFolder.ts';
import { endProcessTree, startProcess } from '../../lib/childProcesses.ts';
import { locateBrowser, macApplications } from './locateBrowser.ts';
import { downloadQqBrowserSetup, requireVendorSignature } from './qqBrowserSetup.ts';

const INSTALLER_LIMIT_MS = 600_000;
/** An installer may end before a helper of its own has put the files in place. */
const APPEAR_LIMIT_MS = 30_000;
const APPEAR_STEP_MS = 1_000;

/** Waits for the installer alone: a browser that it opens at its end may stay. */
async function runInstaller(program: string, args: readonly string[]): Promise<void> {
  // `once` also rejects when the process emits `error`, for instance because the program cannot be
  // started. Only an aborted signal means that time ran out, and only then is there a process tree
  // to end.
  const installer = startProcess(program, args, { stdio: 'ignore' });
  const signal = AbortSignal.timeout(INSTALLER_LIMIT_MS);
  try {
    await once(installer, 'exit', { signal });
  } catch (error) {
    if (!signal.aborted) throw error;
    await endProcessTree(installer);
    throw new Error('浏览器安装超时，请稍后重试', { cause: error });
  }
  // A process ended by a signal has the exit code null, which counts as a failure here as well.
  if (installer.exitCode !== 0) throw new Error(`浏览器安装程序退出，状态码 ${installer.exitCode}`);
}

async function installQqBrowser(): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'orvane-qq-browser-'));
  try {
    const setup = join(folder, 'QQBrowser_Setup.exe');
    await downloadQqBrowserSetup(setup);
    // The signature must be checked between download and start: a throw here keeps the file from
    // being run, and `finally` still removes the folder.
    await requireVendorSignature(setup);
    await runInstaller(setup, []);
  } finally {
    // A file that is still held must not turn the outcome into a failure.
    await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined);
  }
}

async function installByPlaywright(channel: string, toolsFolder: string): Promise<void> {
  const layout = toolsLayout('win32');
  const runtime = join(toolsFolder, layout.runtime);
  const script = join(toolsFolder, layout.playwright);
  if (!existsSync(runtime) || !existsSync(script)) {
    throw new Error('浏览器安装组件缺失，请更新 Orvane');
  }
  await runInstaller(runtime, [script, 'install', channel]);
}

async function waitForBrowser(browser: BrowserId): Promise<string> {
  // This gives up to 30 searches with a second after each. Only the pauses are counted, so slow
  // searches make the whole wait longer than 30 seconds.
  for (let waitedMs = 0; waitedMs < APPEAR_LIMIT_MS; waitedMs += APPEAR_STEP_MS) {
    const path = await locateBrowser(browser, 'win32');
    if (path) return path;
    await sleep(APPEAR_STEP_MS);
  }
  throw new Error('安装已结束，但没有找到浏览器，请稍后重试');
}

/**
 * On a Mac the answer depends on `macApplications`: a browser with a name there can be installed
 * by hand, one without is not supported.
 */
function whyNotInstallable(browser: BrowserId, platform: NodeJS.Platform): string {
  if (platform !== 'darwin') return '当前仅支持 Windows 浏览器自动安装';
  const name = macApplications[browser];
  return name
    ? `请先把 ${name} 安装到 Mac 的「应用程序」文件夹，再启用浏览器控制器`
    : '当前 Mac 版不支持 QQ 浏览器控制器';
}

/** The path of the browser's program. On Windows a missing one is installed first. */
export async function ensureBrowser(
  browser: BrowserId,
  toolsFolder: string,
  platform = process.platform,
): Promise<string> {
  const found = await locateBrowser(browser, platform);
  if (found) return found;
  if (platform !== 'win32') throw new Error(whyNotInstallable(browser, platform));
  if (browser === 'qq') await installQqBrowser();
  else await installByPlaywright(browser === 'edge' ? 'msedge' : 'chrome', toolsFolder);
  // Searching again also covers a browser that the installer put in a place other than the
  // expected one, as long as the registry names it.
  return waitForBrowser(browser);
}
