/** Follows the published releases; only a build that names their source ever asks for one. */
import { app } from 'electron';
import type { AppUpdater, UpdateInfo } from 'electron-updater';
import type { ReleaseUpdateState } from '../../shared/maintenance.ts';
import { showUpdateInTray } from '../app/tray.ts';
import { broadcastEvent } from '../bridge/events.ts';
import { errorMessage } from '../lib/errorTexts.ts';
import { mainLog } from '../lib/log.ts';
import { showNotification } from '../lib/notifications.ts';
import { onSettingWritten, readSettings } from '../settings/settings.ts';
import { installRelease } from './installRelease.ts';
import { isInstallerBased } from './installTarget.ts';
import {
  type DownloadedRelease,
  downloadRelease,
  findRelease,
  type FoundRelease,
} from './releaseArchive.ts';
import { type ReleaseSource, releaseSource } from './releaseSource.ts';
import { assertSignedFeed } from './signedFeed.ts';

const START_CHECK_MS = 5_000;
const SLOW_CHECK_MS = 30_000;
const STUCK_CHECK_MS = 60_000;
const NOT_SET_UP = 'Auto-updater not initialized. Please restart the application.';
const OFFLINE = 'Unable to check for updates. Please check your internet connection.';

/**
 * Undefined until `setUpReleaseUpdater` has created it; until then `check` answers with
 * `NOT_SET_UP`.
 */
let client: AppUpdater | undefined;
let source: ReleaseSource | undefined;
/**
 * `null` means that no check has come to a result yet, which differs from a result without an
 * update.
 */
let state: ReleaseUpdateState | null = null;
/** What the client would download next. */
let feed: UpdateInfo | undefined;
/** The client could not find its feed, so the release is read directly. */
let usesFallback = false;
/**
 * These two belong to the direct way: `found` is what the release record offered, `downloaded` the
 * archive whose signature has passed. A new `check` clears both.
 */
let found: FoundRelease | undefined;
let downloaded: DownloadedRelease | undefined;
let lastPercent = 0;
let isAutoDownloadDisabled = false;

const tell = (event: string, data?: unknown) =>
  broadcastEvent('updater-event', [{ event, ...(data !== undefined && { data }) }]);

function show(version?: string): void {
  state = version ? { updateAvailable: true, latestVersion: version } : { updateAvailable: false };
  showUpdateInTray(state.updateAvailable);
}

/**
 * Sends an event only when the whole percent rises: 41.2, 41.4 and 41.6 give one for 41 and one
 * for 42. Setting `lastPercent` back to 0 lets another download report from the start. `percent`
 * comes last in the spread so that it replaces the client's unrounded value.
 */
function tellProgress(percent: number, more: object = {}): void {
  const rounded = Math.round(percent);
  if (rounded <= lastPercent) return;
  lastPercent = rounded;
  tell('download-progress', { ...more, percent: rounded });
}

const MISSING_FEED =
  /HttpError: 404|404 Not Found|ERR_CONNECTION_REFUSED|ECONNREFUSED|ENOTFOUND|No published versions/;

/**
 * An installer-based copy stays with its feed whatever the error. For others the message must
 * point to a missing feed or an unreachable host; a refused signature, for instance, is reported
 * and not worked around.
 */
const canFallBack = (error: unknown) =>
  !isInstallerBased(process.execPath) && MISSING_FEED.test(errorMessage(error));

async function downloadFound(): Promise<void> {
  if (!found || !source)
    throw new Error('Update file path not found. Please download the update first.');
  lastPercent = 0;
  downloaded = await downloadRelease(found, source, tellProgress);
  tell('update-downloaded', { version: downloaded.version });
}

/**
 * `usesFallback` is set before the lookup, so `install` takes the direct way from here on even if
 * the lookup throws. A failed lookup goes to the caller, but a failed download is only logged:
 * `found` stays set, and `download` can try again.
 */
async function checkDirectly(from: ReleaseSource): Promise<void> {
  usesFallback = true;
  found = await findRelease(from);
  show(found?.version);
  if (!found) return tell('update-not-available', { version: app.getVersion() });
  tell('update-available', { version: found.version });
  if (isAutoDownloadDisabled) return;
  await downloadFound().catch((error: unknown) => mainLog.warn('Update download failed:', error));
}

