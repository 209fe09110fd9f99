/*
 * Signs release archives and checks their signatures. What is signed is not the file itself but a
 * short text of its version and its SHA-512 in hex, each followed by a newline. Both directions
 * build that text through `statementOf`, so changing its form makes every earlier signature fail.
 */
import { createHash, sign, verify } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';

/** Names the version too, so that an old archive cannot pass for a new one. */
const statementOf = (digest: Buffer, version: string): Buffer =>
  Buffer.from(`${version}\n${digest.toString('hex')}\n`);

/**
 * Streams the file, so a large archive is never held in memory whole.
 */
async function digestOf(archive: string): Promise<Buffer> {
  const digest = createHash('sha512');
  await pipeline(createReadStream(archive), digest);
  return digest.digest();
}

export async function signArchive(
  archive: string,
  version: string,
  privateKey: string,
): Promise<string> {
  // With `null` the key type decides the algorithm, as Ed25519 requires.
  return sign(null, statementOf(await digestOf(archive), version), privateKey).toString('base64');
}

/** `digest`: SHA-512 of the archive. */
export function isSignedDigest(
  digest: Buffer,
  version: string,
  signature: string,
  publicKey: string,
): boolean {
  const statement = statementOf(digest, version);
  return verify(null, statement, publicKey, Buffer.from(signature, 'base64'));
}

export async function isSignedArchive(
  archive: string,
  version: string,
  signature: string,
  publicKey: string,
): Promise<boolean> {
  return isSignedDigest(await digestOf(archive), version, signature, publicKey);
}
