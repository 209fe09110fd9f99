/*
 * Keeps one username in `localStorage` for the next sign-in. Storage that throws reads as an empty
 * name.
 */
import { removeText, storeIfRoom } from '../../lib/localTexts.ts';

const STORAGE_KEY = 'orvane.rememberedUsername';

export function readRememberedUsername(): string {
  try {
    return localStorage.getItem(STORAGE_KEY) ?? '';
  } catch {
    return '';
  }
}

/** An empty name forgets the remembered one. */
export function writeRememberedUsername(name: string): void {
  try {
    if (name) storeIfRoom(STORAGE_KEY, name);
    else removeText(STORAGE_KEY);
  } catch {
    // The name is only a convenience.
  }
}

export function renameRememberedUsername(formerName: string, newName: string): void {
  // Without the check for an empty former name, '' would equal "nothing remembered" and store the
  // new name.
  if (formerName && newName && readRememberedUsername() === formerName) {
    writeRememberedUsername(newName);
  }
}