/**
 * Serves the check at start, which has no caller waiting for an answer, so failures end as an
 * `error` event instead of a rejection.
 */
async function handleFailure(from: ReleaseSource, error: unknown): Promise<void> {
  if (!canFallBack(error)) return tell('error', errorMessage(error));
  await checkDirectly(from).catch((failure: unknown) => tell('error', errorMessage(failure)));
}

/**
 * The promise in the text holds because `downloadFromFeed` switches on `autoInstallOnAppQuit`
 * before it downloads. The arguments of `quitAndInstall` ask for an install that is not silent and
 * a restart afterwards.
 */
function installOnQuit({ version }: { version: string }): void {
  tell('update-downloaded', { version });
  const body = `Version ${version} will be installed when you quit Orvane. Click to install now.`;
  showNotification('Update Ready', body, () => client?.quitAndInstall(false, true));
}

function listenToClient(updater: AppUpdater): void {
  updater.on('checking-for-update', () => {
    lastPercent = 0;
    tell('checking-for-update');
  });
  // Keeps the very object that `downloadFromFeed` checks and compares. The client emits this
  // before `checkForUpdates` resolves, so `feed` is set by the time `checkFeed` goes on to
  // download.
  updater.on('update-available', (info) => {
    feed = info;
    show(info.version);
    tell('update-available', info);
  });
  updater.on('update-not-available', (info) => {
    show();
    tell('update-not-available', info);
  });
  updater.on('download-progress', (progress) => tellProgress(progress.percent, progress));
  updater.on('update-downloaded', installOnQuit);
  // Whoever asked gets the failure too; without a listener it would end the program.
  updater.on('error', (error) => mainLog.warn('The update client failed:', errorMessage(error)));
}

export function setAutoDownloadDisabled(isDisabled: boolean): void {
  isAutoDownloadDisabled = isDisabled;
  mainLog.info(`Auto-download ${isDisabled ? 'disabled' : 'enabled'}`);
}
// Registered when the module loads, so a changed setting counts from the next check on without a
// restart.
onSettingWritten('disableAutoDownload', (value) => setAutoDownloadDisabled(value === true));

async function createClient(from: ReleaseSource): Promise<AppUpdater> {
  // Loaded only once a source is known. The module is CommonJS, so its exports lie under
  // `default`.
  const { autoUpdater } = await import('electron-updater').then((module) => module.default);
  const { owner, repository: repo, host, protocol } = from;
  const channel = isInstallerBased(process.execPath) ? { channel: 'installer' } : {};
  autoUpdater.setFeedURL({
    provider: 'github',
    owner,
    repo,
    host,
    protocol,
    releaseType: 'release',
    ...channel,
  });
  // Nothing is downloaded, let alone installed, before its signature was checked.
  autoUpdater.autoDownload = false;
  // `downloadFromFeed` turns this on again after the signature check.
  autoUpdater.autoInstallOnAppQuit = false;
  // A web installer would bring a second file that the feed need not name.
  autoUpdater.disableWebInstaller = true;
  // Without this the client skips its checks in a build that is not packaged.
  autoUpdater.forceDevUpdateConfig = true;
  autoUpdater.logger = mainLog;
  listenToClient(autoUpdater);
  return autoUpdater;
}

async function downloadFromFeed(updater: AppUpdater, from: ReleaseSource): Promise<void> {
  // `feed` may be replaced during the `await`. The client downloads what it found last, so the
  // checked object and the current one must be the same; if they are not, everything starts over
  // with the newer one.
  const checked = feed;
  if (!checked) throw new Error('Please check for an update first.');
  await assertSignedFeed(checked, from);
  // A check that ran meanwhile may have found another one.
  if (checked !== feed) return downloadFromFeed(updater, from);
  // Has to be on before the download completes, because that is when the client arranges the
  // install on quit.
  updater.autoInstallOnAppQuit = true;
  await updater.downloadUpdate();
}

