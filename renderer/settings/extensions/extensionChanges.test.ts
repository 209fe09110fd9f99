/*
 * Checks changes of extensions against a running agent server, so that the entries, permissions
 * and missing keys compared are those the agent itself reports. One server serves all the tests,
 * and the bridge hands its connection to the code under test. What a test leaves in the
 * configuration is therefore seen by the next, which is why the rename cases clean up after
 * themselves.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../../tests/agentServer.ts';
import {
  addConfigExtension,
  type ConfiguredExtension,
  getConfiguredExtensions,
  getMissingExtensionKeys,
  removeConfigExtension,
} from '../../agent/extensions/extensions.ts';
import {
  listTools,
  moveToolPermissions,
  setToolPermissions,
} from '../../agent/extensions/tools.ts';
import { acpNewSession } from '../../agent/session/sessions.ts';
import { loadExtensionsAtStart } from '../../shell/config/builtinExtensions.ts';
import { normalizeExtensionKey } from '../../shell/config/extensionNames.ts';
import { type ExtensionStore, updateExtension } from './extensionChanges.ts';
import { extensionConfigToForm, formToExtensionConfig } from './form/extensionForm.ts';

let server: TestAgentServer;
beforeAll(async () => {
  server = await startAgentServer();
  bridge.getAcpConnectionInfo = async () => server.connectionInfo;
});
afterAll(() => server.stop());

/**
 * Writes straight to the agent in place of the window's configuration. Removing turns the name
 * into its key first, as callers pass a name.
 */
const store: ExtensionStore = {
  addExtension: (_name, config, enabled) => addConfigExtension(config, enabled),
  removeExtension: (name) => removeConfigExtension(normalizeExtensionKey(name)),
  setExtensionEnabled: async () => undefined,
};
/**
 * Fails at the very first step of an update, when the old entry must still be there.
 */
const refusing = { ...store, addExtension: () => Promise.reject(new Error('refused')) };

/**
 * Fills the optional fields too, so that one lost on the way through the form shows up in the
 * comparison.
 */
const before: ConfiguredExtension = {
  type: 'streamable_http',
  name: 'remote',
  uri: 'https://tools.example/mcp',
  env_keys: ['TEAM'],
  headers: { 'X-Team': '${TEAM}' },
  client_id: 'me',
  available_tools: ['search'],
  enabled: false,
};

// The second name differs from 'remote' only in case and a space. Where two names share a key,
// removing the old entry would take the new one with it.
test.each([
  { name: 'far', by: store, left: 'far' },
  { name: 'Re mote', by: store, left: 'Re mote' },
  { name: 'far', by: refusing, left: 'remote' },
])('renamed to $name, $left is left with all it had', async ({ name, by, left }) => {
  await addConfigExtension(before, false);
  // The form holds the timeout as text. Spaces and a fraction must not spoil the conversion,
  // though the resulting number is not compared.
  const after = formToExtensionConfig({ ...extensionConfigToForm(before), name, timeout: ' 1.5 ' });
  // The refusing store makes this reject; what counts is the configuration that is left.
  await updateExtension(by, before, after).catch(() => undefined);
  const { extensions } = await getConfiguredExtensions();
  // Cleans up before the comparison, so that a failing case does not disturb the next one.
  await store.removeExtension(left);
  // Comparing the whole list also catches an old entry that stayed beside the new one.
  expect(extensions.filter(({ bundled }) => !bundled)).toMatchObject([{ ...before, name: left }]);
});

test('a removed extension leaves its restrictions behind, but no leave to run unasked', async () => {
  const { sessionId } = await acpNewSession(server.workingDir);
  await setToolPermissions([
    { toolName: 'developer__shell', permission: 'always_allow' },
    { toolName: 'developer__write', permission: 'never_allow' },
  ]);
  // Without a second name the permissions have nowhere to go, as when an extension is deleted.
  await moveToolPermissions('developer');
  const levels = (await listTools(sessionId)).filter(
    ({ name, permission }) => name.startsWith('developer__') && permission,
  );
  // The tool that was always allowed has lost its level, while the one never allowed keeps it.
  expect(levels).toMatchObject([{ name: 'developer__write', permission: 'never_allow' }]);
});

test('bundled extensions are known as missing exactly when they cannot run', async () => {
  await loadExtensionsAtStart('linux');
  // Three kinds are added: a built-in name expected to be unknown to the agent, a command that
  // does not exist, and 'sh', which does.
  await addConfigExtension({ type: 'builtin', name: 'later' }, true);
  await addConfigExtension({ type: 'stdio', name: 'gone', cmd: 'no-such', bundled: true }, true);
  await addConfigExtension({ type: 'stdio', name: 'here', cmd: 'sh', bundled: true }, true);
  const missing = await getMissingExtensionKeys();
  const asked = ['developer', 'memory', 'later', 'gone', 'here'];
  // Asking for chosen keys keeps other missing extensions out of the result and fixes its order.
  expect(asked.filter((key) => missing.includes(key))).toEqual(['later', 'gone']);
});
