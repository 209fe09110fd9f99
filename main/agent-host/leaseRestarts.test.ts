/*
 * Checks how many attempts and pauses a lease spends on a lost agent server when each restart
 * fails, recording the pauses instead of waiting for them.
 */
import { ChildProcess } from 'node:child_process';
import { expect, test, vi } from 'vitest';
import { backendLostMessage } from '../../shared/backendLost.ts';
import { BackendLeaseManager } from './leases.ts';

/**
 * Mocks are moved above the imports, so the array their factory uses has to be hoisted too.
 */
const pauses = vi.hoisted((): number[] => []);
vi.mock('node:timers/promises', () => ({
  setTimeout: async (delay: number) => void pauses.push(delay),
}));

test('a lost agent server is tried five times, and again when the user asks again', async () => {
  const leases = new BackendLeaseManager({ error: () => {} });
  const cleanup = vi.fn(() => Promise.reject(new Error('already gone')));
  const restart = vi.fn(() => Promise.reject(new Error('no room')));
  const handle = {
    acpUrl: 'wss://127.0.0.1:1/acp',
    workingDir: '/',
    process: new ChildProcess(),
    certFingerprint: null,
    cleanup,
    // The process object never emits an exit, so the lease learns of the loss from this answer
    // when it is created.
    hasExited: () => true,
    getExitDetails: () => ({ code: 1, signal: null }),
  };
  leases.attachWindow(1, leases.create(handle, 'secret', restart));
  for (const attempts of [5, 10]) {
    const failure = await leases.ensureAcpConnectionInfo(1).catch((error: unknown) => error);
    expect(failure).toEqual(new Error(backendLostMessage, { cause: new Error('no room') }));
    expect(restart).toHaveBeenCalledTimes(attempts);
  }
  // Four pauses for five attempts, because the first attempt of a round does not wait.
  expect(pauses).toEqual([500, 1000, 2000, 4000, 500, 1000, 2000, 4000]);
  // The failed cleanup neither stops the restarts nor is repeated in the second round.
  expect(cleanup).toHaveBeenCalledTimes(1);
});
