/*
 * Plays window starts against a configuration held in a map, so no agent is needed. A start first
 * prunes what the platform does not offer, then syncs what was kept, and reports the names that
 * were written. The tests chain such starts on one configuration to see what a later start finds
 * of an earlier one.
 */
import '../../tests/window.ts';
import { expect, test } from 'vitest';
import type { ConfiguredExtension, ExtensionConfig } from '../agent/extensions.ts';
import {
  builtinExtensions,
  pruneUnavailableBundledExtensions,
  syncBuiltinExtensions,
} from './builtinExtensions.ts';

type Platform = 'darwin' | 'win32' | 'linux';

/** The agent's configuration, which replaces an extension of the same name. */
function createConfiguration(entries: readonly ConfiguredExtension[]) {
  // Keyed by name, so a second write under a name replaces the first.
  const stored = new Map(entries.map((entry) => [entry.name, entry]));
  return {
    find: (name: string) => stored.get(name),
    start: async (platform: Platform) => {
      const writes: string[] = [];
      // The spread hands over a copy of the list, so deleting from the map does not disturb the
      // loop that prunes it.
      const kept = await pruneUnavailableBundledExtensions(
        [...stored.values()],
        async (key) => void stored.delete(key),
        platform,
      );
      // Counts additions and replacements; what pruning deletes is not in `writes`.
      const add = async (name: string, config: ExtensionConfig, enabled: boolean) => {
        writes.push(name);
        stored.set(name, { ...config, enabled, configKey: name });
      };
      await syncBuiltinExtensions(kept, add, platform);
      return writes;
    },
  };
}

test('a fresh configuration gets every built-in once; the next start writes nothing', async () => {
  const configuration = createConfiguration([]);
  // `toEqual` also compares the order, so the built-ins must be written in the order of their
  // table, with none left out on Windows.
  expect(await configuration.start('win32')).toEqual(builtinExtensions.map(({ id }) => id));
  expect(await configuration.start('win32')).toEqual([]);
  expect(configuration.find('orvane-browser')).toMatchObject({
    cmd: 'orvane-playwright.cmd',
    args: ['--browser', 'msedge'],
    enabled: true,
  });
  expect(configuration.find('tutorial')).toMatchObject({ timeout: 300, enabled: false });
});

test('a configuration that moves to macOS and back is repaired each time', async () => {
  const configuration = createConfiguration([]);
  await configuration.start('win32');
  await configuration.start('darwin');
  expect(configuration.find('orvane-knowledge')).toMatchObject({ cmd: 'orvane-knowledge' });
  // Gone from the map, not just switched off, so the start on Windows below has to add it anew.
  expect(configuration.find('orvane-desktop')).toBeUndefined();
  await configuration.start('win32');
  expect(configuration.find('orvane-knowledge')).toMatchObject({ cmd: 'orvane-knowledge.cmd' });
  expect(configuration.find('orvane-desktop')).toMatchObject({ enabled: true });
});

test('what the user made stays in force', async () => {
  // No `configKey` here: the key has to be worked out from the name.
  const launcher = { type: 'stdio', bundled: true, enabled: true } as const;
  const configuration = createConfiguration([
    { type: 'builtin', name: 'memory', enabled: false },
    { ...launcher, name: 'orvane-knowledge', cmd: '/opt/mine' },
    { ...launcher, name: 'orvane-search', cmd: 'orvane-search.cmd', timeout: 60 },
  ]);
  await configuration.start('win32');
  // `bundled` shows that the entry was replaced by the built-in one, while the user's `enabled:
  // false` outlived the change.
  expect(configuration.find('memory')).toMatchObject({ bundled: true, enabled: false });
  expect(configuration.find('orvane-knowledge')).toMatchObject({ cmd: '/opt/mine' });
  expect(configuration.find('orvane-search')).toMatchObject({
    timeout: 120,
    env_keys: ['ORVANE_CHANNELS_BRIDGE'],
  });
});
