import { lstatSync, realpathSync, type BigIntStats } from 'node:fs';

/** Answers nothing for what does not exist. A link, also on the way to it, could lead anywhere. */
export function plainStatus(path: string): BigIntStats | undefined {
  const status = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (!status) return undefined;
  if (status.isSymbolicLink() || realpathSync.native(path) !== path) {
    throw new Error('不读取链接目录');
  }
  return status;
}
