/*
 * Describes the agent's extension methods in one table and turns that table into a client with one
 * typed function per row. A row pairs a path with the type of its parameters, which exists only
 * for the compiler, and a schema that checks the reply at run time. The types at the end derive
 * the client's shape from the table, while `createNimbrelClient` builds the matching functions
 * from the same rows. A call sends its parameters through the request function it was given, waits
 * for the reply and hands back what the schema makes of it.
 */
import type { ContentBlock } from '@agentclientprotocol/sdk';
import type { NimbrelExtension, ToolPermission } from '../records/extensions.ts';
import {
  appList,
  configuredNimbrelExtension,
  sessionNimbrelExtension,
  toolCallResult,
  toolEntry,
} from '../records/extensions.ts';
import type { LocalModelSettings } from '../records/localModels.ts';
import {
  dictationDownloadProgress,
  dictationModel,
  dictationProviderStatus,
  huggingFaceModel,
  localDownloadProgress,
  localModelEntry,
  localModelSettings,
  modelVariant,
} from '../records/localModels.ts';
import type { CustomProviderFields, PreferenceKey, PreferenceValue } from '../records/providers.ts';
import {
  canonicalModelInfo,
  catalogProviderEntry,
  catalogTemplate,
  customProviderRecord,
  defaultModelChoice,
  preferenceValue,
  providerConfigField,
  providerEntry,
  providerSecretEntry,
  providerStatus,
  refreshSkip,
  setupCatalogEntry,
} from '../records/providers.ts';
import type { RecipeDraft, ScheduleConsent } from '../records/recipes.ts';
import { recipe, savedRecipe, subRecipeFile } from '../records/recipes.ts';
import { contextReport, promptTemplate, scheduledJob, sessionInfo } from '../records/sessions.ts';
import type { ImportSource, SourceTarget, SourceType } from '../records/sources.ts';
import {
  agentMention,
  importCandidate,
  importCounts,
  slashCommandEntry,
  sourceRecord,
} from '../records/sources.ts';
import {
  anyMap,
  checkAnswer,
  count,
  optionalCount,
  optionalText,
  textList,
  z,
} from '../records/zod.ts';

/** One extension method: the type of its parameters and the check of its result. */
interface Method<Params, Result> {
  /**
   * Callers receive the output of this schema and not the raw reply, so defaults are filled in and
   * transforms applied by the time they see it.
   */
  readonly result: z.ZodType<Result>;
  /** Never set: it only carries the type. */
  readonly params?: Params;
}

/** `method<Params>().gives({ …fields })`: a method whose result is a record with these fields. */
function method<Params = Record<never, never>>() {
  // Two calls are needed because TypeScript infers either all type arguments of a call or none.
  // `Params` appears in no argument and has to be written out, while the type of the result is
  // inferred from the schema in the second call. With `Params` left out, the operation still takes
  // an object, as in `configReadAll_unstable({})`.
  return {
    // `z.object` drops fields that are not listed: with `{ data: z.string() }`, a reply of `{
    // data: 'x', more: 1 }` becomes `{ data: 'x' }`. A field that callers start to use must
    // therefore be added to its row first.
    gives: <Shape extends z.ZodRawShape>(shape: Shape): Method<Params, Fields<Shape>> => ({
      result: z.object(shape),
    }),
    // For a schema that describes the whole reply and not one field of it. `defaults/read`,
    // `defaults/save` and `defaults/clear` share one in this way.
    givesRecord: <Result>(result: z.ZodType<Result>): Method<Params, Result> => ({ result }),
    /** Whatever the reply holds, nobody reads it. */
    givesNothing: (): Method<Params, void> => ({ result: nothing }),
  };
}
/**
 * This is the type after parsing, so a field with a default, such as `warnings`, is not optional
 * for callers even though the agent may leave it out.
 */
type Fields<Shape extends z.ZodRawShape> = z.infer<z.ZodObject<Shape>>;

