/*
 * Tests leases against real child processes of a fake agent, so that the count of living processes
 * shows whether a server was left behind. Most cases start from a lease whose server was killed,
 * then ask for the connection while windows close or the program quits. How the fake agent behaves
 * is set before the start it is meant for.
 */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { endAllProcesses, livingProcesses } from '../lib/childProcesses.ts';
import { startAgentServer } from './agentServer.ts';
import { backendLostMessage } from '../../shared/backendLost.ts';
import { BackendLeaseManager } from './leases.ts';
import { useFakeAgent } from './testing/useFakeAgent.ts';

const { folder, behave } = useFakeAgent();
const error = vi.fn();

/**
 * Wraps the real start in a mock, so that a test can count the starts.
 */
const startServer = vi.fn(() =>
  startAgentServer({
    serverSecret: 'secret',
    dir: folder,
    tls: true,
    loginShellPath: null,
    isPackaged: false,
    logger: { info: () => {}, error: () => {} },
  }),
);

afterEach(async () => {
  // Comes before the mocks are cleared, since a server that ends here may still log an error that
  // would count in the next test.
  await endAllProcesses();
  vi.clearAllMocks();
});

/** A lease held by the given windows whose server has just been killed. */
async function loseServer(...windowIds: number[]): Promise<BackendLeaseManager> {
  behave({});
  const leases = new BackendLeaseManager({ error });
  const server = await startServer();
  const lease = leases.create(server, 'secret', startServer);
  for (const id of windowIds) leases.attachWindow(id, lease);
  // Listens before the kill, so the exit cannot be missed. The lease added its own listener
  // earlier and has therefore noted the exit by the time this wait ends.
  const exit = once(server.process, 'exit');
  server.process.kill('SIGKILL');
  await exit;
  // Takes the first start out of the count, which leaves only restarts.
  startServer.mockClear();
  return leases;
}

test('two windows that lost their agent server get one new server', async () => {
  const leases = await loseServer(1, 2);
  const before = leases.get(1)?.acpUrl;
  // Asked together, all three calls find the dead server and have to share one restart.
  const [one, two, secret] = await Promise.all([
    leases.ensureAcpConnectionInfo(1),
    leases.ensureAcpConnectionInfo(2),
    leases.ensureSecretKey(2),
  ]);
  // One entry for the lost server, not one for each window.
  expect(error.mock.calls).toEqual([
    [
      'Nimbrel ACP server exited unexpectedly',
      { code: null, signal: 'SIGKILL', windowIds: [1, 2] },
    ],
  ]);
  expect(one).toEqual(two);
  expect(one?.acpUrl).not.toBe(before);
  expect([secret, livingProcesses().size, leases.activeLeaseCount()]).toEqual(['secret', 1, 1]);

  await leases.releaseWindow(1);
  // The second window still uses the server, so it must outlive the first.
  expect(livingProcesses().size).toBe(1);
  await leases.releaseWindow(2);
  expect([livingProcesses().size, leases.activeLeaseCount()]).toEqual([0, 0]);
});

test('a window that closes while its new server starts leaves no server behind', async () => {
  const leases = await loseServer(1);
  const go = join(folder, 'go');
  behave({ waitsForFile: go });
  const asked = leases.ensureAcpConnectionInfo(1);
  // Waits until the new process exists, so that the window closes during the start and not before
  // it.
  await expect.poll(() => livingProcesses().size).toBe(1);
  await leases.releaseWindow(1);
  writeFileSync(go, '');
  // The start succeeds but finds no window to move to, so the new server is ended before this call
  // answers null.
  expect(await asked).toBeNull();
  expect(livingProcesses().size).toBe(0);
});

test('quitting ends a server that is just being started again, and starts no other', async () => {
  const leases = await loseServer(1);
  // Longer than the test runs, so this start can end only by being stopped.
  behave({ startsAfterMs: 600_000 });
  const asked = leases.ensureAcpConnectionInfo(1);
  // Attached before the quit, so that the rejection is already handled when it comes.
  const outcome = expect(asked).rejects.toThrow(backendLostMessage);
  await expect.poll(() => livingProcesses().size).toBe(1);
  // Drops the windows first. When the process is ended next, the failed start looks for a window
  // before it tries again, finds none and gives up after one call.
  await leases.cleanupAll();
  await endAllProcesses();
  await outcome;
  expect([startServer.mock.calls.length, livingProcesses().size]).toEqual([1, 0]);
});

test('a page that asks before its agent server runs waits for it', async () => {
  behave({});
  const leases = new BackendLeaseManager({ error });
  const attached = startServer().then((server) =>
    leases.attachWindow(1, leases.create(server, 'secret', startServer)),
  );
  leases.expectLease(1, attached);
  const info = await leases.ensureAcpConnectionInfo(1);
  expect(info).toEqual({ acpUrl: leases.get(1)?.acpUrl, isManagedBackend: true });

  // A start that fails counts as no lease: the page gets null, not the error.
  leases.expectLease(2, Promise.reject(new Error('no server')));
  expect(await leases.ensureAcpConnectionInfo(2)).toBeNull();
});
