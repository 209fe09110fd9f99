/*
 * Opens the system's page for notification settings, by an address on macOS and Windows and by
 * starting a settings program on Linux. Failures are logged and answered with false, so callers
 * need not catch anything.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { shell } from 'electron';
import { isMissing } from '../lib/checks.ts';

const addresses: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'x-apple.systempreferences:com.apple.preference.notifications',
  win32: 'ms-settings:notifications',
};

/**
 * Tried in this order; the first that starts is the only one opened.
 */
const linuxPrograms = [
  ['gnome-control-center', 'notifications'],
  ['systemsettings5', 'kcm_notifications'],
  ['xfce4-settings-manager', '--socket-id=notifications'],
] as const;

/** The program is the user's from then on and outlives this one. */
async function startLinuxSettings(): Promise<boolean> {
  for (const [command, argument] of linuxPrograms) {
    const program = spawn(command, [argument], { stdio: 'ignore', detached: true });
    program.unref();
    try {
      // `once` rejects when the child emits `error` first, which is how a program that is not
      // installed shows itself.
      await once(program, 'spawn');
      return true;
    } catch (error) {
      if (!isMissing(error)) throw error;
    }
  }
  console.warn('Could not find a suitable settings application for Linux');
  return false;
}

/** Opens the system's own page; false when there is none or it cannot be started. */
export async function openNotificationsSettings(): Promise<boolean> {
  const { platform } = process;
  const address = addresses[platform];
  try {
    // Without `await` a rejection would slip past the `catch` below.
    if (platform === 'linux') return await startLinuxSettings();
    if (address) await shell.openExternal(address);
    else console.warn(`Opening notification settings is not supported on platform: ${platform}`);
    return address !== undefined;
  } catch (error) {
    console.error('Error opening notification settings:', error);
    return false;
  }
}
