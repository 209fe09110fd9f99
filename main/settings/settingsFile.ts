import { readFileSync } from 'node:fs';
import { renameSync } from '../../agent-server/config/busyFiles.ts';
import {
  appSettingsDefaults,
  defaultKeyboardShortcuts,
  type AppSettings,
  type KeyboardShortcuts,
} from '../../shared/settings.ts';
import { writeFileAtomicallySync } from '../lib/atomicWrite.ts';
import { isMissing } from '../lib/checks.ts';
import { isObject, type JsonObject } from '../../shared/jsonObject.ts';

/** Turns a secret into a text that is safe to store, and back. */
export interface SecretBox {
  /** Absent when this computer offers no safe place. */
  seal: (secret: string) => string | undefined;
  open: (sealed: string) => string | undefined;
}

const recordOf = (value: unknown): JsonObject => (isObject(value) ? value : {});

/** `settings.json`. Nothing is kept in memory but a secret that could not be stored safely. */
export class SettingsFile {
  readonly path: string;
  readonly #secrets: SecretBox;
  #unstoredSecret: string | undefined;
  /** A broken file is read very often, until the next write replaces it. */
  #hasComplained = false;

  constructor(path: string, secrets: SecretBox) {
    this.path = path;
    this.#secrets = secrets;
  }

  /** The defaults, overlaid with what the file holds. Never fails. */
  read(): AppSettings {
    return this.#complete(this.#load().stored);
  }

  /** Changes the settings and writes the file as a whole. */
  update(change: (settings: AppSettings) => void): void {
    this.#write((stored) => {
      const settings = this.#complete(stored);
      change(settings);
      return settings;
    });
  }

  /** Turns the single shortcut of older versions into the shortcuts of today. */
  migrateShortcuts(): void {
    const { stored } = this.#load();
    if ('keyboardShortcuts' in stored || !('globalShortcut' in stored)) return;
    this.update((settings) => {
      settings.keyboardShortcuts = resolveKeyboardShortcuts(stored);
      delete settings.globalShortcut;
    });
  }

  #load(): { stored: JsonObject; isBroken: boolean } {
    try {
      const stored: unknown = JSON.parse(readFileSync(this.path, 'utf8'));
      if (!isObject(stored)) throw new Error('The file holds no record');
      this.#hasComplained = false;
      return { stored, isBroken: false };
    } catch (error) {
      if (isMissing(error)) return { stored: {}, isBroken: false };
      if (!this.#hasComplained) {
        console.error('Failed to read settings.json, using defaults:', error);
      }
      this.#hasComplained = true;
      return { stored: {}, isBroken: true };
    }
  }

  #complete(stored: JsonObject): AppSettings {
    const { sealedSecret, ...external } = recordOf(stored['externalNimbreld']);
    const secret =
      (typeof sealedSecret === 'string' ? this.#secrets.open(sealedSecret) : undefined) ??
      this.#unstoredSecret;
    return {
      ...structuredClone(appSettingsDefaults),
      ...stored,
      keyboardShortcuts: {
        ...defaultKeyboardShortcuts,
        ...recordOf(stored['keyboardShortcuts']),
      },
      externalNimbreld: {
        ...appSettingsDefaults.externalNimbreld,
        ...external,
        ...(secret !== undefined && { secret }),
      },
    };
  }

  #write(change: (stored: JsonObject) => AppSettings): void {
    const { stored, isBroken } = this.#load();
    const secretBefore = this.#complete(stored).externalNimbreld.secret;
    const settings = change(stored);
    const { secret, ...external } = recordOf(settings.externalNimbreld);
    const written = {
      ...settings,
      externalNimbreld: {
        ...external,
        ...this.#storedSecret(secret, secretBefore, recordOf(stored['externalNimbreld'])),
      },
    };
    if (isBroken) this.#keepAside();
    writeFileAtomicallySync(this.path, JSON.stringify(written, null, 2), { mode: 0o600 });
  }

  /** The secret as the file may hold it: sealed, or not at all. */
  #storedSecret(secret: unknown, before: string, stored: JsonObject): JsonObject {
    // Unchanged includes a sealed secret that cannot be opened at the moment.
    if (secret === before && typeof stored['sealedSecret'] === 'string') {
      return { sealedSecret: stored['sealedSecret'] };
    }
    this.#unstoredSecret = undefined;
    if (typeof secret !== 'string' || secret === '') return {};
    const sealedSecret = this.#secrets.seal(secret);
    if (sealedSecret !== undefined) return { sealedSecret };
    console.warn(
      'No secure storage: the secret of the external backend lasts until the next start',
    );
    this.#unstoredSecret = secret;
    return {};
  }

  /** A file that was not understood may still be mended by hand. */
  #keepAside(): void {
    const time = new Date().toISOString().replaceAll(':', '-');
    renameSync(this.path, this.path.replace(/\.json$/, `.unreadable-${time}.json`));
  }
}

/** The shortcuts in force, also for settings that only know the single shortcut of before. */
function resolveKeyboardShortcuts(settings: object): KeyboardShortcuts {
  const { keyboardShortcuts, globalShortcut } = settings as JsonObject;
  if (keyboardShortcuts !== undefined || globalShortcut === undefined) {
    return { ...defaultKeyboardShortcuts, ...recordOf(keyboardShortcuts) };
  }
  const shortcut = typeof globalShortcut === 'string' ? globalShortcut : null;
  return { ...defaultKeyboardShortcuts, focusWindow: shortcut, quickLauncher: withShift(shortcut) };
}

function withShift(shortcut: string | null): string | null {
  if (!shortcut) return null;
  return shortcut.includes('Shift') ? shortcut : shortcut.replace(/\+(g)$/i, '+Shift+$1');
}
