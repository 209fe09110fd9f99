import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { livingProcesses } from '../lib/childProcesses.ts';
import { appendPathEntry, cleanWindowsPath, readLoginShellPath } from './shellPath.ts';

const folder = mkdtempSync(join(tmpdir(), 'shell-path-'));
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test.each([
  ['greets the user first', 'echo Welcome; echo "  /opt/tools:/bin "', '/opt/tools:/bin'],
  ['leaves something running', 'sleep 20 & echo /bin', '/bin'],
  ['fails', 'echo /bin; exit 1', null],
  ['says nothing', '', null],
  ['never ends', 'echo /bin; sleep 600', null],
  ['is asked as a login shell', 'echo "$@"', '-l -i -c printenv PATH'],
  ['has no keys to read', 'echo "keys:$OPENAI_API_KEY"', 'keys:'],
])('a login shell that %s', async (_case, script, path) => {
  const shell = join(folder, 'shell');
  writeFileSync(shell, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv('SHELL', shell);
  vi.stubEnv('OPENAI_API_KEY', 'sk-1234');
  expect(await readLoginShellPath({ error: () => {} })).toBe(path);
  await expect.poll(() => livingProcesses().size).toBe(0);
});

test('a login shell that cannot be started is reported', async () => {
  vi.stubEnv('SHELL', join(folder, 'missing'));
  const error = vi.fn();
  expect(await readLoginShellPath({ error })).toBeNull();
  expect(error).toHaveBeenCalledTimes(1);
});

const bin = String.raw`C:\Orvane\v1.3.0\resources\bin`;
test.each([
  {
    path: String.raw`C:\Orvane\v1.2.0\resources\bin;C:\Windows;"c:\orvane\BASE\resources\bin\";${bin};D:\x`,
    cleaned: String.raw`C:\Windows;D:\x;${bin}`,
  },
  {
    path: String.raw`C:\Other\v1.2.0\resources\bin;C:\Orvane\v1.2.0\bin;C:\Orvane\v1\resources\bin`,
    cleaned: String.raw`C:\Other\v1.2.0\resources\bin;C:\Orvane\v1.2.0\bin;C:\Orvane\v1\resources\bin;${bin}`,
  },
  { path: '', cleaned: bin },
])('the search path $path holds only the tools of this version', ({ path, cleaned }) => {
  expect(cleanWindowsPath(path, bin)).toBe(cleaned);
});

test('an entry already on the search path is not added again', () => {
  const other = String.raw`D:\Portable\resources\bin`;
  const path = String.raw`C:\Windows;;d:\portable\RESOURCES\bin`;
  expect(cleanWindowsPath(path, other)).toBe(path);
  expect(appendPathEntry('a;;b', 'c')).toBe('a;b;c');
});
