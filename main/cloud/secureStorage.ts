import { app, safeStorage } from 'electron';

/** Storage without protection counts as none, except while the application is being developed. */
export function canEncrypt(): boolean {
  if (process.platform === 'linux' && !app.isPackaged) safeStorage.setUsePlainTextEncryption(true);
  if (!safeStorage.isEncryptionAvailable()) return false;
  if (process.platform !== 'linux' || !app.isPackaged) return true;
  return safeStorage.getSelectedStorageBackend() !== 'basic_text';
}

export const encrypt = (text: string): Buffer => safeStorage.encryptString(text);
export const decrypt = (bytes: Buffer): string => safeStorage.decryptString(bytes);
