/*
 * Runs the provider and the selector together in a browser against a bridge made of plain
 * variables. `settings` plays the stored settings and `sent` collects what would go to other
 * windows, so each test can compare what is drawn, stored and broadcast.
 */
import { beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, notify, renderScreen } from '../../../tests/screen.tsx';
import type { ThemeChange } from '../../../shared/bridge.ts';
import { ThemeProvider } from './ThemeProvider.tsx';
import { ThemeSelector } from './ThemeSelector.tsx';

let settings: Record<string, unknown>;
let sent: ThemeChange[];

// Both variables are replaced before each test, and the bridge's functions read them when called,
// so no choice leaks into the next test.
beforeEach(() => {
  settings = { useSystemTheme: false, theme: 'dark' };
  sent = [];
  Object.assign(bridge, {
    getSetting: async (key: string) => settings[key],
    setSetting: async (key: string, value: unknown) => {
      settings[key] = value;
    },
    broadcastThemeChange: (change: ThemeChange) => sent.push(change),
  });
});

const shown = () => document.documentElement.dataset['theme'];
const renderSelector = () =>
  renderScreen(
    <ThemeProvider>
      <ThemeSelector />
    </ThemeProvider>,
  );

test('a choice is drawn, stored and told to the other windows', async () => {
  await renderSelector();
  await expect.poll(shown).toBe('dark');
  await page.getByTestId('aura-mode-button').click();
  // Aura is a dark variant, so its mode and the class of the root element are both `dark` while
  // the theme is `aura`.
  await expect.poll(() => sent).toEqual([{ mode: 'dark', useSystemTheme: false, theme: 'aura' }]);
  expect(settings).toEqual({ useSystemTheme: false, theme: 'aura' });
  expect([shown(), document.documentElement.className]).toEqual(['aura', 'dark']);
});

test('the choice of another window is taken over without an echo', async () => {
  await renderSelector();
  await expect.poll(shown).toBe('dark');
  notify('theme-changed', { mode: 'dark', useSystemTheme: true, theme: 'dark' });
  await expect
    .element(page.getByTestId('system-mode-button'))
    .toHaveAttribute('aria-pressed', 'true');
  // The test's own browser prefers light, whatever the other window's system says.
  expect(shown()).toBe('light');
  // Waiting for the stored settings first means that the saving has happened by the time `sent` is
  // checked; a broadcast after it would break the rule that a received choice is not sent on.
  await expect.poll(() => settings).toEqual({ useSystemTheme: true, theme: 'dark' });
  expect(sent).toEqual([]);
});

test('a stored theme that nobody knows counts as dark', async () => {
  // It must be set before rendering, because the provider reads the settings when it mounts.
  settings['theme'] = 'neon';
  await renderSelector();
  await expect.poll(shown).toBe('dark');
});
