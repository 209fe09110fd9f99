/*
 * Maintains two kinds of small files: the provider files of the agent server, in which vision
 * models get marked, and one text file per account or project that holds an access mode. Marking
 * goes from the folder listing through a check of each file to an edit of the parsed JSON, which
 * replaces the file only if that is unchanged since it was read. Access modes are checked against
 * a fixed list both when written and when read.
 */
import { createHash, randomUUID } from 'node:crypto';
import { lstatSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { renameSync, rmSync } from '../../agent-server/config/busyFiles.ts';
import type { AccessMode } from '../../shared/account.ts';
import { CLOUD_PROVIDER_NAME } from '../../shared/cloudModels.ts';
import { serviceOrigin } from '../cloud/serviceOrigin.ts';
import { writeFileAtomically } from '../lib/atomicWrite.ts';
import { isObject } from '../../shared/jsonObject.ts';

const CLOUD_PROVIDER_FILE = /^(custom_orvane_cloud(?:_\d+)?)\.json$/;

/**
 * Anchored at both ends, so a longer name such as `claude-opus-5-2-x` does not match. Dots are
 * escaped twice because the parts are strings.
 */
const VISION_MODEL = new RegExp(
  `^(?:${[
    'gpt-6\\.2-astra',
    'gpt-6\\.2-sol',
    'gpt-6\\.3-astra',
    'gemini-4-hydrogen(?:-low|-medium|-high|-xhigh)?',
    'gemini-4-carbon',
    'gemini-4-neon',
    'claude-(?:fable|haiku|opus|sonnet)-5(?:-[125])?',
  ].join('|')})$`,
);

/**
 * Marks the models of the maker's cloud that accept images, in the files where the agent server
 * keeps its providers. Answers whether a file was changed; one that cannot be marked is left alone.
 */
export function markVisionModels(agentRoot: string, providerId?: string): boolean {
  const folder = join(agentRoot, 'config', 'custom_providers');
  // `map` runs over all files before `includes` looks at the results; `some` would stop at the
  // first file changed.
  return cloudProviders(folder)
    .filter((id) => providerId === undefined || id === providerId)
    .map((id) => markProviderFile(join(folder, `${id}.json`), id))
    .includes(true);
}

/**
 * A folder that is missing or cannot be read counts as having no providers.
 */
function cloudProviders(folder: string): string[] {
  try {
    return readdirSync(folder).flatMap((name) => CLOUD_PROVIDER_FILE.exec(name)?.[1] ?? []);
  } catch {
    return [];
  }
}

function markProviderFile(path: string, id: string): boolean {
  // Lies beside the target, so that the rename stays within one file system.
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    // `lstatSync` does not follow links, so a link is left alone instead of being replaced by a
    // file.
    if (!lstatSync(path).isFile()) return false;
    const before = readFileSync(path, 'utf8');
    const provider: unknown = JSON.parse(before);
    // The order matters: `markModels` edits the parsed object, and its false means there is
    // nothing to write.
    if (!isCloudProvider(provider, id) || !markModels(provider.models)) return false;
    writeFileSync(temporary, JSON.stringify(provider, null, 2), { flag: 'wx', mode: 0o600 });
    // The agent server writes these files too: what it changed meanwhile is worth more.
    const unchanged = readFileSync(path, 'utf8') === before;
    if (unchanged) renameSync(temporary, path);
    else rmSync(temporary);
    return unchanged;
  } catch (error) {
    // `force` is needed because the failure may have come before the temporary file existed.
    rmSync(temporary, { force: true });
    console.warn('Unable to update Orvane Cloud vision metadata', error);
    return false;
  }
}

function isCloudProvider(value: unknown, id: string): value is { models: unknown[] } {
  return (
    isObject(value) &&
    value['name'] === id &&
    value['display_name'] === CLOUD_PROVIDER_NAME &&
    value['engine'] === 'openai' &&
    (value['base_url'] === serviceOrigin || value['base_url'] === `${serviceOrigin}/`) &&
    Array.isArray(value['models'])
  );
}

function markModels(models: unknown[]): boolean {
  const unmarked = models.filter(isObject).filter(({ name, supports_vision: known }) => {
    // Only a missing or null value is filled in; an explicit true or false stays.
    return typeof name === 'string' && VISION_MODEL.test(name) && (known ?? null) === null;
  });
  // The filter kept the same objects, so this changes the provider that the caller writes.
  for (const model of unmarked) model['supports_vision'] = true;
  return unmarked.length > 0;
}

const accessModes: readonly AccessMode[] = ['approve', 'smart_approve', 'auto'];

/** How much the agent may do unasked: the user's choice for the account, or for one project of it. */
export async function applyAccessDefault(
  userData: string,
  storageId: string,
  mode?: unknown,
  project?: unknown,
): Promise<AccessMode | undefined> {
  // A null project means the account itself. An invalid project throws here, before anything is
  // read or written.
  const file = join(userData, accessFileName(storageId, project ?? undefined));
  if (mode === undefined || mode === null) return findAccessMode(await loadText(file));
  const chosen = findAccessMode(mode);
  if (!chosen) throw new Error('无效的访问模式');
  await writeFileAtomically(file, chosen, { mode: 0o600 });
  return chosen;
}

function accessFileName(storageId: string, project: unknown): string {
  if (project !== undefined && (typeof project !== 'string' || !project.trim())) {
    throw new Error('无效的项目');
  }
  // The JSON array keeps the borders between its parts: plain joining would give `a` with `bc` and
  // `ab` with `c` the same file. Hashing makes a file name of any id or path.
  const owner = project === undefined ? storageId : JSON.stringify(['project', storageId, project]);
  return `orvane-access-${createHash('sha256').update(owner).digest('hex')}.txt`;
}

function findAccessMode(value: unknown): AccessMode | undefined {
  return accessModes.find((mode) => mode === value);
}

/**
 * Any failed read counts as no choice made.
 */
async function loadText(file: string): Promise<string | undefined> {
  return readFile(file, 'utf8').catch(() => undefined);
}
