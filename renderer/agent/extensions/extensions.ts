/*
 * Translates extension records between the agent's form and the flatter config used here, and
 * wraps the agent's requests about configured and session extensions. Answers pass through
 * `nimbrelExtensionToExtensionConfig`, which can leave an entry out, except in
 * `getConfiguredNimbrelExtensions`, which hands on the agent's own records. Configs on their way
 * out pass through `extensionConfigToNimbrelExtension` before the client is fetched, so an
 * unsupported type throws before a request is made. Configured extensions are changed by
 * `configKey`, those of a session by session id and `extensionKey`. No list is kept here: each
 * call asks the agent again.
 */
import { getAcpClient } from '../connection/acpConnection.ts';
import { passOverUnknownMethod } from '../connection/agentErrors.ts';
import type {
  ConfiguredNimbrelExtension,
  ExtensionConfig,
  NimbrelExtension,
} from '../records/extensions.ts';

export type { ExtensionConfig } from '../records/extensions.ts';

/**
 * An entry without `configKey` cannot be switched or removed through the functions below, as both
 * need the key.
 */
export type ConfiguredExtension = ExtensionConfig & {
  enabled: boolean;
  configKey?: string | undefined;
};
export type SessionExtension = ExtensionConfig & { extensionKey: string };

/** An empty list of tools means no choice was made; sent as it is, it would allow none. */
const chosenTools = (tools: string[] | null | undefined) => (tools?.length ? tools : undefined);

/** Undefined when the extension runs over a transport that this window cannot configure. */
function nimbrelExtensionToExtensionConfig(
  extension: NimbrelExtension,
): ExtensionConfig | undefined {
  const description = extension.description ?? '';
  const available_tools = chosenTools(extension.available_tools);
  // These types are flat already. The two fields after the spread must stay there to win over the
  // raw ones: a null description becomes '' and an empty tool list undefined.
  if (extension.type !== 'mcp') return { ...extension, description, available_tools };

  const { server, timeout, bundled } = extension;
  const env_keys = extension.envKeys ?? [];
  // The transport is told by which field the server has. Environment variables are carried as
  // `env_keys` only; the way back writes an empty `env`.
  if ('command' in server) {
    const { name, command: cmd, args } = server;
    return {
      type: 'stdio',
      name,
      description,
      cmd,
      args,
      env_keys,
      timeout,
      bundled,
      available_tools,
    };
  }
  // The list of headers becomes an object, so of two entries with the same name the later one
  // wins: A=1, A=2 gives { A: '2' }.
  if ('url' in server) {
    return {
      type: 'streamable_http',
      name: server.name,
      description,
      uri: server.url,
      headers: Object.fromEntries(server.headers.map(({ name, value }) => [name, value])),
      env_keys,
      timeout,
      socket: extension.socket,
      client_id: extension.clientId,
      client_secret_key: extension.clientSecretKey,
      scopes: extension.scopes ?? [],
      bundled,
      available_tools,
    };
  }
  // Both callers use `flatMap` and turn this into no entry at all.
  return undefined;
}

/**
 * The agent's record. Its JSON text also tells whether two extensions are the same, so the order of
 * the fields is fixed and what is not set is left out.
 */
export function extensionConfigToNimbrelExtension(config: ExtensionConfig): NimbrelExtension {
  // Null becomes undefined, which JSON leaves out, so null and unset compare as equal. An empty
  // description stays and counts as a difference.
  const description = config.description ?? undefined;
  // Not every member of the union declares `timeout`, hence the `in` test.
  const timeout = 'timeout' in config ? (config.timeout ?? undefined) : undefined;
  const bundled = config.bundled ?? undefined;
  const available_tools = chosenTools(config.available_tools);
  switch (config.type) {
    case 'builtin':
    case 'platform': {
      const { type, name } = config;
      const display_name = config.display_name ?? undefined;
      // A platform extension is sent without a timeout.
      return type === 'builtin'
        ? { type, name, description, display_name, timeout, bundled, available_tools }
        : { type, name, description, display_name, bundled, available_tools };
    }
    // Missing lists are written as empty ones, so a config without `args` gives the same text as
    // one with [].
    case 'stdio':
      return {
        type: 'mcp',
        server: { name: config.name, command: config.cmd, args: config.args ?? [], env: [] },
        envKeys: config.env_keys ?? [],
        description,
        timeout,
        bundled,
        available_tools,
      };
    // Headers keep the order of the object's keys, so the same headers in another order give
    // another text.
    case 'streamable_http':
      return {
        type: 'mcp',
        server: {
          type: 'http',
          name: config.name,
          url: config.uri,
          headers: Object.entries(config.headers ?? {}).map(([name, value]) => ({ name, value })),
        },
        envKeys: config.env_keys ?? [],
        description,
        timeout,
        socket: config.socket ?? undefined,
        clientId: config.client_id ?? undefined,
        clientSecretKey: config.client_secret_key ?? undefined,
        scopes: config.scopes ?? [],
        bundled,
        available_tools,
      };
    default:
      // A type added to the union without a case above fails to compile here, because `config` is
      // then no longer `never`.
      return unsupported(config);
  }
}

