/** Reads the newest release directly where the update client cannot find its feed. */
import { createWriteStream } from 'node:fs';
import { mkdtemp, realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable, Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { app } from 'electron';
import { rm } from '../../agent-server/config/busyFiles.ts';
import { isObject, type JsonObject } from '../../shared/jsonObject.ts';
import { mainLog } from '../lib/log.ts';
import { isSignedArchive } from './releaseSignature.ts';
import type { ReleaseSource } from './releaseSource.ts';

/**
 * Bounds the small requests: the release record, the macOS requirements and the signature. The
 * archive itself is fetched without this limit, as it may take far longer.
 */
const REQUEST_MS = 30_000;
const MAC_REQUIREMENTS = 'mac-update-requirements.json';
/** A version such as `1.2.3` or `1.2.3-beta.4` becomes a part of file names. */
const VERSION = /^\d+\.\d+\.\d+(?:-[\da-z-]+(?:\.[\da-z-]+)*)?$/i;

export interface FoundRelease {
  version: string;
  archiveUrl: string;
  signatureUrl: string;
}

export interface DownloadedRelease {
  version: string;
  archive: string;
  /** The private folder that it lies in. */
  folder: string;
  /**
   * The base64 text as the server sent it, handed on with the archive's path to `installRelease`.
   */
  signature: string;
}

/** The precedence of semantic versions, without their build marks. */
export function isNewerVersion(version: string, than: string): boolean {
  // Drops what follows a `+`, then cuts at the first `-` only, because the capture takes all the
  // rest: `1.2.3-beta-x.4+7` gives the numbers 1, 2, 3 and the text `beta-x.4`.
  const read = (text: string) => {
    const [numbers = '', pre = ''] = text.split('+')[0]!.split(/-(.*)/s);
    return { numbers: numbers.split('.').map(Number), pre };
  };
  const [one, other] = [read(version), read(than)];
  // The first differing number decides: for 1.10.0 against 1.9.9 the second parts differ by 1, so
  // the answer is true and the last parts are not looked at. A part that the other version lacks
  // counts as 0.
  for (const [index, part] of one.numbers.entries()) {
    const difference = part - (other.numbers[index] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  // A release comes after everything that led up to it.
  if (!one.pre || !other.pre) return !one.pre && other.pre !== '';
  // Numeric order puts `beta.10` after `beta.9`; plain text order would do the reverse.
  return new Intl.Collator('en', { numeric: true }).compare(one.pre, other.pre) > 0;
}

/**
 * The result must match an asset's name, apart from case, and with `.sig` added it names the
 * signature. A Mac that is not arm64 gets the Intel archive, Windows the x64 one whatever `arch`
 * says, and Linux carries `arch` in the name, as in `Nimbrel-linux-x64.zip`.
 */
export function archiveName(platform: NodeJS.Platform, arch: string): string {
  if (platform === 'darwin') return arch === 'arm64' ? 'Nimbrel.zip' : 'Nimbrel_intel_mac.zip';
  return platform === 'win32' ? 'Nimbrel-win32-x64.zip' : `Nimbrel-linux-${arch}.zip`;
}

interface Asset {
  name: string;
  url: string;
}

/**
 * The record comes from the network, so entries without a textual name and address are dropped and
 * a missing list counts as empty. The callers then report a missing asset instead of stumbling
 * over a wrong type.
 */
function assetsOf({ assets }: JsonObject): Asset[] {
  if (!Array.isArray(assets)) return [];
  return assets.filter(isObject).flatMap(({ name, browser_download_url: url }) => {
    return typeof name === 'string' && typeof url === 'string' ? [{ name, url }] : [];
  });
}

const findAsset = (assets: Asset[], name: string) =>
  assets.find((asset) => asset.name.toLowerCase() === name.toLowerCase());

async function fetchNewestRelease({ api, owner, repository }: ReleaseSource): Promise<JsonObject> {
  const reply = await fetch(`${api}/repos/${owner}/${repository}/releases/latest`, {
    headers: {
      Accept: 'application/vnd.github.v3+json',
      'User-Agent': `Nimbrel-Desktop/${app.getVersion()}`,
    },
    signal: AbortSignal.timeout(REQUEST_MS),
  });
  if (!reply.ok) throw new Error(`GitHub API returned ${reply.status}: ${reply.statusText}`);
  // A body that is not JSON becomes `undefined` and ends in the same error as JSON that is no
  // object.
  const release: unknown = await reply.json().catch(() => undefined);
  if (!isObject(release)) throw new Error('Failed to get GitHub release information');
  return release;
}

/** Whether this macOS can run the release; the release itself says what it needs. */
async function fitsMacOS(assets: Asset[], version: string): Promise<boolean> {
  const asset = findAsset(assets, MAC_REQUIREMENTS);
  if (!asset) throw new Error('This release does not include macOS compatibility information.');
  const reply = await fetch(asset.url, { signal: AbortSignal.timeout(REQUEST_MS) });
  if (!reply.ok) {
    throw new Error('Unable to check macOS update compatibility. Please try again later.');
  }
  const needs: unknown = await reply.json().catch(() => undefined);
  // Only a file that names this very release counts. For another version the expression is
  // `false`, which the type test below refuses like a missing minimum.
  const minimum = isObject(needs) && needs['version'] === version && needs['minimumMacOSVersion'];
  if (typeof minimum !== 'string' || !/^\d+\.\d+\.\d+$/.test(minimum)) {
    throw new Error('This release has invalid macOS compatibility information.');
  }
  // An equal version fits: a minimum of 13.0.0 is not newer than 13.0.0, but it is newer than
  // 12.6.0, and then the release is passed over without an error.
  return !isNewerVersion(minimum, process.getSystemVersion());
}

/** The newest release when it is newer than this program and fits this computer. */
export async function findRelease(source: ReleaseSource): Promise<FoundRelease | undefined> {
  const release = await fetchNewestRelease(source);
  // A missing tag turns into the text `undefined`, which the pattern refuses. The test has to come
  // this early because `downloadRelease` builds a path from the version.
  const version = String(release['tag_name']).replace(/^v/, '');
  if (!VERSION.test(version)) throw new Error('This release has an invalid version.');
  if (!isNewerVersion(version, app.getVersion())) return undefined;
  const assets = assetsOf(release);
  const { platform, arch } = process;
  if (platform === 'darwin' && !(await fitsMacOS(assets, version))) return undefined;
  const name = archiveName(platform, arch);
  const archive = findAsset(assets, name);
  if (!archive) {
    throw new Error(
      `Update Available but no download URL found for platform: ${platform}, arch: ${arch}`,
    );
  }
  const signature = findAsset(assets, `${name}.sig`);
  if (!signature) throw new Error('This release is not signed, so it cannot be installed.');
  return { version, archiveUrl: archive.url, signatureUrl: signature.url };
}

/** Downloads the archive, and keeps it only when it carries the owner's signature. */
export async function downloadRelease(
  { version, archiveUrl, signatureUrl }: FoundRelease,
  { publicKey }: ReleaseSource,
  onPercent: (percent: number) => void,
): Promise<DownloadedRelease> {
  // Both replies are judged before the temporary folder is made, so a failed request leaves
  // nothing to clear away.
  const signed = await fetch(signatureUrl, { signal: AbortSignal.timeout(REQUEST_MS) });
  const reply = await fetch(archiveUrl);
  for (const { ok, status, statusText } of [signed, reply]) {
    if (!ok) throw new Error(`Download failed: ${status} ${statusText}`);
  }
  if (!reply.body) throw new Error('Response body is null');
  // A missing header gives 0 and an unreadable one `NaN`. Neither is above 0, so the download goes
  // on without progress reports and no division by zero occurs.
  const total = Number(reply.headers.get('content-length'));
  let received = 0;
  const counter = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      received += chunk.length;
      if (total > 0) onPercent(Math.round((received * 100) / total));
      done(null, chunk);
    },
  });
  const folder = await mkdtemp(join(await realpath(tmpdir()), 'nimbrel-update-'));
  const archive = join(folder, `Nimbrel-${version}.zip`);
  try {
    // `wx` fails if the file already exists instead of writing over it, and the mode keeps other
    // users out where the system knows such modes.
    const file = createWriteStream(archive, { flags: 'wx', mode: 0o600 });
    await pipeline(Readable.from(reply.body), counter, file);
    const signature = await signed.text();
    // The check reads the finished file back from disk, so it has to follow the `pipeline`, which
    // resolves once everything is written. The path is returned only after it has passed.
    if (!(await isSignedArchive(archive, version, signature, publicKey))) {
      throw new Error('The downloaded update does not carry the right signature.');
    }
    mainLog.info(`Update ${version} is downloaded and checked.`);
    return { version, archive, folder, signature };
  } catch (error) {
    // The folder takes a lot of room, and the next try begins anew.
    await rm(folder, { recursive: true, force: true }).catch(() => undefined);
    throw error;
  }
}