/**
 * Accepts any reply, null and undefined included, and turns it into undefined. A request that
 * fails still rejects, so callers of such a method learn of success or failure and nothing else.
 */
const nothing = z.unknown().transform(() => undefined);

/**
 * This and the next three are joined with `&` to the other parameters of a row, so the field is
 * spelled the same way wherever it is needed.
 */
interface OfSession {
  sessionId: string;
}
interface OfProvider {
  providerId: string;
}
/**
 * Serves both the dictation and the local inference methods; the path tells which kind of model is
 * meant.
 */
interface OfModel {
  modelId: string;
}
/**
 * For methods that work on an existing schedule. `schedules/create` takes `id` instead, and the
 * two for a running job take `jobId`.
 */
interface OfSchedule {
  scheduleId: string;
}
/**
 * For objects whose fields are left open. Parameters are checked by the compiler alone and are
 * passed on as they are, so nothing examines the contents of such an object at run time on this
 * side.
 */
type Asked = Record<string, unknown>;

/** The agent's extension methods, by their path after `_nimbrel/unstable/`. */
const agentMethods = {
  'session/info': method<OfSession>().gives({ session: sessionInfo }),
  'session/rename': method<OfSession & { title: string }>().givesNothing(),
  'session/archive': method<OfSession>().givesNothing(),
  'session/unarchive': method<OfSession>().givesNothing(),
  'session/working-dir/update': method<OfSession & { workingDir: string }>().givesNothing(),
  'session/project/update': method<OfSession & { projectId?: string | null }>().givesNothing(),
  /** Deletes from this message on, or, where the agent knows no ids, from this second on. */
  'session/conversation/truncate': method<
    OfSession & { truncateFrom: number; _meta?: { messageId?: string | undefined } }
  >().givesNothing(),
  'session/export': method<OfSession & { format?: 'json' | 'markdown' }>().gives({
    data: z.string(),
  }),
  'session/import': method<{ input: string }>().gives({
    sessionId: z.string(),
    title: optionalText,
    updatedAt: optionalText,
    messageCount: count,
  }),
  'session/system-prompt/set': method<OfSession & { systemPrompt: string | null }>().givesNothing(),
  'session/steer': method<
    OfSession & { prompt?: ContentBlock[]; expectedRunId: string; _meta?: { foreign: true } }
  >().gives({ runId: z.string(), messageId: z.string() }),
  /** Without `paused` it only answers the state. */
  'session/pause': method<OfSession & { expectedRunId: string; paused?: boolean }>().gives({
    paused: z.boolean(),
  }),
  'session/extensions/list': method<OfSession>().gives({
    extensions: z.array(sessionNimbrelExtension),
  }),
  'session/extensions/add': method<OfSession & { extension: NimbrelExtension }>().givesNothing(),
  'session/extensions/remove': method<OfSession & { extensionKey: string }>().givesNothing(),
  'session/live-voice/availability': method<{
    /**
     * May be missing or null, so availability can be asked before there is a session; starting and
     * stopping both require one.
     */
    sessionId?: string | null;
    _meta?: Asked | null;
  }>().gives({ status: z.enum(['ready', 'unavailable']), message: z.string() }),
  'session/live-voice/start': method<
    OfSession & { offerSdp: string; instructions?: string | null; _meta?: Asked | null }
  >().gives({ interactionId: z.string(), answerSdp: z.string() }),
  'session/live-voice/stop': method<OfSession & { interactionId: string }>().givesNothing(),
  'diagnostics/get': method<OfSession & { level?: 'summary' | 'full' }>().gives({
    report: z.unknown(),
  }),
  'context/report': method<OfSession>().givesRecord(contextReport),

  'tools/list': method<OfSession & { extensionName?: string | null }>().gives({
    tools: z.array(toolEntry).nullish(),
  }),
  'tools/permissions/set': method<{ toolPermissions: ToolPermission[] }>().givesNothing(),
  'tools/permissions/move': method<{ from: string; to?: string | undefined }>().givesNothing(),
  /** `name` is the full name, "<extension>__<tool>". */
  'tools/call': method<
    OfSession & { extensionName: string; name: string; arguments: Asked }
  >().givesRecord(toolCallResult),
  'resources/read': method<OfSession & { uri: string; extensionName: string }>().gives({
    result: z.object({ contents: z.unknown().optional() }),
  }),
  'apps/list': method<{ sessionId?: string }>().gives({ apps: appList.nullish() }),
  'apps/export': method<{ name: string }>().gives({ html: z.string() }),
  'apps/import': method<{ html: string }>().givesNothing(),
  'apps/delete': method<{ name: string }>().givesNothing(),
  'apps/storage/read': method<{ uri: string }>().gives({ data: z.string() }),
  'apps/storage/change': method<{ uri: string; changes: unknown }>().givesNothing(),

  /** A secret's value comes back masked. */
  'config/read': method<{ key: string; isSecret?: boolean }>().gives({
    value: z.unknown().default(null),
  }),
  'config/upsert': method<{ key: string; value: unknown; isSecret?: boolean }>().givesNothing(),
  'config/remove': method<{ key: string; isSecret?: boolean }>().givesNothing(),
  'config/read-all': method().gives({ config: anyMap }),
  'config/extensions/list': method().gives({
    extensions: z.array(configuredNimbrelExtension),
    warnings: textList.default([]),
  }),
  'config/extensions/add': method<{
    /**
     * The call returns no key for the new entry. To change or remove it later, a caller has to
     * find its `configKey` through `config/extensions/list`.
     */
    extension: NimbrelExtension;
    enabled?: boolean;
  }>().givesNothing(),
  'config/extensions/check': method<{
    /**
     * The check has no result to read: the promise resolves when the agent accepts the extension
     * and rejects with the agent's error when it does not.
     */
    extension: NimbrelExtension;
    secrets: Record<string, string>;
    workingDir: string;
  }>().givesNothing(),
  'config/extensions/missing': method().gives({ configKeys: textList }),
  'config/extensions/remove': method<{ configKey: string }>().givesNothing(),
  'config/extensions/set-enabled': method<{
    /**
     * Comes from an entry of `config/extensions/list`, where it can be missing or null, so callers
     * must be ready for an entry without one.
     */
    configKey: string;
    enabled: boolean;
  }>().givesNothing(),
  'config/secrets/place': method().gives({ place: z.enum(['keychain', 'file']) }),
  'config/prompts/list': method().gives({ prompts: z.array(promptTemplate) }),
  'config/prompts/get': method<{ name: string }>().gives({
    name: z.string(),
    content: z.string(),
    defaultContent: z.string(),
    isCustomized: z.boolean(),
  }),
  'config/prompts/save': method<{ name: string; content: string }>().gives({
    message: z.string(),
  }),
  'config/prompts/reset': method<{ name: string }>().gives({ message: z.string() }),
  'preferences/read': method<{ keys?: PreferenceKey[] }>().gives({
    values: z.array(preferenceValue),
  }),
  'preferences/save': method<{ values?: PreferenceValue[] }>().givesNothing(),
  'defaults/read': method().givesRecord(defaultModelChoice),
  'defaults/save': method<OfProvider & { modelId?: string | null }>().givesRecord(
    defaultModelChoice,
  ),
  'defaults/clear': method().givesRecord(defaultModelChoice),

  'providers/list': method<{ providerIds?: string[] }>().gives({
    entries: z.array(providerEntry),
  }),
  'providers/supported-models/list': method<OfProvider>().gives({
    providerId: z.string(),
    models: textList,
  }),
  'providers/catalog/list': method<{ format?: string | null }>().gives({
    providers: z.array(catalogProviderEntry),
  }),
  'providers/setup/catalog/list': method().gives({ providers: z.array(setupCatalogEntry) }),
  'providers/catalog/template': method<OfProvider>().gives({ template: catalogTemplate }),
  'providers/custom/create': method<CustomProviderFields>().gives({
    providerId: z.string(),
    status: providerStatus,
  }),
  'providers/custom/read': method<OfProvider>().gives({
    provider: customProviderRecord,
    editable: z.boolean(),
    status: providerStatus,
  }),
  'providers/custom/update': method<OfProvider & CustomProviderFields>().gives({
    providerId: z.string(),
    status: providerStatus,
  }),
  'providers/custom/delete': method<OfProvider>().gives({ providerId: z.string() }),
  'providers/inventory/refresh': method<{ providerIds?: string[] }>().gives({
    refreshed: textList,
    skipped: z.array(refreshSkip).default([]),
  }),
  'providers/readiness/check': method<OfProvider>().gives({
    providerId: z.string(),
    ready: z.boolean(),
    error: optionalText,
  }),
  'providers/config/read': method<OfProvider>().gives({ fields: z.array(providerConfigField) }),
  'providers/config/status': method<{ providerIds?: string[] }>().gives({
    statuses: z.array(providerStatus),
  }),
  'providers/config/save': method<
    OfProvider & { fields: { key: string; value: string }[] }
  >().gives({ status: providerStatus }),
  'providers/config/delete': method<OfProvider>().gives({ status: providerStatus }),
  'providers/config/authenticate': method<OfProvider>().gives({ status: providerStatus }),
  'providers/secrets/list': method().gives({ secrets: z.array(providerSecretEntry) }),
  'providers/secrets/delete': method<{ id: string }>().givesNothing(),
  'providers/canonical-model-info': method<{ provider: string; model: string }>().gives({
    modelInfo: canonicalModelInfo.nullish(),
  }),

  'recipes/encode': method<{ recipe: RecipeDraft }>().gives({ deeplink: z.string() }),
  'recipes/decode': method<{ deeplink: string }>().gives({ recipe }),
  'recipes/scan': method<{ recipe: RecipeDraft; id?: string; unattended?: boolean }>().gives({
    has_security_warnings: z.boolean(),
    sub_recipes: z.array(subRecipeFile).default([]),
  }),
  'recipes/list': method().gives({
    recipes: z.array(savedRecipe),
    /** What is wrong with the files that are no recipes. */
    warnings: textList.default([]),
  }),
  'recipes/delete': method<{ id: string }>().givesNothing(),
  'recipes/schedule': method<
    { id: string; cron_schedule?: string | null } & Partial<ScheduleConsent>
  >().givesNothing(),
  'recipes/slash-command': method<{ id: string; slash_command?: string | null }>().givesNothing(),
  'recipes/save': method<{ recipe: RecipeDraft; id?: string }>().gives({
    id: z.string(),
    file_name: z.string(),
    file_path: z.string(),
  }),
  'recipes/parse': method<{ content: string }>().gives({ recipe }),
  'recipes/to-yaml': method<{ recipe: RecipeDraft }>().gives({ yaml: z.string() }),

  'schedules/list': method().gives({ jobs: z.array(scheduledJob) }),
  'schedules/sessions/list': method<OfSchedule & { limit: number }>().gives({
    sessions: z.array(sessionInfo),
  }),
  'schedules/create': method<
    { id: string; recipe: RecipeDraft; cron: string } & Partial<
      Pick<ScheduleConsent, 'allowedTexts'>
    >
  >().gives({ job: scheduledJob }),
  'schedules/changed-recipe': method<OfSchedule>().gives({
    recipe: recipe.optional(),
    recipeId: z.string().optional(),
  }),
  'schedules/allow': method<OfSchedule & ScheduleConsent>().givesNothing(),
  'schedules/delete': method<OfSchedule>().givesNothing(),
  'schedules/pause': method<OfSchedule>().givesNothing(),
  'schedules/unpause': method<OfSchedule>().givesNothing(),
  'schedules/update': method<OfSchedule & { cron: string }>().gives({ job: scheduledJob }),
  'schedules/run-now': method<OfSchedule>().gives({
    status: z.enum(['completed', 'cancelled']),
    sessionId: optionalText,
  }),
  'schedules/running-job/kill': method<{ jobId: string }>().gives({ message: z.string() }),
  'schedules/running-job/inspect': method<{ jobId: string }>().gives({
    running: z.boolean(),
    sessionId: optionalText,
    jobStartTime: optionalText,
    runningDurationSeconds: z.int().nullish(),
  }),

  'sources/list': method<{
    type?: SourceType | null;
    projectDir?: string | null;
    includeProjectSources?: boolean;
  }>().gives({ sources: z.array(sourceRecord) }),
  'sources/create': method<{
    type: SourceType;
    name: string;
    description: string;
    content: string;
    /**
     * Only creating and importing take a target; updating, deleting and exporting name a source by
     * its `type` and `path`.
     */
    target: SourceTarget;
    properties?: Asked;
  }>().gives({ source: sourceRecord }),
  'sources/update': method<{
    type: SourceType;
    path: string;
    name: string;
    description: string;
    content: string;
    /**
     * May be null here, which `sources/create` does not allow.
     */
    properties?: Asked | null;
  }>().gives({ source: sourceRecord }),
  'sources/delete': method<{ type: SourceType; path: string }>().givesNothing(),
  'sources/export': method<{ type: SourceType; path: string }>().gives({
    json: z.string(),
    filename: z.string(),
  }),
  'sources/import': method<{ data: string; target: SourceTarget }>().gives({
    sources: z.array(sourceRecord),
  }),
  'agent-mentions/list': method<{ cwd?: string | null; sessionId?: string | null }>().gives({
    agents: z.array(agentMention),
  }),
  'slash-commands/list': method<{ cwd?: string | null; sessionId?: string | null }>().gives({
    availableCommands: z.array(slashCommandEntry),
  }),

  'onboarding/import/scan': method<{ sources?: ImportSource[] }>().gives({
    candidates: z.array(importCandidate),
  }),
  'onboarding/import/apply': method<{
    candidateIds?: string[];
    enableImportedExtensions?: boolean;
  }>().gives({
    imported: importCounts,
    skipped: importCounts,
    warnings: textList.default([]),
    providerDefaults: defaultModelChoice.nullish(),
  }),

  /** `audio` is the recording as base64 text. */
  'dictation/transcribe': method<{ audio: string; mimeType: string; provider: string }>().gives({
    text: z.string(),
  }),
  'dictation/config': method().gives({
    providers: z.record(z.string(), dictationProviderStatus),
  }),
  'dictation/models/list': method().gives({ models: z.array(dictationModel) }),
  'dictation/models/download': method<OfModel>().givesNothing(),
  'dictation/models/download/progress': method<OfModel>().gives({
    progress: dictationDownloadProgress.nullish(),
  }),
  'dictation/models/cancel': method<OfModel>().givesNothing(),
  'dictation/models/delete': method<OfModel>().givesNothing(),

  'local-inference/models/list': method().gives({ models: z.array(localModelEntry) }),
  'local-inference/models/download': method<{
    /**
     * What is asked for and what the agent calls it are separate things: the reply carries a
     * `modelId`, and that is what the progress, cancel and delete methods take.
     */
    spec: string;
    backendId?: string | null;
    variantId?: string | null;
  }>().gives({ modelId: z.string() }),
  'local-inference/models/download/progress': method<OfModel>().gives({
    progress: localDownloadProgress.nullish(),
  }),
  'local-inference/models/download/cancel': method<OfModel>().givesNothing(),
  'local-inference/models/delete': method<OfModel>().givesNothing(),
  'local-inference/models/evict': method<OfModel>().givesNothing(),
  'local-inference/models/settings/read': method<OfModel>().gives({
    settings: localModelSettings,
  }),
  'local-inference/models/settings/update': method<
    OfModel & { settings: LocalModelSettings }
  >().gives({ settings: localModelSettings }),
  'local-inference/huggingface/search': method<{ query: string; limit?: number | null }>().gives({
    models: z.array(huggingFaceModel),
  }),
  'local-inference/huggingface/repo/variants': method<{ repoId: string }>().gives({
    variants: z.array(modelVariant),
    recommendedIndex: optionalCount,
    availableMemoryBytes: count,
    downloadedQuants: textList,
    downloadedVariants: textList,
  }),
  'local-inference/chat-templates/builtin/list': method().gives({ templates: textList }),
};

