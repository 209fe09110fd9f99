import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { type CloudOptions, startCloud } from '../server.ts';

export const uuid = '0b0e7a52-6f0c-4f5e-9a43-3c1f5f0c9a11';

/**
 * A cloud whose one area is asked over HTTP, as any signed-in account. It ends with the test, or
 * with the whole file when `atEnd` is `afterAll`.
 */
export async function openCloud(
  area: string,
  options: CloudOptions = {},
  atEnd: (stop: () => Promise<void>) => void = onTestFinished,
) {
  const cloud = await startCloud(options);
  atEnd(() => cloud.stop());
  const tokenOf = (username: string) =>
    cloud.state.login(cloud.state.findAccount(username)!, 'a'.repeat(64)).accessToken;
  const headersOf = (username: string) => ({ Authorization: `Bearer ${tokenOf(username)}` });
  /** The data of the answer, or its status and text when it is refused. */
  async function ask(username: string, action: string, data: object = {}) {
    const reply = await fetch(`${cloud.origin}/orvane/${area}`, {
      method: 'POST',
      headers: headersOf(username),
      body: JSON.stringify({ account: username, action, data }),
    });
    const body = JSON.parse(await reply.text());
    return body.success ? body.data : { status: reply.status, message: body.message };
  }
  return { ...cloud, headersOf, ask };
}

export function newDataFile(): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-cloud-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return join(folder, 'state.json');
}
