import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findLeft } from './leftPrograms.ts';

/** The part of a Windows program that tells whether it has windows. */
function program(folder: string, name: string, subsystem: number): string {
  const bytes = Buffer.alloc(512);
  bytes.writeUInt32LE(128, 0x3c);
  bytes.writeUInt16LE(subsystem, 128 + 0x5c);
  writeFileSync(join(folder, name), bytes);
  return join(folder, name);
}

test('what a command left running on Windows is known by ids and times', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [node, word] = [program(folder, 'node.exe', 3), program(folder, 'winword.exe', 2)];
  const listed = (pid: number, parent: number, started: number, path = node) => {
    return { pid, parent, group: pid, started, path };
  };
  const processes = [
    listed(4, 8, 15),
    listed(12, 4, 16),
    listed(16, 12, 17),
    // Opened for the user, with what belongs to it.
    listed(20, 8, 15, word),
    listed(24, 20, 16),
    // The parents of these only had, or got, one of these ids.
    listed(28, 8, 9),
    listed(32, 8, 21),
    listed(36, 12, 11),
    // Nothing is known of its file.
    listed(40, 8, 15, ''),
  ];
  const command = { pid: 8, started: 10, ended: 20 };
  const pids = async (of: Parameters<typeof findLeft>[0], among = processes) =>
    (await findLeft(of, among)).map(({ pid }) => pid);
  expect(await pids(command)).toEqual([4, 12, 16]);

  // Later those between are gone, and one id is in use again.
  const left = await findLeft(command, processes);
  const later = [listed(4, 100, 50), listed(16, 12, 17), listed(44, 16, 60)];
  expect(await pids({ ...command, left }, later)).toEqual([16, 44]);
});
