/*
 * Translates between the agent's provider methods and the shapes that the renderer's screens use.
 * Answers of the agent pass through converters that rename fields and settle absent values, and
 * the form of a custom provider takes the opposite way. Converting a provider entry also records
 * its display name in the shared name store. Refreshing and enabling a provider go on to poll its
 * entry until the agent no longer reports a refresh, and an abort signal can end that wait.
 * Defaults and the thinking effort apply beyond one session, while a session's own choice is set
 * through its config options.
 */
import { getAcpClient } from '../connection/acpConnection.ts';
import type {
  CanonicalModelInfo,
  CatalogProviderEntry,
  CustomProviderFields,
  CustomProviderRecord,
  ProviderConfigField,
  ProviderEntry,
  ProviderModel,
  ProviderSecretEntry,
} from '../records/providers.ts';
import { z } from '../records/zod.ts';
import { noteProviderName } from './providerNames.ts';

const POLL_STEP_MS = 100;
/**
 * 300 checks with a pause of 100 ms after each give a refresh at least 30 seconds, plus the time
 * that the requests take.
 */
const POLL_CHECKS = 300;

export interface ProviderConfigKey {
  name: string;
  required: boolean;
  secret: boolean;
  default: string | null;
  oauth_flow: boolean;
  device_code_flow: boolean;
  primary: boolean;
}

export interface KnownModel {
  name: string;
  /**
   * Undefined when the agent names no limit; a null from the agent is turned into undefined too.
   */
  context_limit?: number | undefined;
  reasoning?: boolean | undefined;
}

/** A provider as the model and provider screens list it. */
export interface ProviderDetails {
  /**
   * Holds the provider's id, not its title, which is `metadata.display_name`. For catalogue
   * entries the id carries a prefix.
   */
  name: string;
  is_configured: boolean;
  is_available: boolean;
  /**
   * Optional, like the other refresh fields, because a catalogue entry leaves them out.
   */
  is_refreshing?: boolean;
  last_refresh_error?: string | null;
  supports_refresh?: boolean;
  visible_in_setup: boolean;
  deprecated: boolean;
  replacement?: string | null;
  provider_type: string;
  featured: boolean;
  uses_acp: boolean;
  metadata: {
    name: string;
    display_name: string;
    description: string;
    default_model: string;
    model_doc_link: string;
    setup_steps?: string[];
    config_keys: ProviderConfigKey[];
    known_models: KnownModel[];
  };
}

/** What the form of a custom provider holds. */
export interface CustomProviderRequest {
  engine: string;
  display_name: string;
  api_url: string;
  api_key?: string | null | undefined;
  models: string[];
  supports_streaming?: boolean | null | undefined;
  headers?: Record<string, string> | null | undefined;
  requires_auth: boolean;
  catalog_provider_id?: string | null | undefined;
  base_path?: string | null | undefined;
  toolshim: boolean;
  preserves_thinking?: boolean | null | undefined;
}

/**
 * Three outcomes: `connectionChecked` false means the provider is unavailable and was not asked;
 * true with an error text means it is not ready; true with null means that the readiness check
 * passed.
 */
export interface ProviderCheckResult {
  readonly provider: ProviderDetails;
  readonly connectionChecked: boolean;
  readonly readinessError: string | null;
}

/**
 * A field is missing when the agent's last answer held no usable option for it.
 */
export interface SessionModelChoice {
  providerId?: string;
  modelId?: string;
}

/**
 * Converting the entries also notes their names, so loading this list lets `providerName` show
 * titles instead of ids.
 */
export async function acpListProviderDetails(): Promise<ProviderDetails[]> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.providersList_unstable({})).entries.map(toProviderDetails);
}

export async function acpListSetupProviderDetails(): Promise<ProviderDetails[]> {
  return (await acpListProviderDetails()).filter((provider) => provider.visible_in_setup);
}

/**
 * A provider that is hidden from setup is still listed once it is configured, so that its settings
 * stay reachable.
 */
export async function acpListSettingsProviderDetails(): Promise<ProviderDetails[]> {
  return (await acpListProviderDetails()).filter(
    (provider) => provider.visible_in_setup || provider.is_configured,
  );
}

/**
 * Rejects for an id that the agent does not list, whereas `acpListProviderModels` answers such an
 * id with an empty list.
 */
export async function acpGetProviderDetails(providerId: string): Promise<ProviderDetails> {
  return toProviderDetails(await fetchKnownProvider(providerId));
}

