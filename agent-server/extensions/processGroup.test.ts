/*
 * Tests the ending of process groups that a killed server left behind, and the pipes used for
 * output. The first tests start a real shell command, write a note about it by hand and see
 * whether the clean-up ends it. The last one starts many commands together and counts open files.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { isRunning } from '../../tests/isRunning.ts';
import { endOrphanedGroups, spawnGroup } from './processGroup.ts';

const HOUR_MS = 3_600_000;
/**
 * `exec` keeps the process id, so the printed number is that of the sleeping program.
 */
const running = 'echo $$; exec sleep 60';

test.each([
  ['a command of a dead server is ended', running, 'dead', 0, false],
  ['so is what an ended command left behind', 'sleep 60 & echo $!', 'dead', 0, false],
  ['a command of a living server stays', running, 'living', 0, true],
  ['a program that got the id of a noted one stays', running, 'dead', HOUR_MS, true],
])('%s', async (_name, command, state, ageMs, stays) => {
  const root = mkdtempSync(join(tmpdir(), 'groups-'));
  const started = Date.now() - ageMs;
  // `detached` makes the shell lead a new group, so its id is also the group's id, even after the
  // shell has ended.
  const child = spawn('sh', ['-c', command], { detached: true });
  const pid = Number(String(await once(child.stdout, 'data')));
  onTestFinished(() => {
    if (isRunning(pid)) process.kill(pid);
    rmSync(root, { recursive: true });
  });
  // `spawnSync` returns after the program has ended, so this id belongs to a server that is gone.
  const server = state === 'dead' ? spawnSync('true').pid : process.pid;
  // In the last case the note is an hour older than the process, which therefore can't be the one
  // noted.
  const note = { server, group: child.pid, started, seen: Date.now() - ageMs };
  mkdirSync(join(root, 'running'));
  writeFileSync(join(root, 'running', 'note.json'), JSON.stringify(note));

  await endOrphanedGroups(root);
  await expect.poll(() => isRunning(pid)).toBe(stays);
  // A dead server's note goes even where the process is spared.
  expect(readdirSync(join(root, 'running'))).toHaveLength(state === 'dead' ? 0 : 1);
});

test.runIf(process.platform === 'linux')('many commands at once leave few files open', async () => {
  const countOpen = () => readdirSync('/proc/self/fd').length;
  const before = countOpen();
  const run = async () => {
    const { stdout, stderr } = await spawnGroup('sh', ['-c', 'echo Hi'], tmpdir(), process.env);
    return (await Promise.all([text(stdout), text(stderr)])).join('');
  };
  expect(new Set(await Promise.all(Array.from({ length: 20 }, run)))).toEqual(new Set(['Hi\n']));
  // Twenty commands take 40 pipes. If each command made its own batch of 16, with two files per
  // pipe, 640 would be opened.
  expect(countOpen() - before).toBeLessThan(100);
});
