/**
 * Chromium is here to draw windows. What it does as a browser stays off: it offers no translation,
 * keeps nothing that is typed into forms, and asks no service of its maker.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const unwantedFeatures = [
  'AutofillServerCommunication',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'SegmentationPlatform',
  'Translate',
  // The list below the address bar is a page with a process of its own, which no window here shows.
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'WebUIOmniboxPopup',
];

/** Chromium refuses this port without trying it. */
const NOWHERE = 'http://127.0.0.1:1';

export const quietSwitches = [
  // Electron has no such cache either.
  '--disable-back-forward-cache',
  '--disable-background-networking',
  '--disable-component-extensions-with-background-pages',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-sync',
  `--disable-features=${unwantedFeatures.join(',')}`,
  // These two are asked in spite of the switches above.
  `--component-updater=url-source=${NOWHERE}`,
  `--gaia-url=${NOWHERE}`,
];

/** What no switch turns off. */
const preferences = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  credentials_enable_service: false,
  translate: { enabled: false },
};

/** Makes the data folder. A profile that exists holds these preferences from its first start. */
export function prepareProfile(dataFolder: string): void {
  const profile = join(dataFolder, 'Default');
  const isNew = mkdirSync(profile, { recursive: true, mode: 0o700 }) !== undefined;
  if (!isNew) return;
  try {
    writeFileSync(join(profile, 'Preferences'), JSON.stringify(preferences));
  } catch {
    // On a full disk Chromium still draws the box that says so.
  }
}
