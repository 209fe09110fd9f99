import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Where the log of a process that starts now lies, in local time. */
function logPath(root: string, now: Date): string {
  const two = (value: number) => String(value).padStart(2, '0');
  const day = [now.getFullYear(), two(now.getMonth() + 1), two(now.getDate())];
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(two).join('');
  return join(root, 'state', 'logs', 'cli', day.join('-'), `${day.join('')}_${time}.log`);
}

/** The application reads standard error only during the start; why a process died later stands here. */
export function logCrashes(root: string, secret: string): void {
  process.on('uncaughtExceptionMonitor', (error) => {
    const path = logPath(root, new Date());
    mkdirSync(dirname(path), { recursive: true });
    const text = (error.stack ?? error.message).replaceAll(secret, '***');
    writeFileSync(path, `${new Date().toISOString()} ${text}\n`, { mode: 0o600 });
  });
}
