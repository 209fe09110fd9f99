import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { isRunning } from '../../tests/isRunning.ts';
import { JobProcesses, JobTooLarge } from './jobProcess.ts';
import type { TestJobs } from './testing/testJobs.ts';

const folder = mkdtempSync(join(tmpdir(), 'jobs-'));
afterAll(() => rmSync(folder, { recursive: true }));

const program = new URL('testing/testJobs.ts', import.meta.url);
const processes = new JobProcesses<TestJobs>(program);
const { signal } = new AbortController();

/** The process that has begun to turn in circles there. */
async function spinning(name: string): Promise<number> {
  const path = join(folder, name);
  const read = () => (existsSync(path) ? Number(readFileSync(path, 'utf8')) : 0);
  await expect.poll(read).toBeGreaterThan(0);
  return read();
}

test('a process waits for the next job, serves one at a time and knows no secret', async () => {
  vi.stubEnv('SOME_API_KEY', 'secret');
  vi.stubEnv('HTTPS_PROXY', 'http://user:password@proxy');
  const [first, ...names] = await processes.run('ids', [], signal);
  expect(names.join()).not.toMatch(/KEY|PROXY/);
  const both = await Promise.all([1, 2].map(() => processes.run('ids', [], signal)));
  const [second, third] = both.map(([id]) => id);
  expect(second).toBe(first);
  expect(third).not.toBe(first);
});

test.each(['fillBuffers', 'crash'] as const)(
  'a job that does %s ends only its own process, and the next one runs',
  async (name) => {
    await expect(processes.run(name, [], signal)).rejects.toThrow(JobTooLarge);
    expect(await processes.run('ids', [], signal)).not.toEqual([]);
  },
);

test('a process that cannot be started leaves nobody waiting', async () => {
  const missing = new JobProcesses<TestJobs>(program, join(folder, 'no-such-node'));
  await expect(missing.run('ids', [], signal)).rejects.toThrow(JobTooLarge);
});

test('a job that never ends is stopped', async () => {
  const stop = new AbortController();
  const job = processes.run('spin', [join(folder, 'stopped')], stop.signal);
  const id = await spinning('stopped');
  stop.abort();
  await expect(job).rejects.toThrow('aborted');
  expect(isRunning(id)).toBe(false);
});

test('a job that never ends goes with a parent that is killed', async () => {
  const script = `
    const { JobProcesses } = await import(${JSON.stringify(new URL('jobProcess.ts', import.meta.url))});
    const processes = new JobProcesses(new URL(${JSON.stringify(program)}));
    processes.run('spin', [${JSON.stringify(join(folder, 'left'))}], new AbortController().signal);`;
  const parent = spawn(process.execPath, ['--input-type=module', '-e', script]);
  const id = await spinning('left');
  parent.kill('SIGKILL');
  await expect.poll(() => isRunning(id)).toBe(false);
});
