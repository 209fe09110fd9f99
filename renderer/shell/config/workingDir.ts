import { desktopBridge } from '../../agent/bridge.ts';

/** The folder this window works in. */
export function getDefaultWorkingDir(): string {
  return window.appConfig?.get('NIMBREL_WORKING_DIR') ?? '';
}

/** The folder a new session starts in: `wanted`, else the window's, else the last one used. */
export async function resolveWorkingDir(wanted?: string): Promise<string> {
  return wanted || getDefaultWorkingDir() || (await desktopBridge.listRecentDirs())[0] || '';
}
