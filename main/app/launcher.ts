import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { app } from 'electron';

/** On Windows versions lie in folders of their own beside a launcher that starts the newest. */
export function launcherExecutable(): string | undefined {
  if (!app.isPackaged || process.platform !== 'win32') return undefined;
  const launcherDirectory = dirname(dirname(process.execPath));
  const isLauncherLayout = existsSync(join(launcherDirectory, 'update.cjs'));
  return isLauncherLayout ? join(launcherDirectory, 'Orvane.exe') : undefined;
}

/** `--squirrel-firstrun` is none of them: it is the user's first start after the installation. */
const installerEvents = /^--squirrel-(install|updated|uninstall|obsolete)$/;

/** The installer starts the program to tell it of its own steps; nothing is to be done then. */
export function isInstallerEvent(argv: readonly string[]): boolean {
  return process.platform === 'win32' && installerEvents.test(argv[1] ?? '');
}