/** A found update is downloaded at once; nobody waits for that. */
async function checkFeed(updater: AppUpdater, from: ReleaseSource): Promise<UpdateInfo | null> {
  const result = await updater.checkForUpdates();
  if (result?.isUpdateAvailable && !isAutoDownloadDisabled) {
    // Needs a `catch` of its own: as nothing awaits this promise, a failure would not reach the
    // caller of `checkFeed`.
    downloadFromFeed(updater, from).catch((error: unknown) => tell('error', errorMessage(error)));
  }
  return result?.updateInfo ?? null;
}

async function checkAtStart(updater: AppUpdater, from: ReleaseSource): Promise<void> {
  const started = new Date().toISOString();
  // Returns the callback for a timer. The warnings only write to the log; a slow check is not cut
  // short.
  const warn = (text: string) => () => mainLog.warn(`Update check ${text} (started at ${started})`);
  const timers = [
    setTimeout(warn('still in progress after 30 seconds'), SLOW_CHECK_MS),
    setTimeout(warn('appears stuck - no response after 60 seconds'), STUCK_CHECK_MS),
  ];
  try {
    await checkFeed(updater, from);
  } catch (error) {
    await handleFailure(from, error);
  } finally {
    timers.forEach(clearTimeout);
  }
}

/** Does nothing unless updates are switched on and their source is known. */
export async function setUpReleaseUpdater(): Promise<void> {
  // An existing client ends a second call here, so its listeners are not added twice.
  if (process.env['ENABLE_DEV_UPDATES'] !== 'true' || client) return;
  source = releaseSource();
  if (!source) return mainLog.info('No release feed is set, so no updates are looked for.');
  const fromEnvironment = ['1', 'true'].includes(
    process.env['NIMBREL_DISABLE_AUTO_DOWNLOAD'] ?? '',
  );
  // Either source can switch downloads off at the start; the environment cannot switch them on
  // against the setting.
  setAutoDownloadDisabled(readSettings().disableAutoDownload || fromEnvironment);
  client = await createClient(source);
  // Constants stay narrowed to defined values inside the timer's callback, which the module's
  // variables would not.
  const [updater, from] = [client, source];
  setTimeout(() => void checkAtStart(updater, from), START_CHECK_MS);
}

/**
 * Turns a rejection into a reply with its text, so `download` and `install` do not throw to their
 * callers. What `work` returns is dropped.
 */
async function answer(work: () => Promise<unknown>) {
  try {
    await work();
    return { success: true, error: null };
  } catch (error) {
    return { success: false, error: errorMessage(error) };
  }
}

export const releaseUpdates = {
  async check(): Promise<{ updateInfo: unknown; error: string | null }> {
    // Each check tries the feed first again, even after an earlier fallback, and forgets an
    // archive that was downloaded before.
    [usesFallback, found, downloaded, lastPercent] = [false, undefined, undefined, 0];
    if (!client || !source) return { updateInfo: null, error: NOT_SET_UP };
    try {
      return { updateInfo: await checkFeed(client, source), error: null };
    } catch (error) {
      // Only a missing feed goes on to the direct lookup below; any other failure is the answer.
      if (!canFallBack(error)) return { updateInfo: null, error: errorMessage(error) };
    }
    try {
      await checkDirectly(source);
      // `updateInfo` is null here even when a release was found; its version reaches the windows
      // through the events and `state`.
      return { updateInfo: null, error: null };
    } catch (error) {
      return { updateInfo: null, error: errorMessage(error) || OFFLINE };
    }
  },
  download: () =>
    answer(async () => {
      if (usesFallback && found) return downloadFound();
      if (!client || !source) throw new Error(NOT_SET_UP);
      return downloadFromFeed(client, source);
    }),
  install: () =>
    answer(async () => {
      if (!usesFallback) {
        if (!client) throw new Error(NOT_SET_UP);
        return client.quitAndInstall(false, true);
      }
      if (!downloaded || !source) {
        throw new Error('Update file path not found. Please download the update first.');
      }
      await installRelease(downloaded, source);
      mainLog.info('Quitting app so the update swap can complete...');
      // Quits on a later turn of the event loop, so that `answer` can return its success first.
      setImmediate(() => app.quit());
    }),
  state: () => state,
  usesFallback: () => usesFallback,
  isAutoDownloadDisabled: () => isAutoDownloadDisabled,
};
