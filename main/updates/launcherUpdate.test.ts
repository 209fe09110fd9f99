/*
 * Runs the launcher checks against a temporary folder in which a small generated script takes the
 * part of `update.cjs`. The tests of the checks write such a script, let `LauncherUpdates` run it,
 * and compare both the returned state and the `calls` file, which records the arguments of each
 * run. Order matters inside a test, since notes and staged folders stay on disk from one run to
 * the next. The trigger test needs no script and moves a fake clock instead.
 */
import {
  copyFileSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { rmSync } from '../../agent-server/config/busyFiles.ts';
import { createUpdateTrigger, type LauncherLayout, LauncherUpdates } from './launcherUpdate.ts';

let folder: string;
let layout: LauncherLayout;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-launcher-'));
  const resources = join(folder, 'v1.9.3', 'resources');
  mkdirSync(join(resources, 'bin', 'orvane-node'), { recursive: true });
  // Windows lets only administrators make links.
  const place = process.platform === 'win32' ? copyFileSync : symlinkSync;
  // The binary that runs the tests serves as the runtime, under the exact path that `runScript`
  // builds; so it is called `node.exe` on every system.
  place(process.execPath, join(resources, 'bin', 'orvane-node', 'node.exe'));
  layout = {
    launcherDirectory: folder,
    versionDirectory: join(folder, 'v1.9.3'),
    resources,
    version: '1.9.3',
  };
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

/** The script notes how it was called, then does what `code` says in the launcher's folder. */
function writeScript(code: string): void {
  // The script's own arguments begin at index 2 with the version folder. Slicing from 3 leaves the
  // version and any flag, so a plain run notes `1.9.3`.
  const source = `const fs = require('fs');
fs.appendFileSync('calls', process.argv.slice(3).join(' ') + '\\n');
${code}`;
  writeFileSync(join(layout.resources, 'update.cjs'), source);
}
/**
 * Lays down both things that `findStaged` asks for: the note and the executable in the folder it
 * names.
 */
const stage = (version: string) =>
  `fs.mkdirSync('${version}', { recursive: true }); fs.writeFileSync('${version}/Orvane.exe', ''); fs.writeFileSync('pending', '${version}');`;
const calls = () => readFileSync(join(folder, 'calls'), 'utf8').trim().split('\n');

test('a staged version is told once, and later runs only tidy up', async () => {
  const told: (string | null)[] = [];
  const updates = new LauncherUpdates(layout, '1.9.3', (version) => told.push(version));
  writeScript(stage('v1.10.0'));
  const ready = { state: 'ready', version: '1.10.0' };
  // Two overlapping runs share one flight, hence the single line in `calls`.
  expect(await Promise.all([updates.run(), updates.run()])).toEqual([ready, ready]);
  expect(calls()).toEqual(['1.9.3']);
  // `pending` now names 1.10.0, so the script gets the flag. `readyVersion` already holds that
  // version, so nothing is announced again.
  expect(await updates.run()).toEqual(ready);
  expect(calls()).toEqual(['1.9.3', '1.9.3 --cleanup-only']);
  expect(told).toEqual(['1.10.0']);
  await updates.acknowledgeStart();
  expect(readdirSync(folder)).toContain(`ready-${process.pid}`);
});

// A log that ends in ` unchanged` marks a finished run. A rejected v2.0.0 is newer than 1.9.3 and
// means a rollback, v1.0.0 is older and does not. A `pending` note without its folder, or one with
// two numbers such as `v1.2`, stages nothing.
test.each([
  ["fs.writeFileSync('update.log', 'all unchanged\\n')", 'current'],
  [
    "fs.writeFileSync('update.log', 'all unchanged'); fs.writeFileSync('rejected', 'v2.0.0')",
    'rollback',
  ],
  [
    "fs.writeFileSync('update.log', 'all unchanged'); fs.writeFileSync('rejected', 'v1.0.0')",
    'current',
  ],
  [
    "fs.writeFileSync('update.log', 'all unchanged'); fs.writeFileSync('pending', 'v2.0.0')",
    'current',
  ],
  [`fs.writeFileSync('update.log', 'all unchanged'); ${stage('v1.2')}`, 'current'],
])('%s means %s', async (code, state) => {
  writeScript(code);
  const updates = new LauncherUpdates(layout, '1.9.3', () => undefined);
  expect(await updates.run()).toEqual({ state, version: '1.9.3' });
});

test('a run that breaks off is a failure, and outside a launcher nothing runs', async () => {
  const updates = new LauncherUpdates(layout, '1.9.3', () => undefined);
  writeScript("fs.writeFileSync('update.log', 'half')");
  await expect(updates.run()).rejects.toThrow('Update did not finish');
  writeScript('process.exit(3)');
  await expect(updates.run()).rejects.toThrow();
  cpSync(join(folder, 'calls'), join(folder, 'before'));
  const none = new LauncherUpdates(undefined, '1.9.3', () => undefined);
  expect(await none.run()).toEqual({ state: 'unavailable', version: '1.9.3' });
  // One line for each of the two failed runs; the run without a layout added none.
  expect(calls()).toHaveLength(2);
});

test('checks come soon after the start, then now and then or when the user returns', () => {
  vi.useFakeTimers();
  const run = vi.fn();
  const trigger = createUpdateTrigger(run);
  vi.advanceTimersByTime(15_000);
  expect(run).toHaveBeenCalledTimes(1);
  // A focus 60 s after the check falls within the 120 s of quiet. Another 60 s makes exactly 120,
  // which is enough.
  vi.advanceTimersByTime(60_000);
  trigger.focus();
  expect(run).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(60_000);
  trigger.focus();
  expect(run).toHaveBeenCalledTimes(2);
  trigger.stop();
  vi.advanceTimersByTime(3_600_000);
  expect(run).toHaveBeenCalledTimes(2);
});
