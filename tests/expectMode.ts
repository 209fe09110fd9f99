import { statSync } from 'node:fs';
import { expect } from 'vitest';

/** Windows keeps no such rights: a file has those of its folder. */
export function expectMode(path: string, mode: number): void {
  if (process.platform !== 'win32') expect(statSync(path).mode & 0o777).toBe(mode);
}