/**
 * Taken from the value, which has no type annotation of its own. An annotation such as
 * `Record<string, …>` would lose the literal paths and with them the names and types of all
 * operations.
 */
type AgentMethods = typeof agentMethods;

/** `session/live-voice/start` becomes `sessionLiveVoiceStart`. */
type CamelCase<Path extends string> = Path extends `${infer Word}/${infer Rest}`
  ? `${CamelCase<Word>}${Capitalize<CamelCase<Rest>>}`
  : Path extends `${infer Word}-${infer Rest}`
    ? `${Word}${Capitalize<CamelCase<Rest>>}`
    : Path;

/**
 * Takes the two type arguments back out of a row. For `session/export` that gives a function from
 * `OfSession & { format?: … }` to a promise of `{ data: string }`.
 */
type Call<Row> =
  Row extends Method<infer Params, infer Result>
    ? (params: Params, signal?: AbortSignal) => Promise<Result>
    : never;

/** One operation for each extension method; each checks what comes back. */
export type NimbrelAcpClient = {
  /**
   * Renames each path while mapping over the table, so a new row yields a typed operation with no
   * further change here. `session/working-dir/update` is split at the slashes first and at the
   * hyphen within a part next, which gives `sessionWorkingDirUpdate_unstable`.
   */
  readonly [Path in keyof AgentMethods as `${CamelCase<Path>}_unstable`]: Call<AgentMethods[Path]>;
};

