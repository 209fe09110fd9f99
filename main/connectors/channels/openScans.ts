import { isRecord } from '../../lib/checks.ts';

interface OpenScan {
  /** The connection as it was before the scan. */
  before: string;
  close: () => void;
}

/** Official pages on which somebody still has to confirm, by owner and platform. */
const openScans = new Map<string, OpenScan>();

/** Which account is connected, and since when. Empty while none is. */
export function connectionOf(status: unknown): string {
  const { configured, account, updated } = isRecord(status) ? status : {};
  return configured ? JSON.stringify([account, updated]) : '';
}

/** The page of a scan closes once its code has expired; `expires` is in Unix seconds. */
export function noteOpenScan(key: string, before: string, expires: unknown, close: () => void) {
  openScans.set(key, { before, close });
  if (typeof expires === 'number') setTimeout(close, expires * 1_000 - Date.now()).unref();
}

/** Closes the page of a scan as soon as the cloud's status shows what it has connected. */
export function followOpenScan(key: string, status: unknown): void {
  const connection = connectionOf(status);
  const scan = openScans.get(key);
  if (!scan || !connection || connection === scan.before) return;
  openScans.delete(key);
  scan.close();
}
