/**
 * The cloud stand-in and what the core's handlers ask of the platform. A test imports this first,
 * and the handlers only then, by `await import`: they read the service's origin as they load.
 */
import { mkdtempSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, vi } from 'vitest';
import { rmSync } from '../../../agent-server/config/busyFiles.ts';
import { startCloud } from '../../../standins/cloud/server.ts';
import { nativeImage } from '../../../standins/desktop/system/images.ts';
import type { ChatCaller } from '../serve.ts';

/** The home folder and the user data. */
export const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-core-')));
export const cloud = await startCloud({ playPhone: false, extraModels: ['gpt-demo'] });
afterAll(async () => {
  await cloud.stop();
  rmSync(folder, { recursive: true });
});

vi.doMock('electron', () => ({
  app: { isPackaged: false, getPath: () => folder },
  BrowserWindow: { getAllWindows: () => [], getFocusedWindow: () => null },
  dialog: { showOpenDialog: async () => ({ canceled: true, filePaths: [] }) },
  nativeImage,
  safeStorage: {
    setUsePlainTextEncryption: () => undefined,
    isEncryptionAvailable: () => true,
    encryptString: (text: string) => Buffer.from(text).reverse(),
    decryptString: (bytes: Buffer) => Buffer.from(bytes).reverse().toString(),
  },
}));
vi.stubEnv('HOME', folder);
vi.stubEnv('XDG_CONFIG_HOME', folder);
vi.stubEnv('APPDATA', folder);
vi.stubEnv('ORVANE_SERVICE_ORIGIN', cloud.origin);
vi.stubEnv('ORVANE_WECHAT_ORIGIN', cloud.origin);
vi.stubEnv('ORVANE_WECOM_ORIGIN', cloud.origin);
vi.stubEnv('ORVANE_UPLOAD_ORIGINS', cloud.origin);
const { saveSession } = await import('../../cloud/accountSession.ts');
const { switchAccount } = await import('../../cloud/accountSwitch.ts');

export async function signInAs(username: string) {
  const account = cloud.state.findAccount(username)!;
  cloud.state.createToken(account, 'Orvane Desktop');
  await saveSession({ accessToken: cloud.state.login(account, 'a'.repeat(64)).accessToken });
  switchAccount(account.storageId);
  return account;
}

/** A chat window; `send` gets what the core tells its page. */
export function chatCaller(id = 1, send: (...event: any[]) => void = () => undefined): ChatCaller {
  const page = { id, isDestroyed: () => false, send };
  return { page, window: { id, webContents: page }, assertAuthorized: () => undefined } as never;
}

/** Has the service give this answer to the next request for a target. */
export function answerNext(
  target: Parameters<typeof cloud.disturbNext>[0],
  body: unknown,
  status = 200,
): void {
  const text = typeof body === 'string' || Buffer.isBuffer(body) ? body : JSON.stringify(body);
  cloud.disturbNext(target, { answer: { status, text } });
}
