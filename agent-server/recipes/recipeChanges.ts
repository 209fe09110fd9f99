import { isDeepStrictEqual } from 'node:util';
import type { Document } from 'yaml';
import { isObject } from '../config/records.ts';
import type { JsonObject } from '../contracts.ts';

/** The fields that windows write. Only these can be missing because the user has emptied them. */
const windowFields = new Set(
  [
    'version title description instructions prompt activities author parameters extensions',
    'settings response sub_recipes retry nimbrel_provider nimbrel_model temperature max_turns',
    'key input_type requirement default options name path values sequential_when_repeated',
    'type display_name timeout bundled available_tools cmd args envs env_keys cwd uri headers',
    'socket client_id client_secret_key scopes json_schema contact metadata max_retries checks',
    'on_failure timeout_seconds on_failure_timeout_seconds',
  ]
    .join(' ')
    .split(' '),
);
/** Their fields count one by one; any other value is replaced whole. */
const groups = new Set(
  'settings author response retry parameters extensions sub_recipes'.split(' '),
);

/** Windows write these where nothing was given. */
function saysNothing(value: unknown): boolean {
  if (Array.isArray(value)) return value.length === 0;
  return value === undefined || value === null || value === '' || value === false;
}

function nameOf(entry: unknown): unknown {
  return isObject(entry) ? (entry['key'] ?? entry['name']) : undefined;
}

function withKeptFields(stored: JsonObject, next: JsonObject): JsonObject {
  const given = Object.entries(next).flatMap(([key, value]) => {
    const known = stored[key];
    if (saysNothing(value) && saysNothing(known)) return key in stored ? [[key, known]] : [];
    return [[key, groups.has(key) ? withKeptEntries(known, value) : value]];
  });
  const kept = Object.entries(stored).filter(
    ([key, value]) => !(key in next) && (!windowFields.has(key) || saysNothing(value)),
  );
  return { ...Object.fromEntries(given), ...Object.fromEntries(kept) };
}

function withKeptEntries(stored: unknown, next: unknown): unknown {
  if (isObject(stored) && isObject(next)) return withKeptFields(stored, next);
  if (!Array.isArray(stored) || !Array.isArray(next)) return next;
  return next.map((entry: unknown) =>
    withKeptEntries(
      stored.find((known) => nameOf(known) === nameOf(entry)),
      entry,
    ),
  );
}

/**
 * Writes what `next` changes of the `stored` recipe into its file. All else stays as its author
 * wrote it: comments, fields that windows do not know, and an empty list of extensions, which
 * forbids all tools and which windows leave out.
 */
export function changeRecipe(document: Document, stored: JsonObject, next: JsonObject): void {
  const merged = withKeptFields(stored, next);
  // The first version is what a recipe without one has.
  if (!('version' in stored) && merged['version'] === '1.0.0') delete merged['version'];
  for (const key of Object.keys(stored)) if (!(key in merged)) document.delete(key);
  for (const [key, value] of Object.entries(merged)) {
    if (!isDeepStrictEqual(stored[key], value)) document.set(key, document.createNode(value));
  }
}
