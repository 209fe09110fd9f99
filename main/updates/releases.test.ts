/*
 * Takes releases through lookup, download, signature check and swap, against a local HTTP server.
 * `publish` fills the map that the server answers from and signs with a key pair made for this
 * run; `download` then fetches the release as the program would. `install` lays out a program
 * whose executable is a shell script that writes down its version, and `started` reads that note
 * to tell which version ran. The modules under test are imported after `electron` is mocked,
 * because they take the current version from it.
 */
import { spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import JSZip from 'jszip';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { windowsSwapScript } from './swapScripts.ts';

// Unlike `vi.mock`, this is not hoisted and affects later imports only, hence the dynamic ones
// below. Releases are compared with the version given here.
vi.doMock('electron', () => ({ app: { isPackaged: false, getVersion: () => '1.2.3' } }));
const { archiveName, downloadRelease, findRelease, isNewerVersion } =
  await import('./releaseArchive.ts');
const { installRelease } = await import('./installRelease.ts');
const { findInstallTarget, findPayload } = await import('./installTarget.ts');
const { signArchive } = await import('./releaseSignature.ts');

const keys = generateKeyPairSync('ed25519', {
  publicKeyEncoding: { type: 'spki', format: 'pem' },
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
});
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-releases-')));
/**
 * Named for the system that runs the tests, since `findRelease` looks for that asset.
 */
const name = archiveName(process.platform, process.arch);

/** What the release server answers, by path. */
const files = new Map<string, string | Buffer>();
const server = createServer(({ url = '' }, response) => {
  const body = files.get(url);
  // A path that is not in the map gives 404, so the map emptied before each test acts as a
  // repository without releases.
  response.writeHead(body === undefined ? 404 : 200, { 'Content-Length': body?.length ?? 0 });
  response.end(body);
});
// Port 0 lets the system choose a free port, which can be read only once the server listens.
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
const api = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
const source = {
  owner: 'o',
  repository: 'r',
  host: '',
  protocol: 'http',
  api,
  publicKey: keys.publicKey,
} as const;
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true, force: true });
});

async function publish(version: string, script: string, wrapped = 'Orvane/') {
  const zip = new JSZip();
  // The archive keeps this mode only because it is generated for the `UNIX` platform below; the
  // swapped-in program needs it to be started.
  zip.file(`${wrapped}orvane`, script, { unixPermissions: 0o755 });
  zip.file(`${wrapped}resources/app/package.json`, version);
  const archive = await zip.generateAsync({ type: 'nodebuffer', platform: 'UNIX' });
  writeFileSync(join(folder, 'archive'), archive);
  files.set('/archive', archive);
  // `signArchive` takes a path, which is why the archive was also written to disk. That copy stays
  // until the next `publish`.
  files.set('/archive.sig', await signArchive(join(folder, 'archive'), version, keys.privateKey));
  const assets = [
    { name, browser_download_url: `${api}/archive` },
    { name: `${name}.sig`, browser_download_url: `${api}/archive.sig` },
  ];
  files.set('/repos/o/r/releases/latest', JSON.stringify({ tag_name: `v${version}`, assets }));
}

async function download() {
  const release = await findRelease(source);
  return downloadRelease(release!, source, () => undefined);
}

/** A copy of the program that tells which version of it was started. */
function install(at: string) {
  const home = join(folder, at);
  mkdirSync(join(home, 'locales'), { recursive: true });
  mkdirSync(join(home, 'resources', 'app'), { recursive: true });
  writeFileSync(join(home, 'orvane'), tell('1.2.3', at), { mode: 0o755 });
  return join(home, 'orvane');
}
/**
 * The double quotes let the shell accept a path with a blank or an apostrophe, as in `it's new`.
 */
const tell = (version: string, at: string) =>
  `#!/bin/sh\necho ${version} > "${join(folder, `${at}.started`)}"\n`;
const started = (at: string) => {
  const file = join(folder, `${at}.started`);
  return existsSync(file) ? readFileSync(file, 'utf8').trim() : '';
};

beforeEach(() => files.clear());

test.each([
  ['1.10.0', '1.9.9', true],
  ['1.2.3', '1.2.3', false],
  ['1.2.3', '1.2.3-beta.2', true],
  ['1.2.3-beta.10', '1.2.3-beta.9', true],
  ['1.2.3-beta', '1.2.3', false],
])('%s is newer than %s: %s', (version, than, isNewer) => {
  expect(isNewerVersion(version, than)).toBe(isNewer);
});