/** Checks that the provider answers and, where it can, waits for its new list of models. */
export async function acpRefreshProviderDetails(
  providerId: string,
  signal?: AbortSignal,
): Promise<ProviderCheckResult> {
  throwIfAborted(signal);
  const entry = await fetchKnownProvider(providerId, signal);
  const provider = toProviderDetails(entry);
  if (!entry.available) return { provider, connectionChecked: false, readinessError: null };

  const { nimbrel } = await getAcpClient();
  const { ready, error } = await nimbrel.providersReadinessCheck_unstable({ providerId });
  // The signal is not handed to the request, so an abort during the readiness check takes effect
  // only when its answer is in.
  throwIfAborted(signal);
  if (!ready) {
    const readinessError = error ?? 'Provider is not ready';
    return { provider, connectionChecked: true, readinessError };
  }
  if (!entry.supportsRefresh) return { provider, connectionChecked: true, readinessError: null };

  const { refreshed, skipped } = await nimbrel.providersInventoryRefresh_unstable({
    providerIds: [providerId],
  });
  // A refresh that someone else started counts as well: the agent then skips this provider, but
  // its new models are still to come.
  const isRunning =
    refreshed.includes(providerId) ||
    skipped.some((skip) => skip.providerId === providerId && skip.reason === 'already_refreshing');
  // When no refresh is running, one look suffices to fetch the current entry. If even that look
  // shows a refresh, the call rejects with the timeout error after one pause.
  return {
    provider: await waitUntilRefreshed(providerId, isRunning ? POLL_CHECKS : 1, signal),
    connectionChecked: true,
    readinessError: null,
  };
}

/** Has the agent ask the provider for its models; the provider is `is_refreshing` meanwhile. */
export async function acpRefreshProviderModels(providerId: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  // Which providers were skipped is not looked at, and the end of the refresh is not awaited;
  // `acpRefreshProviderDetails` does both.
  await nimbrel.providersInventoryRefresh_unstable({ providerIds: [providerId] });
}

export async function acpListProviderModels(providerId: string): Promise<ProviderModel[]> {
  return (await fetchProvider(providerId))?.models ?? [];
}

export async function acpListCatalogProviderDetails(): Promise<ProviderDetails[]> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.providersCatalogList_unstable({})).providers.map(toCatalogDetails);
}

export async function acpGetCustomProvider(providerId: string): Promise<{
  provider: CustomProviderRecord;
  editable: boolean;
  status: { providerId: string; isConfigured: boolean };
}> {
  const { nimbrel } = await getAcpClient();
  return nimbrel.providersCustomRead_unstable({ providerId });
}

export async function acpCreateCustomProviderFromRequest(
  request: CustomProviderRequest,
): Promise<{ provider_name: string }> {
  const { nimbrel } = await getAcpClient();
  const fields = toCustomProviderFields(request);
  // The form's side calls the new id `provider_name`; it is the id that the agent assigned, not
  // the display name.
  return { provider_name: (await nimbrel.providersCustomCreate_unstable(fields)).providerId };
}

export async function acpUpdateCustomProviderFromRequest(
  providerId: string,
  request: CustomProviderRequest,
): Promise<void> {
  const { nimbrel } = await getAcpClient();
  const fields = toCustomProviderFields(request);
  // The whole form is sent, not just what changed, so the request must hold the values that are to
  // stay.
  await nimbrel.providersCustomUpdate_unstable({ providerId, ...fields });
}

export async function acpDeleteCustomProvider(providerId: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.providersCustomDelete_unstable({ providerId });
}

export async function acpReadProviderConfig(providerId: string): Promise<ProviderConfigField[]> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.providersConfigRead_unstable({ providerId })).fields;
}

export async function acpSaveProviderConfig(
  providerId: string,
  fields: { key: string; value: string }[],
): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.providersConfigSave_unstable({ providerId, fields });
}

export async function acpDeleteProviderConfig(providerId: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.providersConfigDelete_unstable({ providerId });
}

/** Marks a provider that needs no settings as configured and waits for its models. */
export async function acpEnableProvider(
  providerId: string,
  signal?: AbortSignal,
): Promise<ProviderDetails> {
  throwIfAborted(signal);
  await acpSaveProviderConfig(providerId, []);
  // An abort here stops the waiting only; the configuration has already been saved.
  throwIfAborted(signal);
  return waitUntilRefreshed(providerId, POLL_CHECKS, signal);
}

export async function acpAuthenticateProvider(providerId: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.providersConfigAuthenticate_unstable({ providerId });
}

/** Where the agent keeps a key that is typed now. */
export async function readSecretsPlace(): Promise<'keychain' | 'file'> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.configSecretsPlace_unstable({})).place;
}

