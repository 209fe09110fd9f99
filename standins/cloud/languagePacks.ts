/*
 * Serves prebuilt pack files from a folder beside the code, without credentials.
 */
import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { Refusal, type Route } from './contract.ts';

/** The syntax check packs, each under its digest, as `tools/language-packs/` built them. */
export function languagePackRoutes(): Route[] {
  const answer: Route['answer'] = async ({ path }) => {
    const file = join(import.meta.dirname, 'packs', basename(path));
    // Any failure to read, not just a missing file, ends in the 404 below.
    const bytes = await readFile(file).catch(() => undefined);
    if (!bytes) throw new Refusal(404, '没有这个检查包。');
    return { bytes, type: 'application/octet-stream' };
  };
  // Demands exactly 64 lowercase hexadecimal digits, so the last part of a matching path is a
  // plain file name.
  const path = /^\/orvane\/updates\/win-x64\/languages\/[0-9a-f]{64}\.bin$/;
  return [{ method: 'GET', path, credential: 'none', answer }];
}
