import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, vi } from 'vitest';
import { rmSync } from '../../../agent-server/config/busyFiles.ts';
import { buildExecutable } from '../../../tools/buildExecutable.ts';
import type { FakeAgentBehaviour } from './fakeAgent.ts';

/** Puts the tests' own agent server where a program is expected; answers its path. */
export function writeFakeAgent(folder: string): string {
  const program = new URL('fakeAgent.ts', import.meta.url);
  if (process.platform === 'win32') {
    const script = join(folder, 'nimbrel.cjs');
    writeFileSync(script, `import(${JSON.stringify(program.href)});`);
    const executable = join(folder, 'nimbrel.exe');
    buildExecutable(script, executable);
    return executable;
  }
  const binary = join(folder, 'nimbrel');
  writeFileSync(
    binary,
    `#!/bin/sh\nexec '${process.execPath}' '${fileURLToPath(program)}' "$@"\n`,
    {
      mode: 0o755,
    },
  );
  return binary;
}

/** Makes the core start a small program of the tests as its agent server. Answers an empty folder. */
export function useFakeAgent(): {
  folder: string;
  behave: (behaviour: FakeAgentBehaviour) => void;
} {
  const folder = mkdtempSync(join(tmpdir(), 'agent-host-'));
  vi.stubEnv('NIMBREL_BINARY', writeFakeAgent(folder));
  afterAll(() => {
    vi.unstubAllEnvs();
    // A browser that has just ended may still write its profile there.
    rmSync(folder, { recursive: true, maxRetries: 20, retryDelay: 100 });
  });
  return { folder, behave: (behaviour) => vi.stubEnv('FAKE_AGENT', JSON.stringify(behaviour)) };
}
