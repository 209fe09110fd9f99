import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { rename, renameSync, rm, rmSync } from './busyFiles.ts';

/** Plays the system's refusal to touch a file that another program has open. */
const other = vi.hoisted(() => {
  const held = { code: '', until: 0 };
  const refusing =
    <Args extends unknown[], Result>(call: (...args: Args) => Result) =>
    (...args: Args): Result => {
      if (performance.now() >= held.until) return call(...args);
      throw Object.assign(new Error(`${held.code}: refused`), { code: held.code });
    };
  return { held, refusing };
});
vi.mock('node:fs', async (original) => {
  const real = await original<typeof import('node:fs')>();
  const renameSync = other.refusing(real.renameSync);
  return { ...real, renameSync, rmSync: other.refusing(real.rmSync) };
});
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  return { ...real, rename: other.refusing(real.rename), rm: other.refusing(real.rm) };
});

const { platform } = process;
const pretend = (value: string) => Object.defineProperty(process, 'platform', { value });
const hold = (code: string, milliseconds: number) =>
  Object.assign(other.held, { code, until: performance.now() + milliseconds });

let folder: string;
let settings: string;
let changed: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'busy-'));
  [settings, changed] = [join(folder, 'settings'), join(folder, 'changed')];
  writeFileSync(settings, 'old');
  writeFileSync(changed, 'new');
});

afterEach(() => {
  pretend(platform);
  hold('', 0);
  rmSync(folder, { recursive: true });
});

test('on Windows a rename and a removal wait until the other program lets go', async () => {
  pretend('win32');
  hold('EPERM', 60);
  await rename(changed, settings);
  expect(readFileSync(settings, 'utf8')).toBe('new');
  hold('EACCES', 60);
  renameSync(settings, changed);
  hold('EBUSY', 60);
  await rm(changed);
  writeFileSync(changed, '');
  hold('EBUSY', 60);
  rmSync(changed);
  expect([settings, changed].map(existsSync)).toEqual([false, false]);
});

test('a refusal that lasts is told, elsewhere at once', async () => {
  hold('EPERM', 3_600_000);
  const timeRefusal = async (system: string) => {
    pretend(system);
    const start = performance.now();
    await expect(rename(changed, settings)).rejects.toThrow('EPERM');
    return performance.now() - start;
  };
  expect(await timeRefusal('linux')).toBeLessThan(1_000);
  expect(await timeRefusal('win32')).toBeGreaterThan(1_000);
});
