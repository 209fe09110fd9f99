import { createHash, sign, verify } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';

/** Names the version too, so that an old archive cannot pass for a new one. */
async function statementOf(archive: string, version: string): Promise<Buffer> {
  const digest = createHash('sha512');
  await pipeline(createReadStream(archive), digest);
  return Buffer.from(`${version}\n${digest.digest('hex')}\n`);
}

export async function signArchive(
  archive: string,
  version: string,
  privateKey: string,
): Promise<string> {
  return sign(null, await statementOf(archive, version), privateKey).toString('base64');
}

export async function isSignedArchive(
  archive: string,
  version: string,
  signature: string,
  publicKey: string,
): Promise<boolean> {
  const statement = await statementOf(archive, version);
  return verify(null, statement, publicKey, Buffer.from(signature, 'base64'));
}
