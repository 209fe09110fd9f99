import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProxyConfig } from 'electron';
import { answerCertificateErrors } from '../network/certificates.ts';
import { type Chromium, hasNoDisplay, type Page, startChromium } from './chromium-process.ts';
import { allowDownloads } from '../network/downloads.ts';
import { answerDocumentRequests } from '../network/requests.ts';

/** The UI's windows live in this partition: its profile is that of the window process. */
export const WINDOW_PARTITION = 'persist:nimbrel';

/** Where the profiles lie, one folder for each. */
let profiles = '';
let windowProcess: Chromium | undefined;
/** The processes of the other partitions have no windows: their pages are shown as pictures. */
const otherProcesses = new Map<string, Promise<Chromium>>();

export function hasStarted(): boolean {
  return windowProcess !== undefined;
}

export function profileFolder(partition: string): string {
  if (partition === WINDOW_PARTITION) return join(profiles, 'windows');
  return join(profiles, `partition-${encodeURIComponent(partition.slice('persist:'.length))}`);
}

async function startBrowser(dataFolder: string, isHeadless: boolean, switches: readonly string[]) {
  const chromium = await startChromium({ dataFolder, isHeadless, switches });
  const prepared = Promise.all([
    chromium.closeForeignPages(),
    answerDocumentRequests(chromium),
    answerCertificateErrors(chromium),
  ]);
  // The core opens its first window at once, but it takes a while to get there.
  if (!windowProcess) chromium.openPageAhead();
  await prepared;
  return chromium;
}

export async function startWindowProcess(
  folder: string,
  switches: readonly string[],
): Promise<Chromium> {
  profiles = folder;
  const dataFolder = profileFolder(WINDOW_PARTITION);
  const chromium = await startBrowser(dataFolder, hasNoDisplay, switches);
  // What a document may do is settled when it arrives.
  await chromium.browser.send('Browser.grantPermissions', { permissions: [] });
  await allowDownloads(chromium);
  windowProcess = chromium;
  return chromium;
}

/** A page in the process of the application's windows, which has a display when there is one. */
export async function openWindowPage(): Promise<Page> {
  if (!windowProcess) throw new Error('The browser does not run');
  return windowProcess.openPage();
}

function startOtherProcess(name: string, dataFolder: string): Promise<Chromium> {
  const known = otherProcesses.get(name);
  if (known) return known;
  const started = startBrowser(dataFolder, true, []).then(async (chromium) => {
    await refuseRequests(chromium);
    return chromium;
  });
  otherProcesses.set(name, started);
  started.then(
    ({ ended }) => ended.then(() => otherProcesses.delete(name)),
    () => otherProcesses.delete(name),
  );
  return started;
}

export async function openPersistentPage(partition: string): Promise<Page> {
  if (partition === WINDOW_PARTITION) return openWindowPage();
  return (await startOtherProcess(partition, profileFolder(partition))).openPage();
}

/** Without a display the window process can hold these too, where tests see their pages. */
export async function createMemoryContext(
  proxy: ProxyConfig,
): Promise<{ chromium: Chromium; contextId: string }> {
  const chromium =
    hasNoDisplay && windowProcess
      ? windowProcess
      : await startOtherProcess('memory', join(profiles, 'memory'));
  const { browserContextId: contextId } = await chromium.browser.send(
    'Target.createBrowserContext',
    {
      disposeOnDetach: true,
      ...(proxy.proxyRules && { proxyServer: proxy.proxyRules }),
      ...(proxy.proxyBypassRules && { proxyBypassList: proxy.proxyBypassRules }),
    },
  );
  await refuseRequests(chromium, contextId);
  return { chromium, contextId };
}

/** Pages outside the UI get no permissions and no downloads. */
async function refuseRequests({ browser }: Chromium, contextId?: string): Promise<void> {
  const context = contextId === undefined ? {} : { browserContextId: contextId };
  await browser.send('Browser.grantPermissions', { permissions: [], ...context });
  await browser.send('Browser.setDownloadBehavior', { behavior: 'deny', ...context });
}

/** Ends the partition's process, with the pages that it still has, and deletes its data. */
export async function deletePartition(partition: string): Promise<void> {
  const running = otherProcesses.get(partition);
  await (await running)?.close();
  await rm(profileFolder(partition), { recursive: true, force: true, maxRetries: 5 });
}

export async function closeBrowsers(): Promise<void> {
  const closing = [...otherProcesses.values()].map(async (started) => (await started).close());
  await Promise.allSettled([windowProcess?.close(), ...closing]);
}
