/**
 * The doubles of the office services and what the connectors ask of the platform. A test imports
 * this first, and the connectors only then, by `await import`: they read their settings as they load.
 */
import { mkdtempSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, vi } from 'vitest';
import { rmSync } from '../../../../agent-server/config/busyFiles.ts';
import { createOfficeTool } from '../../../../standins/services/officeTools/officeTool.ts';
import { settingsOf, startDouble } from '../../../../standins/services/services.ts';
import { createTencentDocs } from '../../../../standins/services/tencentDocs.ts';

/** The user data, and what the tools keep. */
export const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-office-')));
export const tencentDocs = await startDouble(createTencentDocs());
export const feishu = await startDouble(await createOfficeTool('feishu', folder));
export const wps365 = await startDouble(await createOfficeTool('wps365', folder));
const services = [tencentDocs, feishu, wps365];

afterAll(async () => {
  await Promise.all(services.map((service) => service.stop()));
  rmSync(folder, { recursive: true });
});

vi.doMock('electron', () => ({
  app: { isPackaged: false, getPath: () => folder },
  shell: { openExternal: async () => undefined },
  safeStorage: {
    setUsePlainTextEncryption: () => undefined,
    isEncryptionAvailable: () => true,
    encryptString: (text: string) => Buffer.from(text).reverse(),
    decryptString: (bytes: Buffer) => Buffer.from(bytes).reverse().toString(),
  },
}));
for (const [name, value] of Object.entries(settingsOf(services))) vi.stubEnv(name, value);
