/*
 * Runs real Node processes to check that whole process trees end and that failures carry the right
 * reason. `parent` yields a script that starts a child and prints its pid, so a test can follow
 * both generations with `isAlive`. The signals go to process groups and the check uses `ps`, so
 * these tests suit Unix-like systems.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { endProcessTree, livingProcesses, runProcess, startProcess } from './childProcesses.ts';

/** An ended process that nobody has asked about yet still has an entry, marked Z. */
const isAlive = (pid: number) => {
  // `stat=` prints the state without a header, so an unknown pid leaves the output empty.
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' });
  return stdout.trim() !== '' && !stdout.startsWith('Z');
};

/** A program that starts another one, names it, and stays. */
const parent = (deaf: boolean) => `
  ${deaf ? "process.on('SIGTERM', () => {});" : ''}
  const child = require('node:child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
  console.log(child.pid);
  setInterval(() => {}, 1000);`;

test.each([{ deaf: false }, { deaf: true }])(
  'ending a process takes its children with it ($deaf)',
  async ({ deaf }) => {
    const started = startProcess(process.execPath, ['-e', parent(deaf)], { stdio: 'pipe' });
    // Once the pid arrives, the SIGTERM handler is in place and the child is running; ending the
    // tree earlier would prove nothing.
    const [line] = (await once(started.stdout!, 'data')) as [Buffer];
    await endProcessTree(started, { graceMs: 200 });
    const pids = [started.pid!, Number(line.toString())];
    // Polled because `endProcessTree` waits for the exit of the parent only; its child may take a
    // moment longer to vanish.
    await expect.poll(() => pids.map(isAlive)).toEqual([false, false]);
    expect(livingProcesses()).toEqual(new Set());
  },
);

test('nothing outlives the process that started it', async () => {
  const library = new URL('childProcesses.ts', import.meta.url).href;
  // The clean-up hangs on the `exit` event of the process that loaded the library, so a separate
  // one has to play the core and quit.
  const core = spawn(process.execPath, [
    '--input-type=module',
    '-e',
    `import { startProcess } from ${JSON.stringify(library)};
     const child = startProcess(process.execPath, ['-e', ${JSON.stringify(parent(true))}]);
     child.stdout.once('data', (pid) => {
       console.log(child.pid, String(pid).trim());
       process.exit(0);
     });`,
  ]);
  let output = '';
  core.stdout.on('data', (text: Buffer) => (output += text.toString()));
  // `close` comes after the output has ended, whereas `exit` could come before both pids were
  // read.
  await once(core, 'close');
  const pids = output.trim().split(' ').map(Number);
  await expect.poll(() => pids.map(isAlive)).toEqual([false, false]);
});

test.each([
  { script: 'setInterval(() => {}, 1000)', options: { timeoutMs: 200 }, reason: 'timeout' },
  {
    script: "setInterval(() => process.stdout.write('x'.repeat(5000)), 1)",
    options: { maxOutputBytes: 10_000 },
    reason: 'output',
  },
  { script: "console.error('no'); process.exit(3)", options: {}, reason: 'exit' },
])('a program that goes wrong is reported: $reason', async ({ script, options, reason }) => {
  const run = runProcess(process.execPath, ['-e', script], options);
  await expect(run).rejects.toMatchObject({ name: 'ProcessError', reason });
});

test('a program that cannot be started rejects', async () => {
  await expect(runProcess('no-such-program', [])).rejects.toMatchObject({ code: 'ENOENT' });
  // A failed start leaves no pid, and the `error` listener then drops the entry, since no `exit`
  // would follow.
  expect(livingProcesses()).toEqual(new Set());
});
