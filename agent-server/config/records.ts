import { isObject } from '../../shared/jsonObject.ts';
import type { ExtensionRecord } from '../contracts.ts';

export function isExtensionRecord(value: unknown): value is ExtensionRecord {
  if (!isObject(value) || typeof value['type'] !== 'string') return false;
  const server = value['server'];
  return typeof (isObject(server) ? server['name'] : value['name']) === 'string';
}

/** The name that stands before its tools' names; an `mcp` record has it in `server`. */
export function extensionName(record: ExtensionRecord): string {
  const server = record['server'];
  if (isObject(server) && typeof server['name'] === 'string') return server['name'];
  return record.name ?? '';
}

/** What the extension is called in the configuration and in a session. */
export function extensionKey(record: ExtensionRecord): string {
  return extensionName(record).replace(/\s/g, '').toLowerCase();
}

/** A timer for longer than this would fire at once. */
export const LONGEST_WAIT_SECONDS = 2_000_000;

/** How long a call of an extension may go on without a sign of life. */
export function extensionTimeout(record: ExtensionRecord): number {
  const timeout = record['timeout'];
  if (typeof timeout !== 'number' || timeout <= 0) return 300;
  return Math.min(timeout, LONGEST_WAIT_SECONDS);
}

/** Stands for a secret that is set, wherever one could be shown. */
export const SECRET_MASK = '••••••••';