test('only a newer release that is signed and whole is taken', async () => {
  await expect(findRelease(source)).rejects.toThrow('GitHub API returned 404');
  // The same version as the mocked program: no update, but no error either.
  await publish('1.2.3', '');
  expect(await findRelease(source)).toBeUndefined();
  await publish('2.0.0', '');
  expect(await download()).toMatchObject({ version: '2.0.0' });
  // A version ends up in a file name, so path separators and versions with fewer than three
  // numbers have to be refused at the lookup.
  for (const version of ['99.0.0/../../outside', '99.0', '99']) {
    await publish(version, '');
    await expect(findRelease(source)).rejects.toThrow('invalid version');
  }
  await publish('2.0.0', '');
  const archive = files.get('/archive') as Buffer;
  // Only the last byte changes and the length stays the same, so the signature is what gives the
  // change away.
  files.set('/archive', Buffer.concat([archive.subarray(0, -1), Buffer.from('x')]));
  await expect(download()).rejects.toThrow('does not carry the right signature');
  // An old archive under a new name.
  files.set('/archive', archive);
  // The signature is genuine for exactly these bytes, but it was made for 1.0.0 while the release
  // record says 2.0.0. The signed text therefore differs and the check fails.
  files.set('/archive.sig', await signArchive(join(folder, 'archive'), '1.0.0', keys.privateKey));
  await expect(download()).rejects.toThrow('does not carry the right signature');
});

test.skipIf(process.platform === 'win32')(
  'a release takes the place of the program, or everything stays',
  async () => {
    const swap = async (at: string, script: string) => {
      const program = install(at);
      await publish('2.0.0', script);
      // Plays the program that is still running. The swap is given its process id and must wait
      // for its end, so nothing has started before the `kill`; afterwards the swap goes on by
      // itself and has to be polled.
      const running = spawn('sleep', ['60']);
      await installRelease(await download(), source, program, running.pid);
      expect(started(at)).toBe('');
      running.kill();
      await expect.poll(() => started(at)).not.toBe('');
      // The old program that was set aside is gone after a successful swap.
      expect(existsSync(join(folder, `${at}.nimbrel-previous`))).toBe(false);
      return started(at);
    };
    // The apostrophe in the folder's name puts the quoting of paths to the test as well.
    expect(await swap("it's new", tell('2.0.0', "it's new"))).toBe('2.0.0');

    // The new program was lost on the way: the old one comes back.
    const program = install('back');
    await publish('2.0.0', 'x');
    const release = await download();
    const running = spawn('sleep', ['60']);
    await installRelease(release, source, program, running.pid);
    // Taken away after the swap was prepared but before the old process ends, so the move has
    // nothing to put in place. The note must then read 1.2.3, from the restored program.
    rmSync(join(release.folder, 'extracted'), { recursive: true });
    running.kill();
    await expect.poll(() => started('back')).toBe('1.2.3');
  },
);

test('a folder that holds more than the program is never replaced', async () => {
  const program = install('mixed');
  // One foreign file is enough for a refusal, and the message names it.
  writeFileSync(join(folder, 'mixed', 'notes.md'), '');
  await expect(findInstallTarget(program, 'linux')).rejects.toThrow(
    'is not dedicated to the app (found notes.md)',
  );
  // `install` lays out the same files as for an accepted target; here the folder's name is what
  // counts against it.
  await expect(findInstallTarget(install('Downloads'), 'linux')).rejects.toThrow(
    'shared directory',
  );
  await expect(findInstallTarget('/usr/bin/env', 'darwin')).rejects.toThrow('.app bundle');
});

test('the payload is found in up to three folders of its own', async () => {
  for (const [depth, isFound] of [
    [3, true],
    [4, false],
  ] as const) {
    // Builds `x/x/x` for a depth of 3, which is still searched, and one level more for 4, which is
    // not.
    const root = join(folder, `payload${depth}`);
    const inner = join(root, ...Array.from({ length: depth }, () => 'x'));
    mkdirSync(inner, { recursive: true });
    writeFileSync(join(inner, 'orvane'), '');
    writeFileSync(join(inner, 'LICENSE'), '');
    const found = findPayload(root, 'orvane', 'linux');
    if (isFound) expect(await found).toBe(inner);
    else await expect(found).rejects.toThrow('missing its executable');
  }
});

test('a script for Windows keeps Chinese names and every kind of quote', () => {
  const folder = 'C:\\Users\\小林’s';
  const paths = { target: folder, relaunch: folder, executable: 'Orvane.exe', payload: folder };
  const script = windowsSwapScript({ pid: 1, staging: folder, ...paths });
  // The byte order mark makes Windows PowerShell read the script as UTF-8; without it the Chinese
  // characters would be taken for the system's code page.
  expect(script).toMatch(/^\uFEFF/);
  // PowerShell treats the curly `’` as a single quote too, so inside a quoted text it has to be
  // doubled like the straight one, or it would end the path early.
  expect(script).toContain("$target = 'C:\\Users\\小林’’s'\r\n");
});