/** Recipes and stored settings may name a type that this version does not know. */
function unsupported(config: never): never {
  // `Object()` gives back a loosely typed value, so `type` can be read from a `never`.
  throw new Error(`Unsupported extension type for ACP: ${Object(config).type}`);
}

export function nimbrelExtensionName(extension: NimbrelExtension): string {
  return extension.type === 'mcp' ? extension.server.name : extension.name;
}

/**
 * Includes extensions that `getConfiguredExtensions` drops, but not the warnings.
 */
export async function getConfiguredNimbrelExtensions(): Promise<ConfiguredNimbrelExtension[]> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.configExtensionsList_unstable({})).extensions;
}

/** The extensions of the agent's configuration, with what it found odd in them. */
export async function getConfiguredExtensions(): Promise<{
  extensions: ConfiguredExtension[];
  warnings: string[];
}> {
  const { nimbrel } = await getAcpClient();
  const { extensions, warnings } = await nimbrel.configExtensionsList_unstable({});
  // Warnings are passed on whole, even when the extension they concern is dropped.
  return {
    extensions: extensions.flatMap(({ extension, enabled, configKey }) => {
      const config = nimbrelExtensionToExtensionConfig(extension);
      return config ? { ...config, enabled, configKey: configKey ?? undefined } : [];
    }),
    warnings,
  };
}

export async function addConfigExtension(config: ExtensionConfig, enabled: boolean): Promise<void> {
  const extension = extensionConfigToNimbrelExtension(config);
  const { nimbrel } = await getAcpClient();
  await nimbrel.configExtensionsAdd_unstable({ extension, enabled });
}

/** Fails with the reason when the extension does not come up. `secrets` are not stored. */
export async function checkExtension(
  config: ExtensionConfig,
  secrets: Record<string, string>,
  workingDir: string,
): Promise<void> {
  const extension = extensionConfigToNimbrelExtension(config);
  const { nimbrel } = await getAcpClient();
  // A rejection that the handler does not throw again ends as success, so a resolved promise does
  // not prove that the check ran.
  await nimbrel
    .configExtensionsCheck_unstable({ extension, secrets, workingDir })
    .catch(passOverUnknownMethod);
}

/** The keys of the application's own extensions whose programs the agent does not have. */
export async function getMissingExtensionKeys(): Promise<string[]> {
  const { nimbrel } = await getAcpClient();
  const answer = await nimbrel.configExtensionsMissing_unstable({}).catch(passOverUnknownMethod);
  // `answer` is undefined when the handler swallowed the failure; an empty list can therefore also
  // mean that the agent gave no answer.
  return answer?.configKeys ?? [];
}

export async function removeConfigExtension(configKey: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.configExtensionsRemove_unstable({ configKey });
}

export async function setConfigExtensionEnabled(
  configKey: string,
  enabled: boolean,
): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.configExtensionsSetEnabled_unstable({ configKey, enabled });
}

export async function getSessionExtensions(sessionId: string): Promise<SessionExtension[]> {
  const { nimbrel } = await getAcpClient();
  const { extensions } = await nimbrel.sessionExtensionsList_unstable({ sessionId });
  // Keys are checked before conversion, so an entry that would be dropped still counts. Keys a, b,
  // a throw at the third entry and no list is returned.
  const keys = new Set<string>();
  for (const { extensionKey } of extensions) {
    if (keys.has(extensionKey)) {
      throw new Error(`Duplicate session extension key '${extensionKey}'`);
    }
    keys.add(extensionKey);
  }
  return extensions.flatMap(({ extension, extensionKey }) => {
    const config = nimbrelExtensionToExtensionConfig(extension);
    return config ? { ...config, extensionKey } : [];
  });
}

/**
 * The new extension's key is not returned; `getSessionExtensions` delivers it.
 */
export async function addSessionExtension(
  sessionId: string,
  config: ExtensionConfig,
): Promise<void> {
  const extension = extensionConfigToNimbrelExtension(config);
  const { nimbrel } = await getAcpClient();
  await nimbrel.sessionExtensionsAdd_unstable({ sessionId, extension });
}

/**
 * Takes the `extensionKey` from `getSessionExtensions`, not the extension's name.
 */
export async function removeSessionExtension(
  sessionId: string,
  extensionKey: string,
): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.sessionExtensionsRemove_unstable({ sessionId, extensionKey });
}