/** `signal` takes the request back. */
export type SendRequest = (
  method: string,
  params: unknown,
  signal?: AbortSignal,
) => Promise<unknown>;

/**
 * Does at run time what `CamelCase` does for the compiler, and the two must agree: if they
 * differed, the type would promise an operation that the object does not have under that name, and
 * nothing would report it before the call.
 */
function operationName(path: string): string {
  // Removes each slash or hyphen and raises the character after it, so `config/read-all` becomes
  // `configReadAll`.
  const name = path.replace(/[/-](\w)/g, (_separator, letter: string) => letter.toUpperCase());
  return `${name}_unstable`;
}

/**
 * Knows nothing of the connection beyond `request`, so a test can pass a function that returns a
 * fixed reply. The operations hold no state, and several may run at the same time. Whatever
 * `request` rejects with reaches the caller unchanged, because the check only starts once there is
 * a reply.
 */
export function createNimbrelClient(request: SendRequest): NimbrelAcpClient {
  // Only the path and the schema are taken, as `params` has no value at run time. The return type
  // `unknown[]` keeps the pairs loose enough for the untyped `Object.fromEntries` below.
  const operations = Object.entries(agentMethods).map(([path, { result }]): unknown[] => {
    // The agent is asked under the full name with its prefix, while the check gets the short path,
    // which is what an error about a wrong reply names. Being async, it also turns an error thrown
    // by `request` itself into a rejection.
    const call = async (params: unknown, signal?: AbortSignal) =>
      checkAnswer<unknown>(
        path,
        result,
        await request(`_nimbrel/unstable/${path}`, params, signal),
      );
    return [operationName(path), call];
  });
  // The result is `any` here, so the compiler takes the declared return type on trust. That the
  // object really fits `NimbrelAcpClient` rests on `operationName` and on both sides being made
  // from the same table.
  return Object.fromEntries(operations);
}
