import { isSecretField, redactSecrets } from '../../shared/secretPatterns.ts';
import { isSecretName } from '../config/environment.ts';
import { SECRET_MASK } from '../config/records.ts';
import { isObject } from '../../shared/jsonObject.ts';

/** Shorter values are also parts of harmless words. */
const SHORTEST_SECRET = 6;
/** All that stands under these names may let somebody in. */
const CARRIES_SECRETS = /^(headers|envs?)$/i;
const SECRET_OPTION = /^--?[\w-]*(key|token|secret|password|auth)(=|$)/i;

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  if (Array.isArray(value)) {
    // In a list of named values the names tell a reader much and nobody a secret.
    return value.flatMap((entry) =>
      textsIn(isObject(entry) && 'value' in entry ? entry['value'] : entry),
    );
  }
  return isObject(value) ? Object.values(value).flatMap(textsIn) : [];
}

/** Services also take their keys as a part of the address. */
function secretsInAddress(text: string): string[] {
  const url = /^(https?|wss?):/i.test(text) ? URL.parse(text) : null;
  if (!url) return [];
  const written = url.search.split('&').map((pair) => pair.slice(pair.indexOf('=') + 1));
  const keyLike = url.pathname.split('/').filter((part) => part.length >= 20 && /\d/.test(part));
  return [url.username, url.password, ...url.searchParams.values(), ...written, ...keyLike];
}

function secretsInArguments(list: readonly unknown[]): unknown[] {
  return list.flatMap((word, at) => {
    if (typeof word !== 'string') return [];
    const name = word.split('=')[0] ?? '';
    if (name !== word) return isSecretName(name) ? [word.slice(name.length + 1)] : [];
    if (word === '--header') return [String(list[at + 1]).replace(/^[^:]*:\s*/, '')];
    return SECRET_OPTION.test(word) ? [list[at + 1]] : [];
  });
}

/** The secrets that stand among settings: by their names, in headers, arguments and addresses. */
export function findSecrets(settings: unknown): string[] {
  if (typeof settings === 'string') return secretsInAddress(settings);
  if (Array.isArray(settings)) {
    return [...textsIn(secretsInArguments(settings)), ...settings.flatMap(findSecrets)];
  }
  if (!isObject(settings)) return [];
  return Object.entries(settings).flatMap(([name, value]) => {
    const isSecret =
      CARRIES_SECRETS.test(name) ||
      (typeof value === 'string' && name !== 'key' && isSecretName(name));
    return isSecret ? textsIn(value) : findSecrets(value);
  });
}

/** Settings without their secrets, also those that are too short to be searched for in texts. */
export function hideInSettings(settings: unknown, hide: Replacer): unknown {
  const own = new Set<unknown>(findSecrets(settings));
  return JSON.parse(
    JSON.stringify(settings, (field, value: unknown) =>
      own.has(value) ? SECRET_MASK : hide(field, value),
    ),
  );
}

export type Replacer = (field: string, value: unknown) => unknown;

/** Makes `JSON.stringify` leave out `secrets` and all that looks like one. */
export function secretHider(secrets: readonly string[]): Replacer {
  // A header's value begins with its scheme, a bridge's with its address.
  const parts = secrets.flatMap((secret) => [secret, secret.split(/[ |]/).at(-1) ?? '']);
  const long = parts.filter((secret) => secret.length >= SHORTEST_SECRET);
  const forms = long.flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1)]);
  const longestFirst = [...new Set(forms)].toSorted((a, b) => b.length - a.length);
  return (field, value) => {
    if (typeof value !== 'string') return value;
    if (isSecretField(field)) return SECRET_MASK;
    const hidden = longestFirst.reduce(
      (text, secret) => text.replaceAll(secret, SECRET_MASK),
      value,
    );
    return redactSecrets(hidden);
  };
}
