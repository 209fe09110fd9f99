import { join } from 'node:path';
import { app, safeStorage } from 'electron';
import {
  settableSettingKeys,
  supportedLanguages,
  type AppSettings,
  type SettableSettingKey,
} from '../../shared/settings.ts';
import { SettingsFile, type SecretBox } from './settingsFile.ts';

/** Storage that only hides a secret does not count as safe. */
function canSeal(): boolean {
  if (!app.isReady() || !safeStorage.isEncryptionAvailable()) return false;
  return process.platform !== 'linux' || safeStorage.getSelectedStorageBackend() !== 'basic_text';
}

const secretBox: SecretBox = {
  seal: (secret) => (canSeal() ? safeStorage.encryptString(secret).toString('base64') : undefined),
  open: (sealed) => {
    if (!canSeal()) return undefined;
    try {
      return safeStorage.decryptString(Buffer.from(sealed, 'base64'));
    } catch (error) {
      console.warn('The secret of the external backend cannot be read:', error);
      return undefined;
    }
  },
};

let file: SettingsFile | undefined;

/** Made on first use, when the program has its name and with it the user-data folder. */
function settingsFile(): SettingsFile {
  return (file ??= new SettingsFile(join(app.getPath('userData'), 'settings.json'), secretBox));
}

export function readSettings(): AppSettings {
  return settingsFile().read();
}

export function updateSettings(change: (settings: AppSettings) => void): void {
  settingsFile().update(change);
}

export function migrateLegacyShortcut(): void {
  settingsFile().migrateShortcuts();
}

const isLanguage = (value: unknown) => supportedLanguages.some((language) => language === value);

/** The language chosen in the settings, else the environment's, else the system's. */
export function effectiveLocale(): string | undefined {
  try {
    const { language } = readSettings();
    if (language !== 'system' && isLanguage(language)) return language;
    const fromEnvironment = process.env['NIMBREL_LOCALE'];
    if (fromEnvironment) return fromEnvironment;
    return (app.isReady() && app.getLocale()) || undefined;
  } catch {
    return undefined;
  }
}

type SettingListener = (value: unknown) => void;
const listeners = new Map<SettableSettingKey, SettingListener[]>();

/** Calls `listener` after a window has written the setting. */
export function onSettingWritten(key: SettableSettingKey, listener: SettingListener): void {
  listeners.set(key, [...(listeners.get(key) ?? []), listener]);
}

/** Writes one setting for a window. A key or language that nobody knows changes nothing. */
export function setSetting(key: unknown, value: unknown): void {
  const known = settableSettingKeys.find((settable) => settable === key);
  if (!known) {
    console.error(`Invalid setting key rejected: ${String(key)}`);
    return;
  }
  if (known === 'language' && !isLanguage(value)) {
    console.error(`Invalid language setting rejected: ${String(value)}`);
    return;
  }
  updateSettings((settings) => Object.assign(settings, { [known]: value }));
  for (const listener of listeners.get(known) ?? []) listener(value);
}
