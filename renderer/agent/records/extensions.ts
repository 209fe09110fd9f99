import { anyMap, optionalCount, optionalFlag, optionalText, textList, textMap, z } from './zod.ts';

const nameAndValue = z.object({ name: z.string(), value: z.string() });

const commandServer = z.object({
  name: z.string(),
  command: z.string(),
  args: textList.default([]),
  env: z.array(nameAndValue).default([]),
});

const httpServer = z.object({
  type: z.string().default('http'),
  name: z.string(),
  url: z.string(),
  headers: z.array(nameAndValue).default([]),
});

/** A transport this window cannot configure; its extension is listed nowhere, but breaks no list. */
const otherServer = z
  .object({
    name: z.string(),
    command: z.undefined().optional(),
    url: z.undefined().optional(),
  })
  .transform(({ name }) => ({ name }));

const builtin = z.object({
  type: z.literal('builtin'),
  name: z.string(),
  description: optionalText,
  display_name: optionalText,
  timeout: optionalCount,
  bundled: optionalFlag,
  available_tools: textList.nullish(),
});

const platform = builtin.omit({ timeout: true }).extend({ type: z.literal('platform') });

/** An extension as the agent server holds it. */
const nimbrelExtension = z.discriminatedUnion('type', [
  builtin,
  platform,
  z.object({
    type: z.literal('mcp'),
    server: z.union([commandServer, httpServer, otherServer]),
    envKeys: textList.optional(),
    description: optionalText,
    timeout: optionalCount,
    socket: optionalText,
    clientId: optionalText,
    clientSecretKey: optionalText,
    scopes: textList.optional(),
    bundled: optionalFlag,
    available_tools: textList.nullish(),
  }),
]);
export type NimbrelExtension = z.infer<typeof nimbrelExtension>;

/** An extension as screens and recipes write it. */
export const extensionConfig = z.discriminatedUnion('type', [
  builtin,
  platform,
  z.object({
    type: z.literal('stdio'),
    name: z.string(),
    description: optionalText,
    cmd: z.string(),
    args: textList.optional(),
    envs: textMap.optional(),
    env_keys: textList.optional(),
    timeout: optionalCount,
    cwd: optionalText,
    bundled: optionalFlag,
    available_tools: textList.nullish(),
  }),
  z.object({
    type: z.literal('streamable_http'),
    name: z.string(),
    description: optionalText,
    uri: z.string(),
    envs: textMap.optional(),
    env_keys: textList.optional(),
    headers: textMap.optional(),
    timeout: optionalCount,
    socket: optionalText,
    client_id: optionalText,
    client_secret_key: optionalText,
    scopes: textList.optional(),
    bundled: optionalFlag,
    available_tools: textList.nullish(),
  }),
]);
export type ExtensionConfig = z.infer<typeof extensionConfig>;

export const configuredNimbrelExtension = z.object({
  extension: nimbrelExtension,
  enabled: z.boolean(),
  configKey: optionalText,
});
export type ConfiguredNimbrelExtension = z.infer<typeof configuredNimbrelExtension>;

export const sessionNimbrelExtension = z.object({
  extension: nimbrelExtension,
  extensionKey: z.string(),
});

export const extensionLoadResult = z.object({
  name: z.string(),
  success: z.boolean(),
  error: optionalText,
});
export type ExtensionLoadResult = z.infer<typeof extensionLoadResult>;

const toolPermissionLevel = z.enum(['always_allow', 'ask_before', 'never_allow']);
export type ToolPermissionLevel = z.infer<typeof toolPermissionLevel>;

export interface ToolPermission {
  toolName: string;
  permission: ToolPermissionLevel;
}

/** A tool named "<extension>__<tool>"; `permission` is absent while nobody has set one. */
export const toolEntry = z.looseObject({
  name: z.string(),
  description: optionalText,
  permission: toolPermissionLevel.nullish(),
  inputSchema: z.unknown().optional(),
});
export type ToolEntry = z.infer<typeof toolEntry>;

export const toolCallResult = z.object({
  content: z.array(anyMap).nullish(),
  isError: optionalFlag,
  structuredContent: z.unknown().optional(),
  _meta: anyMap.nullish(),
});

/** A local app; the core receives the whole record when its window opens. */
const appRecord = z.looseObject({
  name: z.string(),
  uri: z.string(),
  description: optionalText,
  /** The names of the extensions that serve the app. */
  mcpServers: textList.optional(),
  width: z.number().nullish(),
  height: z.number().nullish(),
  resizable: optionalFlag,
  deletable: optionalFlag,
});
export type AppRecord = z.infer<typeof appRecord>;

/** What is no app record is left out, so that one odd entry hides no other app. */
export const appList = z
  .array(z.unknown())
  .transform((entries) => entries.flatMap((entry) => appRecord.safeParse(entry).data ?? []));

/** The entry of a read resource that the window uses, under either spelling of its fields. */
export const resourceContent = z.object({
  uri: z.unknown().optional(),
  mimeType: z.unknown().optional(),
  mime_type: z.unknown().optional(),
  text: z.unknown().optional(),
  blob: z.unknown().optional(),
  _meta: z.unknown().optional(),
  meta: z.unknown().optional(),
});
