/*
 * Runs the start of a window against a test agent server, so the entries make the whole way
 * through the client and back. The server is shared by the tests, and its extensions are cleared
 * before each one. `startWindow` then stands for one start on a chosen platform and counts what it
 * wrote. Several starts in one test show what the stored configuration does to the next start.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openers } from '../../../agent-server/extensions/ownExtensions.ts';
import { ownExtensionNames } from '../../../shared/ownExtensions.ts';
import { startAgentServer, type TestAgentServer } from '../../../tests/agentServer.ts';
import { getAcpClient } from '../../agent/connection/acpConnection.ts';
import {
  addConfigExtension,
  getConfiguredExtensions,
  removeConfigExtension,
} from '../../agent/extensions/extensions.ts';
import { builtinExtensions, type getPlatform, loadExtensionsAtStart } from './builtinExtensions.ts';

let server: TestAgentServer;
/** What the agent adds by itself. */
let ofTheAgent: Awaited<ReturnType<typeof getConfiguredExtensions>>['extensions'];

beforeAll(async () => {
  server = await startAgentServer();
  // Has to be in place before the first call that connects, which is the next line.
  bridge.getAcpConnectionInfo = async () => server.connectionInfo;
  // Read before `beforeEach` has cleared anything; later the agent's own entries can no longer be
  // listed.
  ofTheAgent = (await getConfiguredExtensions()).extensions;
});
afterAll(() => server.stop());
beforeEach(async () => {
  // One server serves all tests, so entries left by one test would otherwise count in the next.
  for (const { name, configKey } of (await getConfiguredExtensions()).extensions) {
    await removeConfigExtension(configKey ?? name);
  }
});

/** What a window finds when it has started, and how many entries it wrote on the way. */
async function startWindow(platform: ReturnType<typeof getPlatform>) {
  // The spy lets the requests through, so the agent still stores what is sent.
  const request = vi.spyOn((await getAcpClient()).connection.agent, 'request');
  const { extensions } = await loadExtensionsAtStart(platform);
  // Whatever is not a listing counts as a write, removals included, so a start that prunes an
  // entry does not come out as 0.
  const writes = request.mock.calls.filter(([method]) => !method.endsWith('/list')).length;
  // Left in place, the spy would carry its calls over into the count of the next start.
  request.mockRestore();
  return {
    writes,
    extensions,
    find: (name: string) => extensions.find((entry) => entry.name === name),
  };
}

test('a fresh configuration gets every built-in once; the next start writes nothing', async () => {
  const first = await startWindow('win32');
  // Collects the ids that are missing, so a failure names them.
  expect(builtinExtensions.filter(({ id }) => !first.find(id))).toEqual([]);
  expect(first.find('orvane-browser')).toMatchObject({
    cmd: 'orvane-playwright.cmd',
    args: ['--browser', 'msedge'],
    enabled: true,
  });
  expect(first.find('tutorial')).toMatchObject({ timeout: 300, enabled: false });
  // The second start finds every entry bundled and with the right command, which leaves nothing to
  // repair or add.
  expect((await startWindow('win32')).writes).toBe(0);
});

test('whatever runs inside the agent can be switched on, and its tools count as our own', async () => {
  // The agent's own entries were cleared before the test, so they are joined from the copy taken
  // at the beginning.
  const extensions = [...ofTheAgent, ...(await startWindow('win32')).extensions];
  // A launcher goes by its command, not its name: `orvane-browser` counts as `orvane-playwright`,
  // from `orvane-playwright.cmd`.
  const reached = new Set(
    extensions.map((entry) => ('cmd' in entry ? entry.cmd.replace('.cmd', '') : entry.name)),
  );
  // A workflow brings its own extension along.
  expect([...openers.keys()].filter((name) => !reached.has(name))).toEqual(['recipe']);
  expect(extensions.filter(({ name }) => !ownExtensionNames.has(name))).toEqual([]);
});

test('a built-in that was removed is back at the next start', async () => {
  await startWindow('linux');
  await removeConfigExtension('memory');
  const next = await startWindow('linux');
  // One write, for the missing entry alone. It comes back switched on because its row says so;
  // nothing remembers the removal.
  expect([next.writes, next.find('memory')?.enabled]).toEqual([1, true]);
});

test('a configuration that moves to macOS and back is repaired each time', async () => {
  await startWindow('win32');
  const mac = await startWindow('darwin');
  expect(mac.find('orvane-knowledge')).toMatchObject({ cmd: 'orvane-knowledge' });
  // Removed from the configuration on macOS. The Windows start below adds it as new, with
  // `enabled` from its row.
  expect(mac.find('orvane-desktop')).toBeUndefined();
  const windows = await startWindow('win32');
  expect(windows.find('orvane-knowledge')).toMatchObject({ cmd: 'orvane-knowledge.cmd' });
  expect(windows.find('orvane-desktop')).toMatchObject({ enabled: true });
});

test('what the user made stays in force', async () => {
  // `bundled` makes the start look at these launchers at all; stdio entries without it are never
  // repaired.
  const launcher = { type: 'stdio', bundled: true } as const;
  // Not marked as bundled, so the built-in entry takes its place but stays off.
  await addConfigExtension({ type: 'builtin', name: 'memory' }, false);
  await addConfigExtension({ ...launcher, name: 'orvane-knowledge', cmd: '/opt/mine' }, true);
  await addConfigExtension(
    { ...launcher, name: 'orvane-search', cmd: 'orvane-search.cmd', timeout: 60 },
    true,
  );
  const { find } = await startWindow('win32');
  expect(find('memory')).toMatchObject({ bundled: true, enabled: false });
  // Neither the Windows nor the macOS form of the launcher, hence taken for the user's own command
  // and left alone.
  expect(find('orvane-knowledge')).toMatchObject({ cmd: '/opt/mine' });
  // Two repairs in one write: the timeout rises from 60 to 120, and the missing variable is added.
  expect(find('orvane-search')).toMatchObject({
    timeout: 120,
    env_keys: ['ORVANE_CHANNELS_BRIDGE'],
  });
});