export async function acpListProviderSecrets(): Promise<ProviderSecretEntry[]> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.providersSecretsList_unstable({})).secrets;
}

export async function acpDeleteProviderSecret(id: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.providersSecretsDelete_unstable({ id });
}

export async function acpGetCanonicalModelInfo(
  provider: string,
  model: string,
): Promise<CanonicalModelInfo | null> {
  const { nimbrel } = await getAcpClient();
  const answer = await nimbrel.providersCanonicalModelInfo_unstable({ provider, model });
  return answer.modelInfo ?? null;
}

/** The provider and model of new sessions. */
export async function acpReadDefaults(): Promise<{
  providerId: string | null;
  modelId: string | null;
}> {
  const { nimbrel } = await getAcpClient();
  const { providerId, modelId } = await nimbrel.defaultsRead_unstable({});
  // Absent and null both become null, which stands for no default.
  return { providerId: providerId ?? null, modelId: modelId ?? null };
}

export async function acpSaveDefaults(providerId: string, modelId: string | null): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.defaultsSave_unstable({ providerId, modelId });
}

export async function acpClearDefaults(): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.defaultsClear_unstable({});
}

const EFFORT_KEY = 'nimbrelThinkingEffort';

export async function acpReadThinkingEffort(): Promise<string | null> {
  const { nimbrel } = await getAcpClient();
  const { values } = await nimbrel.preferencesRead_unstable({ keys: [EFFORT_KEY] });
  // The value is looked up by its key and may have another type than text; such a value counts as
  // not set.
  const effort = values.find(({ key }) => key === EFFORT_KEY)?.value;
  return typeof effort === 'string' ? effort : null;
}

export async function acpSaveThinkingEffort(effort: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.preferencesSave_unstable({ values: [{ key: EFFORT_KEY, value: effort }] });
}

/**
 * Accepts only the two options that a session choice consists of. Others, such as a mode, fail to
 * parse and are thereby passed over.
 */
const selectOption = z.object({
  id: z.enum(['provider', 'model']),
  type: z.literal('select'),
  currentValue: z.string(),
});

/** Changes one session only; answers what the agent then uses. */
export async function acpSetSessionProviderModel(
  sessionId: string,
  providerId: string,
  modelId?: string | null,
  thinkingEffort?: string | null,
): Promise<SessionModelChoice> {
  const { connection } = await getAcpClient();
  const set = (configId: string, value: string) =>
    connection.agent.request<unknown>('session/set_config_option', { sessionId, configId, value });
  // The steps run one after the other, provider first, because the model is chosen within it. Each
  // answer replaces the one before, so the choice is read from the state after the last step. If a
  // step fails, the earlier ones stay in force.
  let answer = await set('provider', providerId);
  // Null, undefined and an empty id all leave the model to the agent. The effort below is tested
  // by type instead, so an empty string would be sent.
  if (modelId) answer = await set('model', modelId);
  if (typeof thinkingEffort === 'string') answer = await set('thinking_effort', thinkingEffort);

  const choice: SessionModelChoice = {};
  // The answer is read rather than the arguments, since the agent may settle on another model than
  // the one asked for.
  for (const option of configOptionsOf(answer)) {
    const { data } = selectOption.safeParse(option);
    if (data?.id === 'provider') choice.providerId = data.currentValue;
    if (data?.id === 'model') choice.modelId = data.currentValue;
  }
  return choice;
}

const configOptions = z.object({ configOptions: z.array(z.unknown()) });

/**
 * An answer of an unexpected shape yields no options, and so an empty choice instead of an error.
 */
const configOptionsOf = (answer: unknown) =>
  configOptions.safeParse(answer).data?.configOptions ?? [];

async function fetchProvider(providerId: string): Promise<ProviderEntry | undefined> {
  const { nimbrel } = await getAcpClient();
  const { entries } = await nimbrel.providersList_unstable({ providerIds: [providerId] });
  // The id is compared again even though the request names it, so an entry for another provider is
  // never taken for this one.
  return entries.find((entry) => entry.providerId === providerId);
}

async function fetchKnownProvider(
  providerId: string,
  signal?: AbortSignal,
): Promise<ProviderEntry> {
  const entry = await fetchProvider(providerId);
  // Checked before the missing entry, so a caller that has stopped gets an `AbortError` and not a
  // complaint about the provider.
  throwIfAborted(signal);
  if (!entry) throw new Error(`Unknown provider: ${providerId}`);
  return entry;
}

/**
 * Looks at the provider up to `checks` times and returns the first entry that is not refreshing.
 * With 1 it fetches once; with 300 it goes on for about half a minute or longer. An unknown
 * provider or an abort rejects at once, without using up the remaining checks.
 */
