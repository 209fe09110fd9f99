import { existsSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import {
  app,
  BrowserWindow,
  dialog,
  globalShortcut,
  ipcMain,
  Menu,
  powerMonitor,
  protocol,
} from 'electron';
import { followProxyVariables } from '../../agent-server/server/proxy.ts';
import { followSystemNetwork } from '../../agent-server/server/systemNetwork.ts';
import {
  historyOperations,
  messages,
  operations,
  questions,
  replies,
} from '../../shared/bridge.ts';
import { hasPinnedCertificate, verifyPinnedCertificate } from '../agent-host/certificatePins.ts';
import { backendLeases } from '../agent-host/leases.ts';
import {
  configureSessionProxy,
  startSystemProxyRelay,
  systemProxyRelay,
} from '../agent-host/proxy.ts';
import { prepareWindowsPath } from '../agent-host/shellPath.ts';
import { closeBridgeServers } from '../agent-host/toolBridges.ts';
import { videoMessages } from '../agent-host/videoAttachments.ts';
import { videoSpeechHandlers } from '../agent-host/videoSpeech.ts';
import { accountHandlers } from '../bridge/accountHandlers.ts';
import { commerceHandlers } from '../bridge/commerceHandlers.ts';
import { catalogHandlers } from '../bridge/catalogHandlers.ts';
import { browserHandlers } from '../bridge/browserHandlers.ts';
import { broadcastEvent } from '../bridge/events.ts';
import { fileHandlers } from '../bridge/fileHandlers.ts';
import { historyHandlers } from '../bridge/historyHandlers.ts';
import { languagePackHandlers } from '../bridge/languagePackHandlers.ts';
import { memoryHandlers } from '../bridge/memoryHandlers.ts';
import { setMessageBoxFallback } from '../bridge/messageBoxes.ts';
import { projectFileHandlers } from '../bridge/projectFileHandlers.ts';
import { listen, serve } from '../bridge/serve.ts';
import { settingHandlers } from '../bridge/settingHandlers.ts';
import { sorvelHandlers } from '../bridge/sorvelHandlers.ts';
import { viewHandlers } from '../bridge/viewHandlers.ts';
import { windowHandlers, windowMessages } from '../bridge/windowHandlers.ts';
import { workbenchHandlers, workbenchMessages } from '../bridge/workbenchHandlers.ts';
import { currentOwnerId } from '../cloud/owner.ts';
import { restoreSorvelBinding } from '../connectors/sorvel/connection.ts';
import { findLinkArgument, linkScheme } from '../deeplinks/links.ts';
import {
  handleOpenedUrl,
  handleSecondStart,
  isLaunchedByDeepLink,
  openFromPath,
  openStartupLink,
} from '../deeplinks/openLinks.ts';
import { rememberChosenFolder } from '../files/project/chosenFolders.ts';
import { configureLog, mainLog } from '../lib/log.ts';
import { effectiveLocale, migrateLegacyShortcut } from '../settings/settings.ts';
import { startStorageMaintenance } from '../storage/storageHandlers.ts';
import { endTextCopy, textCopy, textMessages } from '../storage/textCopy.ts';
import { installApplicationMenu } from './applicationMenu.ts';
import { setUpReleaseUpdater } from '../updates/releaseUpdater.ts';
import { updateHandlers } from '../updates/updateHandlers.ts';
import { visibleChatWindow } from './chatWindowRegistry.ts';
import { openFirstWindow } from './chatWindows.ts';
import { askForRoom, hasRoomToStart } from './diskSpace.ts';
import { reportUncaughtErrors } from './fatalErrors.ts';
import { registerGlobalShortcuts } from './globalShortcuts.ts';
import { isInstallerEvent, launcherExecutable } from './launcher.ts';
import { translateMenuLabel } from './menuLabels.ts';
import { addRecentDirectory } from './recentDirectories.ts';
import { appSessions, secureSessions } from './sessions.ts';
import { parseDirArgument } from './startArguments.ts';
import { hasTray, showIconsAtStart } from './tray.ts';
import { guardQuitting, mayDiscardEdits } from './unsavedEdits.ts';
import { isWindowOpening, whileOpening } from './windowOpenings.ts';

/** The first window comes first. */
const UPDATER_DELAY_MS = 2_000;

/** Whoever sets this variable starts the program again when it ends with this code. */
const restartCode = Number(process.env['ORVANE_RESTART_CODE'] ?? 0);
delete process.env['ORVANE_RESTART_CODE'];

/** Name and folders, on which everything else relies. */
function nameProgram(): void {
  app.setName('Orvane');
  if (!app.commandLine.hasSwitch('user-data-dir')) {
    app.setPath('userData', join(app.getPath('appData'), 'Orvane'));
  }
  const userData = app.getPath('userData');
  process.env['NIMBREL_PATH_ROOT'] = join(userData, 'agent');
  configureLog(userData, app.isPackaged);
  if (process.platform === 'win32') app.setAppUserModelId('com.orvane.desktop');
  if (process.platform === 'darwin') {
    app.setAboutPanelOptions({ applicationName: 'Orvane', applicationVersion: app.getVersion() });
  }
}

/** What the platform must know before it is ready. */
function preparePlatform(): void {
  followProxyVariables();
  protocol.registerSchemesAsPrivileged([
    { scheme: 'ov-media', privileges: { standard: true, secure: true, stream: true } },
  ]);
  // What a page stores is on the disk after a second; by itself the platform may wait for minutes.
  app.commandLine.appendSwitch('enable-aggressive-domstorage-flushing');
  // Date fields follow the language of the text around them (`lang`) instead of the system's.
  app.commandLine.appendSwitch('enable-features', 'LangAttributeAwareFormControlUI');
  app.on('certificate-error', (event, _page, url, _error, certificate, answer) => {
    const { hostname } = new URL(url);
    if (!hasPinnedCertificate(hostname)) return answer(false);
    event.preventDefault();
    answer(verifyPinnedCertificate(hostname, certificate.fingerprint, false));
  });
  if (process.env['ENABLE_PLAYWRIGHT']) {
    const port = process.env['PLAYWRIGHT_DEBUG_PORT'] || '9222';
    console.log(`[Main] Enabling Playwright remote debugging on port ${port}`);
    app.commandLine.appendSwitch('remote-debugging-port', port);
  }
}

/** Everything a window can ask. A handler that is missing here does not compile. */
function serveWindows(): void {
  setMessageBoxFallback(visibleChatWindow);
  serve(operations, {
    ...accountHandlers,
    ...commerceHandlers,
    ...catalogHandlers,
    ...memoryHandlers,
    ...workbenchHandlers,
    ...sorvelHandlers,
    ...viewHandlers,
    ...windowHandlers,
    ...settingHandlers,
    ...startStorageMaintenance(),
    ...fileHandlers,
    ...browserHandlers,
    ...languagePackHandlers,
    ...updateHandlers,
    ...projectFileHandlers,
    ...videoSpeechHandlers,
  });
  serve(historyOperations, historyHandlers);
  const messageHandlers = {
    ...videoMessages,
    ...windowMessages,
    ...workbenchMessages,
    ...textMessages,
    restartApp,
  };
  listen(messages, messageHandlers);
  listen(replies, messageHandlers);
  ipcMain.on(questions.appVersion.channel, (event) => {
    event.returnValue = app.getVersion();
  });
  ipcMain.on(questions.appLocale.channel, (event) => {
    event.returnValue = effectiveLocale() ?? '';
  });
  ipcMain.on(questions.storageAdvice.channel, (event, times: Map<string, number>) => {
    event.returnValue = textCopy().advise(times);
  });
}

/** The arguments are those of the next run. */
function startAnew(args: string[]): void {
  const execPath = launcherExecutable();
  if (!restartCode) app.relaunch({ args, ...(execPath !== undefined && { execPath }) });
  app.exit(restartCode);
}

async function restartApp(): Promise<void> {
  if (!(await mayDiscardEdits())) return;
  await cleanUp();
  // The link that has started this program was opened once.
  const args = process.argv.slice(1).filter((argument) => !findLinkArgument([argument]));
  startAnew(launcherExecutable() === undefined ? args : []);
}

/** The program that a link of ours starts. */
function registerLinks(): void {
  const program = launcherExecutable() ?? process.execPath;
  // Unpackaged, that is the bare platform, which has to be told what to run.
  const [, script] = app.isPackaged ? [] : process.argv;
  app.setAsDefaultProtocolClient(linkScheme, program, script ? [resolve(script)] : []);
}

const ownArguments = () => process.argv.slice(app.isPackaged ? 0 : 2);

/** A mistyped folder is told where it was typed; the program opens as if none had been named. */
function startFolder(): string | undefined {
  const { dirPath } = parseDirArgument(ownArguments());
  if (dirPath === null) return undefined;
  if (existsSync(dirPath) && statSync(dirPath).isDirectory()) return resolve(dirPath);
  console.error(`There is no folder ${dirPath}.`);
  return undefined;
}

/** False when the program runs already: that one hears of this start and does what it asks. */
const claimSingleInstance = (): boolean =>
  process.platform === 'darwin' || app.requestSingleInstanceLock();

/** Links, files and further starts, as the system hands them over. */
function followSystem(): void {
  app.on('open-url', (event, url) => {
    event.preventDefault();
    void whileOpening(() => handleOpenedUrl(url));
  });
  app.on('open-file', (event, path) => {
    event.preventDefault();
    void whileOpening(() => openFromPath(path));
  });
  if (process.platform === 'darwin') return;
  app.on('second-instance', (_event, args) => {
    void handleSecondStart(args);
  });
  const link = findLinkArgument(process.argv);
  if (link !== undefined) void whileOpening(() => openStartupLink(link, startFolder()));
}

/** Menus open windows too, and are there when no window is. */
async function installMenus(): Promise<void> {
  await installApplicationMenu();
  const label = translateMenuLabel('New Window');
  app.dock?.setMenu(Menu.buildFromTemplate([{ label, click: () => void openFirstWindow() }]));
  app.on('activate', () => {
    if (BrowserWindow.getAllWindows().length === 0 && !isWindowOpening()) void openFirstWindow();
  });
}

/** The agent can use a stored connection before any window asks for it. */
async function reopenSorvel(): Promise<void> {
  const owner = await currentOwnerId();
  if (owner) await restoreSorvelBinding(owner);
}

async function appMain(): Promise<void> {
  powerMonitor.on('resume', () => broadcastEvent('system-resume', []));
  await configureSessionProxy(...appSessions(), process.env);
  prepareWindowsPath();
  migrateLegacyShortcut();
  registerGlobalShortcuts();
  showIconsAtStart();
  const folder = isLaunchedByDeepLink() ? undefined : startFolder();
  if (folder !== undefined) {
    // Offered to new tasks, as after choosing a folder in the window.
    void rememberChosenFolder(folder);
    void addRecentDirectory(folder);
  }
  await installMenus();
  if (isLaunchedByDeepLink()) {
    mainLog.info('[Main] Skipping window creation in appMain - open-url already handled launch');
  } else {
    await openFirstWindow(folder);
  }
  setTimeout(() => {
    setUpReleaseUpdater().catch((error: unknown) => {
      mainLog.error('Error setting up auto-updater:', error);
    });
  }, UPDATER_DELAY_MS);
}

/** On macOS the icon in the menu bar opens the next window. */
function quitUnlessInTray(): void {
  if (process.platform !== 'darwin' || !hasTray()) app.quit();
}

async function runWhenReady(secured: Promise<void>): Promise<void> {
  try {
    await secured;
    // The card of the connector tells what is wrong.
    reopenSorvel().catch(() => undefined);
    await appMain();
  } catch (error) {
    dialog.showErrorBox('Orvane Error', `Failed to create main window: ${String(error)}`);
    app.quit();
  }
}

function startUp(): void {
  // All this must be in place before any link can open a window.
  const secured = app.whenReady().then(() => {
    secureSessions();
    startSystemProxyRelay();
    followSystemNetwork(systemProxyRelay());
  });
  followSystem();
  void whileOpening(() => runWhenReady(secured));
}

async function startOnceThereIsRoom(): Promise<void> {
  if (await askForRoom()) startAnew(process.argv.slice(1));
  else app.quit();
}

async function cleanUp(): Promise<void> {
  endTextCopy();
  closeBridgeServers();
  const count = backendLeases.activeLeaseCount();
  if (count > 0) mainLog.info(`App quitting, cleaning up ${count} backend lease(s)`);
  await backendLeases.cleanupAll();
}

nameProgram();
preparePlatform();
reportUncaughtErrors();
serveWindows();
registerLinks();
guardQuitting();
app.on('will-quit', () => {
  // A second start ends before the platform is ready, which then refuses this.
  if (app.isReady()) globalShortcut.unregisterAll();
  void cleanUp();
});
app.on('window-all-closed', () => {
  if (!isWindowOpening()) quitUnlessInTray();
});
if (isInstallerEvent(process.argv) || !claimSingleInstance()) app.quit();
else if (hasRoomToStart()) startUp();
else void startOnceThereIsRoom();
