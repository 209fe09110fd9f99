import type { UpdateInfo } from 'electron-updater';
import { isSignedDigest } from './releaseSignature.ts';
import type { ReleaseSource } from './releaseSource.ts';

const REQUEST_MS = 30_000;
const UNSIGNED = 'This release is not signed, so it cannot be installed.';

/** The feed also says under which tag its files lie. */
const addressOf = ({ protocol, host, owner, repository }: ReleaseSource, tag: string) =>
  `${protocol}://${host}/${owner}/${repository}/releases/download/${encodeURIComponent(tag)}`;

/**
 * Fails unless the owner has signed every file that the feed names. The client refuses a download
 * whose SHA-512 is not that of the feed, so what it downloads afterwards is signed as well.
 */
export async function assertSignedFeed(feed: UpdateInfo, source: ReleaseSource): Promise<void> {
  const { version, files } = feed;
  if (!Array.isArray(files) || files.length === 0) throw new Error(UNSIGNED);
  const tag = 'tag' in feed ? String(feed.tag) : `v${version}`;
  for (const { url, sha512 } of files) {
    const name = encodeURIComponent(url.replaceAll(' ', '-'));
    const reply = await fetch(`${addressOf(source, tag)}/${name}.sig`, {
      signal: AbortSignal.timeout(REQUEST_MS),
    });
    const digest = Buffer.from(sha512, 'base64');
    const isSigned =
      reply.ok && isSignedDigest(digest, version, await reply.text(), source.publicKey);
    if (!isSigned) throw new Error(UNSIGNED);
  }
}
