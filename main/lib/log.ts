import { join } from 'node:path';
import log from 'electron-log/node.js';

const SIZE_LIMIT_BYTES = 2 * 2 ** 20;

/** The core's log. Lines from before `configureLog` go nowhere but the console. */
export const mainLog = {
  info: (message: string, ...values: unknown[]) => log.info(message, ...values),
  warn: (message: string, ...values: unknown[]) => log.warn(message, ...values),
  error: (message: string, ...values: unknown[]) => log.error(message, ...values),
};
log.transports.file.setAppName('Orvane');
log.transports.file.level = false;

/** Packaged programs write no console output and no debugging lines. */
export function configureLog(userData: string, isPackaged: boolean): void {
  log.transports.file.resolvePathFn = () => join(userData, 'logs', 'main.log');
  log.transports.file.maxSize = SIZE_LIMIT_BYTES;
  log.transports.file.level = isPackaged ? 'info' : 'debug';
  log.transports.console.level = isPackaged ? false : 'debug';
}
