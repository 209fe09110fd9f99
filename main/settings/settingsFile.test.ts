import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { appSettingsDefaults, defaultKeyboardShortcuts } from '../../shared/settings.ts';
import { SettingsFile, type SecretBox } from './settingsFile.ts';

const reversed = (text: string) => text.split('').toReversed().join('');
const safe: SecretBox = { seal: reversed, open: reversed };
const unsafe: SecretBox = { seal: () => undefined, open: () => undefined };

function settingsWith(content?: string, secrets = safe) {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'));
  const path = join(folder, 'settings.json');
  if (content !== undefined) writeFileSync(path, content);
  return { folder, path, file: new SettingsFile(path, secrets) };
}

test('the file is whole whenever the program is killed while it writes', async () => {
  const library = new URL('settingsFile.ts', import.meta.url).href;
  const killAfter = async (milliseconds: number) => {
    const { path } = settingsWith();
    const core = spawn(process.execPath, [
      '--input-type=module',
      '-e',
      `import { SettingsFile } from ${JSON.stringify(library)};
       const file = new SettingsFile(${JSON.stringify(path)}, { seal() {}, open() {} });
       file.update((settings) => { settings.seenAnnouncementIds = Array(20_000).fill('first'); });
       console.log('started');
       for (let n = 0; ; n += 1)
         file.update((settings) => { settings.seenAnnouncementIds = Array(20_000).fill('id' + n); });`,
    ]);
    await once(core.stdout, 'data');
    await sleep(milliseconds);
    core.kill('SIGKILL');
    await once(core, 'close');
    const { seenAnnouncementIds } = JSON.parse(readFileSync(path, 'utf8'));
    expect([seenAnnouncementIds.length, new Set(seenAnnouncementIds).size]).toEqual([20_000, 1]);
  };
  await Promise.all([20, 27, 34, 41, 48, 55, 62, 69].map(killAfter));
});

test('a file that is not understood gives the defaults and is kept aside by the next write', () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const broken = '{ "theme": "light", "language": "fr",, }';
  const { file, folder } = settingsWith(broken);
  expect(file.read()).toEqual(appSettingsDefaults);
  file.update((settings) => {
    settings.showPricing = false;
  });
  expect(file.read()).toEqual({ ...appSettingsDefaults, showPricing: false });
  const aside = readdirSync(folder).find((name) => name.includes('unreadable'));
  expect(readFileSync(join(folder, aside!), 'utf8')).toBe(broken);
});

test('unknown keys stay and partial groups are completed', () => {
  const { file, path } = settingsWith('{ "mine": 1, "keyboardShortcuts": { "newChat": "" } }');
  file.update((settings) => {
    settings.theme = 'aura';
  });
  const stored = JSON.parse(readFileSync(path, 'utf8'));
  expect(stored).toMatchObject({
    mine: 1,
    theme: 'aura',
    showDockIcon: true,
    keyboardShortcuts: { ...defaultKeyboardShortcuts, newChat: '' },
  });
});

test('the secret of an external backend never stands in the file in the clear', () => {
  const plain = '{ "externalNimbreld": { "enabled": true, "url": "u", "secret": "abc123" } }';
  const { file, path } = settingsWith(plain);
  expect(file.read().externalNimbreld.secret).toBe('abc123');
  file.update((settings) => {
    settings.theme = 'light';
  });
  expect(readFileSync(path, 'utf8')).not.toContain('abc123');
  expect(new SettingsFile(path, safe).read().externalNimbreld.secret).toBe('abc123');

  // Storage that is locked at the moment must not cost the stored secret.
  new SettingsFile(path, unsafe).update((settings) => {
    settings.theme = 'dark';
  });
  expect(new SettingsFile(path, safe).read().externalNimbreld.secret).toBe('abc123');
});

test('without safe storage the secret lasts for this run only', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const { file, path } = settingsWith(undefined, unsafe);
  file.update((settings) => {
    settings.externalNimbreld = { enabled: true, url: 'u', secret: 'abc123' };
  });
  file.update((settings) => {
    settings.theme = 'light';
  });
  expect(file.read().externalNimbreld.secret).toBe('abc123');
  expect(readFileSync(path, 'utf8')).not.toContain('abc123');
});

test.each([
  ['CommandOrControl+Alt+G', 'CommandOrControl+Alt+Shift+G'],
  ['Alt+g', 'Alt+Shift+g'],
  ['Alt+Shift+K', 'Alt+Shift+K'],
  ['Alt+K', 'Alt+K'],
  [null, null],
])('the single shortcut of before (%s) becomes two', (shortcut, launcher) => {
  const { file, path } = settingsWith(JSON.stringify({ globalShortcut: shortcut }));
  file.migrateShortcuts();
  const { keyboardShortcuts, ...stored } = JSON.parse(readFileSync(path, 'utf8'));
  expect(stored).not.toHaveProperty('globalShortcut');
  expect(keyboardShortcuts).toEqual({
    ...defaultKeyboardShortcuts,
    focusWindow: shortcut,
    quickLauncher: launcher,
  });
});
