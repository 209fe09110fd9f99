import { join } from 'node:path';
import { app } from 'electron';

/** The programs that come with the application. */
export function toolsFolder(): string {
  return join(app.isPackaged ? process.resourcesPath : join(process.cwd(), 'src'), 'bin');
}
