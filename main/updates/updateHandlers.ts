/*
 * Joins two ways of updating to the app: `launcherUpdates`, which gets a layout only if there is a
 * launcher, and `releaseUpdates`. The launcher is looked up once while the module loads, and the
 * result also decides whether `acknowledgeStartup` does anything. That call refreshes the
 * shortcuts, acknowledges the start and lets window focus drive the update trigger until the
 * program quits. The handlers pass requests straight on to one of the two updaters.
 */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { app, shell } from 'electron';
import { launcherExecutable } from '../app/launcher.ts';
import { chatWindows } from '../app/chatWindowRegistry.ts';
import { sendEvent } from '../bridge/events.ts';
import type { SomeOperations } from '../bridge/serve.ts';
import { mainLog } from '../lib/log.ts';
import { createUpdateTrigger, type LauncherLayout, LauncherUpdates } from './launcherUpdate.ts';
import { releaseUpdates } from './releaseUpdater.ts';

const launcher = launcherExecutable();

function findLayout(): LauncherLayout | undefined {
  if (!launcher) return undefined;
  return {
    launcherDirectory: dirname(launcher),
    versionDirectory: dirname(process.execPath),
    resources: process.resourcesPath,
    version: app.getVersion(),
  };
}

/**
 * Only windows open at that moment hear of it; others can ask through `getReadyOrvaneVersion`.
 */
const launcherUpdates = new LauncherUpdates(findLayout(), app.getVersion(), (version) => {
  for (const window of chatWindows()) sendEvent(window.webContents, 'orvane-update-ready', version);
});

/** Shortcuts of an older version have its icon. */
function refreshLauncherShortcuts(target: string): void {
  const icon = join(process.resourcesPath, 'images', 'icon.ico');
  const programs = join(app.getPath('appData'), 'Microsoft', 'Windows', 'Start Menu', 'Programs');
  for (const folder of [app.getPath('desktop'), programs, join(programs, 'Orvane')]) {
    const link = join(folder, 'Orvane.lnk');
    if (!existsSync(link)) continue;
    try {
      const known = shell.readShortcutLink(link);
      // A link to another install is left alone. Windows paths ignore case, so the targets are
      // compared in lower case.
      if (known.target.toLowerCase() !== target.toLowerCase() || known.icon === icon) continue;
      shell.writeShortcutLink(link, 'update', { target, icon, iconIndex: 0 });
    } catch (error) {
      // The `try` lies inside the loop, so one unreadable link does not stop the rest.
      mainLog.warn('Could not refresh Orvane shortcut', error);
    }
  }
}

let isAcknowledged = false;

/** To be called when a window's page is ready; only the first call does something. */
export function acknowledgeStartup(): void {
  if (!launcher || isAcknowledged) return;
  // Set before the work starts, so a failed acknowledgement is not tried again by the next window.
  isAcknowledged = true;
  refreshLauncherShortcuts(launcher);
  launcherUpdates.acknowledgeStart().catch((error: unknown) => {
    mainLog.warn('Cannot acknowledge Orvane startup', error);
  });
  const trigger = createUpdateTrigger(() => {
    launcherUpdates.run().catch((error: unknown) => mainLog.warn('Orvane update failed', error));
  });
  app.on('browser-window-focus', trigger.focus);
  // Before that, the user may still decide to stay.
  app.once('will-quit', () => {
    app.off('browser-window-focus', trigger.focus);
    trigger.stop();
  });
}

export const updateHandlers = {
  // A failure here goes back to the caller, while runs by the trigger only log theirs.
  checkOrvaneUpdate: () => launcherUpdates.run(),
  getReadyOrvaneVersion: () => launcherUpdates.readyVersion,
  checkForUpdates: () => releaseUpdates.check(),
  downloadUpdate: () => releaseUpdates.download(),
  installUpdate: () => releaseUpdates.install(),
  getUpdateState: () => releaseUpdates.state(),
  isUsingGitHubFallback: () => releaseUpdates.usesFallback(),
  getAutoDownloadDisabled: () => releaseUpdates.isAutoDownloadDisabled(),
} satisfies SomeOperations;