async function waitUntilRefreshed(
  providerId: string,
  checks: number,
  signal?: AbortSignal,
): Promise<ProviderDetails> {
  // Used in the timeout message only: the id until an entry has brought the display name.
  let name = providerId;
  for (let check = 0; check < checks; check += 1) {
    throwIfAborted(signal);
    const entry = await fetchKnownProvider(providerId, signal);
    if (!entry.refreshing) return toProviderDetails(entry);
    name = entry.providerName;
    await pause(POLL_STEP_MS, signal);
  }
  throw new Error(`Timed out while checking ${name}`);
}

/**
 * The name `AbortError` is what lets callers tell a stopped wait from a failed one.
 */
const aborted = () => new DOMException('The operation was aborted', 'AbortError');

function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw aborted();
}

/**
 * Expects a signal that is not yet aborted: a signal fires its event once, so a listener added
 * afterwards would hear nothing and the pause would last its full time. The polling loop therefore
 * checks the signal before it pauses.
 */
function pause(ms: number, signal: AbortSignal | undefined): Promise<void> {
  return new Promise((resolve, reject) => {
    // `timer` is declared further down, but this runs only after the listener is added, when the
    // timer already exists.
    const stop = () => {
      clearTimeout(timer);
      reject(aborted());
    };
    const timer = setTimeout(() => {
      // One signal serves the whole wait, so without this a long poll would leave a listener
      // behind for each finished pause, up to 300 of them.
      signal?.removeEventListener('abort', stop);
      resolve();
    }, ms);
    signal?.addEventListener('abort', stop, { once: true });
  });
}

/**
 * Has a side effect besides converting: the display name goes into the shared store. Optional
 * texts become null, while a model's missing limit or reasoning flag becomes undefined, as
 * `KnownModel` has it.
 */
function toProviderDetails(entry: ProviderEntry): ProviderDetails {
  noteProviderName(entry.providerId, entry.providerName);
  return {
    name: entry.providerId,
    is_configured: entry.configured,
    is_available: entry.available,
    is_refreshing: entry.refreshing,
    last_refresh_error: entry.lastRefreshError ?? null,
    supports_refresh: entry.supportsRefresh,
    visible_in_setup: entry.visibleInSetup,
    deprecated: entry.deprecated,
    replacement: entry.replacement ?? null,
    provider_type: entry.providerType,
    featured: entry.featured,
    uses_acp: entry.acp,
    metadata: {
      name: entry.providerId,
      display_name: entry.providerName,
      description: entry.description,
      default_model: entry.defaultModel,
      model_doc_link: '',
      setup_steps: entry.setupSteps,
      config_keys: entry.configKeys.map((key) => ({
        name: key.name,
        required: key.required,
        secret: key.secret,
        default: key.default,
        oauth_flow: key.oauthFlow,
        device_code_flow: key.deviceCodeFlow,
        primary: key.primary,
      })),
      known_models: entry.models.map(({ id, contextLimit, reasoning }) => ({
        name: id,
        context_limit: contextLimit ?? undefined,
        reasoning: reasoning ?? undefined,
      })),
    },
  };
}

function toCatalogDetails(entry: CatalogProviderEntry): ProviderDetails {
  const name = `catalog_${entry.providerId}`;
  return {
    name,
    is_configured: false,
    is_available: false,
    visible_in_setup: true,
    deprecated: false,
    provider_type: 'Catalog',
    featured: false,
    uses_acp: false,
    metadata: {
      name,
      display_name: entry.name,
      description: new URL(entry.apiUrl).host,
      default_model: '',
      model_doc_link: entry.docUrl,
      config_keys: [],
      known_models: [],
    },
  };
}

/**
 * An empty key becomes null, so an untouched key field is not sent as an empty key. The other
 * optional fields turn only null or undefined into null, so an empty base path stays an empty
 * string. Headers are left out of the request altogether when the form has none, but an empty
 * headers object is sent.
 */
function toCustomProviderFields(request: CustomProviderRequest): CustomProviderFields {
  return {
    engine: request.engine,
    displayName: request.display_name,
    apiUrl: request.api_url,
    apiKey: request.api_key || null,
    models: request.models,
    supportsStreaming: request.supports_streaming ?? null,
    ...(request.headers && { headers: request.headers }),
    requiresAuth: request.requires_auth,
    catalogProviderId: request.catalog_provider_id ?? null,
    basePath: request.base_path ?? null,
    preservesThinking: request.preserves_thinking ?? null,
    toolshim: request.toolshim,
  };
}
