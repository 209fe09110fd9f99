/*
 * Reads and changes settings for the pages, and applies those for the tray and Dock icons through
 * the tray module. The state getters go through `readSwitch`, so a missing or malformed value
 * becomes a default.
 */
import { openNotificationsSettings } from '../app/notificationSettings.ts';
import { hasTray, showDockIcon, showTray } from '../app/tray.ts';
import { readSettings, setSetting, updateSettings } from '../settings/settings.ts';
import type { SomeOperations } from './serve.ts';

/** Reading a setting must not keep a screen from opening. */
function readSwitch(
  name: 'enableWakelock' | 'spellcheckEnabled' | 'showMenuBarIcon' | 'showDockIcon',
  fallback: boolean,
): boolean {
  const value: unknown = readSettings()[name];
  return typeof value === 'boolean' ? value : fallback;
}

export const settingHandlers = {
  // The Map holds only the settings' own entries, so a key such as `constructor` gives undefined
  // and no inherited member.
  getSetting: (_caller, key) => new Map<string, unknown>(Object.entries(readSettings())).get(key),
  setSetting: (_caller, key, value) => setSetting(key, value),
  openNotificationsSettings,
  setMenuBarIcon: (_caller, show) => {
    // Anything but `true` hides the icon. The answer compares outcome with wish: asked to show,
    // but without a tray afterwards, it is false.
    showTray(show === true);
    // Not every desktop has a place for the icon.
    return hasTray() === (show === true);
  },
  getMenuBarIconState: () => readSwitch('showMenuBarIcon', true),
  setDockIcon: (_caller, show) => showDockIcon(show === true),
  // Outside macOS the answer is true without a look at the setting.
  getDockIconState: () => process.platform !== 'darwin' || readSwitch('showDockIcon', true),
  setWakelock: (_caller, enable) => {
    setSetting('enableWakelock', enable);
    return true;
  },
  getWakelockState: () => readSwitch('enableWakelock', false),
  // Windows opened from now on follow it.
  setSpellcheck: (_caller, enable) => {
    updateSettings((settings) => {
      settings.spellcheckEnabled = enable;
    });
    return true;
  },
  getSpellcheckState: () => readSwitch('spellcheckEnabled', true),
} satisfies SomeOperations;
