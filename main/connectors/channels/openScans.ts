import { isObject } from '../../../shared/jsonObject.ts';

export interface ScanPage {
  destroy: () => void;
  isDestroyed: () => boolean;
}

interface OpenScan {
  /** The connection as it was before the scan. */
  before: string;
  page: ScanPage;
}

/** Official pages on which somebody still has to confirm, by owner and platform. */
const openScans = new Map<string, OpenScan>();

/** Which account is connected, and since when. Empty while none is. */
export function connectionOf(status: unknown): string {
  const { configured, account, updated } = isObject(status) ? status : {};
  return configured ? JSON.stringify([account, updated]) : '';
}

function close({ page }: OpenScan): void {
  if (!page.isDestroyed()) page.destroy();
}

/** The page of a scan closes once its code has expired; `expires` is in Unix seconds. */
export function noteOpenScan(key: string, before: string, expires: unknown, page: ScanPage): void {
  const scan = { before, page };
  openScans.set(key, scan);
  const left = typeof expires === 'number' ? expires * 1_000 - Date.now() : 0;
  // No new code has expired already: it only seems so to a computer whose clock is fast.
  if (left > 0) setTimeout(() => close(scan), left).unref();
}

/** The page of a scan gives way to that of the next one. */
export const forgetOpenScan = (key: string): boolean => openScans.delete(key);

/** The user has closed the page, and nobody can confirm there any more. */
export const isScanGivenUp = (key: string): boolean =>
  openScans.get(key)?.page.isDestroyed() === true;

/** Closes the page of a scan as soon as the cloud's status shows what it has connected. */
export function followOpenScan(key: string, status: unknown): void {
  const connection = connectionOf(status);
  const scan = openScans.get(key);
  if (!scan || !connection || connection === scan.before) return;
  openScans.delete(key);
  close(scan);
}
