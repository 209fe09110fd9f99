import { join } from 'node:path';
import { app } from 'electron';
import { findInSource } from './sourceFolder.ts';

export function findResource(...path: string[]): string {
  return app.isPackaged ? join(process.resourcesPath, ...path) : findInSource('src', ...path);
}
