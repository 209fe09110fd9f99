/*
 * Turns the record of an extension into one description of its server: a program to start, or a
 * URL with headers and perhaps a client sign-in. `describeServer` first fetches the secrets that
 * the record names, since they go into the headers and into the list of values to hide. The small
 * readers at the end drop entries of the wrong type without a word, while a missing address, a
 * socket or an unset client secret throws.
 */
import { resolve } from 'node:path';
import type { ConfigStore, ExtensionRecord, JsonObject } from '../../contracts.ts';
import { extensionEnvironment } from '../../config/environment.ts';
import { extensionName, extensionTimeout } from '../../config/records.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import type { Program } from './programTransport.ts';

export const SIGN_IN_NEEDED = '这个服务器要求登录。请在扩展的“请求头”里填写访问令牌。';
/** The server's own words follow. */
export const TOKEN_REFUSED = '访问令牌没有被接受，可能已过期：';

/** Where an extension is reached, in one form for all records that say so. */
export type McpServer = {
  name: string;
  /**
   * Counts silence and not the whole length of a call.
   */
  idleSeconds: number;
  /** Values that no error text may show. */
  secrets: string[];
} & (
  | { program: Program }
  | { url: URL; headers: Record<string, string>; signIn: ClientSignIn | undefined }
);

interface ClientSignIn {
  clientId: string;
  clientSecret: string;
  scope?: string;
}

/** Reads an `mcp` record, or the `stdio` and `streamable_http` records of recipes. */
export async function describeServer(
  record: ExtensionRecord,
  workingDir: string,
  config: ConfigStore,
): Promise<McpServer> {
  // An `mcp` record nests the server's details under `server`, recipes keep them at the top. The
  // keys of secrets and the sign-in are read from the outer record in both cases.
  const server = isObject(record['server']) ? record['server'] : record;
  const envKeys = texts(record['envKeys'] ?? record['env_keys']);
  // Keeps the order of `envKeys`, on which the lookup by index in `secretOf` relies.
  const values = await Promise.all(envKeys.map((key) => config.secret(key)));
  const common = {
    name: extensionName(record),
    idleSeconds: extensionTimeout(record),
    secrets: longOnes(values),
  };
  // A command wins over an address if a record has both.
  const command = server['command'] ?? server['cmd'];
  if (typeof command === 'string') {
    // The record's own pairs come last and so win over variables of the same name.
    const env = {
      ...(await extensionEnvironment(envKeys, config)),
      ...pairs(server['env'] ?? server['envs']),
    };
    // A relative `cwd` starts from the working directory, an absolute one replaces it, and none
    // leaves the working directory itself.
    const cwd = resolve(workingDir, typeof server['cwd'] === 'string' ? server['cwd'] : '');
    return { ...common, program: { command, args: texts(server['args']), cwd, env } };
  }
  const url = server['url'] ?? server['uri'];
  if (typeof url !== 'string' || !URL.canParse(url)) {
    throw new Error(`The extension ${common.name} has neither a command nor a valid address.`);
  }
  if (record['socket']) throw new Error('Extensions behind a local socket are not supported.');
  // A key whose secret is unset maps to an empty text, so its placeholder vanishes from the
  // header. A placeholder whose key the record does not list stays as written.
  const secretOf = new Map(envKeys.map((key, index) => [key, values[index] ?? '']));
  const headers = Object.entries(pairs(server['headers'])).map(([name, value]) => [
    name,
    value.replace(/\$\{(\w+)\}/g, (whole, key: string) => secretOf.get(key) ?? whole),
  ]);
  const signIn = await readSignIn(record, config);
  // Many write their token right into a header, often behind the word "Bearer".
  const given = longOnes(headers.flatMap(([, value = '']) => [value, value.replace(/^\w+ /, '')]));
  // From `Bearer abc123` both the whole value and `abc123` are kept, so an error that quotes the
  // token alone is covered too.
  const secrets = [...common.secrets, ...given];
  return { ...common, secrets, url: new URL(url), headers: Object.fromEntries(headers), signIn };
}

/** Short ones would hide parts of other words. */
const longOnes = (values: readonly (string | undefined)[]) =>
  values.flatMap((value) => (value && value.length >= 6 ? [value] : []));

/**
 * A record without both keys simply has no sign-in. One that names a secret which is not set
 * throws, so the cause is told before any connection is tried.
 */
async function readSignIn(
  record: JsonObject,
  config: ConfigStore,
): Promise<ClientSignIn | undefined> {
  const clientId = record['clientId'] ?? record['client_id'];
  const secretKey = record['clientSecretKey'] ?? record['client_secret_key'];
  if (typeof clientId !== 'string' || typeof secretKey !== 'string') return undefined;
  const clientSecret = await config.secret(secretKey);
  if (!clientSecret) throw new Error(`The secret ${secretKey} is not set.`);
  const scope = texts(record['scopes']).join(' ');
  // Scopes `a` and `b` become `a b`. Spreading an empty text adds nothing, so `scope` is then
  // absent and not empty.
  return { clientId, clientSecret, ...(scope && { scope }) };
}

function texts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];
}

/** Both forms of named values: a map, or a list of names with values. */
function pairs(value: unknown): Record<string, string> {
  // `[{ name: 'A', value: '1' }]` and `{ A: '1' }` both give `{ A: '1' }`. A number as value is
  // dropped, and of a name listed twice the last value stays.
  const entries = Array.isArray(value)
    ? value.filter(isObject).map((item): [unknown, unknown] => [item['name'], item['value']])
    : Object.entries(isObject(value) ? value : {});
  return Object.fromEntries(
    entries.filter(
      (entry): entry is [string, string] =>
        typeof entry[0] === 'string' && typeof entry[1] === 'string',
    ),
  );
}
