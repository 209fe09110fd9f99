import { randomBytes } from 'node:crypto';
import { mkdtempSync, readFileSync, symlinkSync, mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createModelHub } from '../../../standins/services/modelHub/modelHub.ts';
import { startDouble } from '../../../standins/services/services.ts';
import { rmSync } from '../../config/busyFiles.ts';
import { listHubFiles } from '../hub.ts';
import { Downloads } from './downloads.ts';

const REPOSITORY = 'maker/model-GGUF';

async function playHub(content = randomBytes(400_000)) {
  const { double: hub, address, stop } = await startDouble(await createModelHub());
  vi.stubEnv('HF_ENDPOINT', address);
  const root = mkdtempSync(join(tmpdir(), 'downloads-'));
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await stop();
    rmSync(root, { recursive: true, force: true });
  });
  const files = new Map([
    ['q4/model.gguf', { content }],
    ['tokens.txt', { content: Buffer.from('a b c') }],
  ]);
  hub.repositories.set(REPOSITORY, { downloads: 7, files });
  hub.delivery = { pieceBytes: 50_000, pauseMs: 5 };
  const headers = async () => ({ Authorization: 'Bearer hf_secret' });
  return { hub, files, content, root, open: () => new Downloads(root, headers) };
}

async function ended(downloads: Downloads, id: string) {
  await expect.poll(async () => (await downloads.state(id))?.status).not.toBe('downloading');
  return downloads.state(id);
}

test('a download goes on behind a broken connection and ends with the checked files', async () => {
  const { hub, content, open } = await playHub();
  hub.delivery = { pieceBytes: 50_000, pauseMs: 500 };
  const downloads = open();
  await downloads.start('maker/model:q4', await listHubFiles(REPOSITORY));
  // What has not reached the disk when the connection breaks is fetched again.
  await expect
    .poll(async () => (await downloads.state('maker/model:q4'))?.bytesDownloaded)
    .toBeGreaterThan(0);
  hub.delivery = { pieceBytes: 50_000, pauseMs: 5, breakAfterBytes: 1 };
  expect(await ended(downloads, 'maker/model:q4')).toMatchObject({
    status: 'completed',
    bytesDownloaded: 400_005,
    totalBytes: 400_005,
  });
  const stored = readFileSync(join(downloads.folderOf('maker/model:q4'), 'model.gguf'));
  expect(stored.equals(content)).toBe(true);
  const [first, second] = hub.fetched;
  expect(first).toEqual({ path: 'q4/model.gguf', start: 0, hasToken: false });
  expect(second?.start).toBeGreaterThan(0);
});

test('a wrong or too large file and a full disk end in a plain sentence', async () => {
  const { files, content, open } = await playHub();
  const downloads = open();
  const fail = async (announced?: { size?: number; sha256?: string }) => {
    files.set('q4/model.gguf', { content, ...(announced && { announced }) });
    await downloads.start('m', await listHubFiles(REPOSITORY));
    return (await ended(downloads, 'm'))?.error;
  };
  expect(await fail({ sha256: '0'.repeat(64) })).toContain('校验值不符');
  expect(await fail({ size: 2 ** 52 })).toMatch(/^磁盘空间不足：需要 4194304\.0GB，只剩 /);
  if (process.platform !== 'linux') return;
  await downloads.remove('m');
  mkdirSync(downloads.folderOf('m'));
  symlinkSync('/dev/full', join(downloads.folderOf('m'), 'model.gguf.part'));
  expect(await fail()).toBe('磁盘已满。腾出空间后重试，会接着下载。');
});

test('another window sees a download, can cancel it, and takes up one that was left', async () => {
  const { hub, open } = await playHub();
  hub.delivery = { pieceBytes: 10_000, pauseMs: 100 };
  const [first, second] = [open(), open()];
  const files = await listHubFiles(REPOSITORY);
  await first.start('m', files);
  await expect.poll(async () => (await first.state('m'))?.bytesDownloaded).toBeGreaterThan(20_000);
  await second.start('m', files);
  expect(await second.list()).toMatchObject([{ id: 'm', state: { status: 'downloading' } }]);
  await first.close();
  const error = expect.stringContaining('窗口已关闭，下载中断了');
  expect(await second.state('m')).toMatchObject({ status: 'failed', error });
  await second.start('m', files);
  await expect.poll(() => hub.fetched.length).toBe(2);
  expect(hub.fetched[1]?.start).toBeGreaterThan(0);
  await first.cancel('m');
  await expect.poll(() => second.list()).toEqual([]);
  await expect.poll(() => second.state('m')).toBeUndefined();
});
