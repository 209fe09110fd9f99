import {
  chooseDefaultCloudModel,
  CLOUD_KEY_OWNER,
  CLOUD_PROVIDER_NAME,
  isCloudProvider,
} from '../../../shared/cloudModels.ts';
import { ownerIdOf, type SignInSummary } from '../../../shared/account.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { setConfigExtensionEnabled } from '../../agent/extensions/extensions.ts';
import {
  acpClearDefaults,
  acpCreateCustomProviderFromRequest,
  acpDeleteProviderConfig,
  acpListProviderDetails,
  acpReadDefaults,
  acpUpdateCustomProviderFromRequest,
} from '../../agent/providers/providers.ts';
import { readConfig, removeConfig, upsertConfig } from '../../shell/config/config.ts';
import { extensionsAtStart } from '../../shell/config/extensionsAtStart.ts';

const IMAGE_KEY = 'ORVANE_IMAGE_API_KEY';
const IMAGE_EXTENSION = 'orvane-image';

export interface ConfiguredModel {
  provider: string;
  model: string;
}

function providerRequest(account: SignInSummary) {
  return {
    engine: 'openai_compatible',
    display_name: CLOUD_PROVIDER_NAME,
    api_url: account.apiUrl,
    base_path: 'v1/chat/completions',
    api_key: account.apiKey,
    models: account.models,
    requires_auth: true,
    supports_streaming: true,
    preserves_thinking: true,
    toolshim: false,
  };
}

async function findCloudProvider(): Promise<string | undefined> {
  const providers = await acpListProviderDetails();
  return providers.find(
    ({ provider_type, metadata }) =>
      provider_type === 'Custom' && metadata.display_name === CLOUD_PROVIDER_NAME,
  )?.name;
}

/** Makes the account's models usable for the agent and answers the model to start with. */
export async function registerCloudAccount(account: SignInSummary): Promise<ConfiguredModel> {
  try {
    return await registerProvider(account);
  } catch (error) {
    // The core already belongs to the new account: the former one's key must not go on paying, and
    // the next start must ask for a sign-in again.
    await undoSignIn(account.username);
    throw error;
  }
}

async function registerProvider(account: SignInSummary): Promise<ConfiguredModel> {
  const request = providerRequest(account);
  const profile = await desktopBridge.orvaneGetProfile();
  const owner = profile && ownerIdOf(profile);
  // What the agent does for the former owner ends before it could pay with the new key.
  if ((await readConfig(CLOUD_KEY_OWNER)) !== owner) await upsertConfig(CLOUD_KEY_OWNER, '');
  const known = await findCloudProvider();
  const provider = known ?? (await acpCreateCustomProviderFromRequest(request)).provider_name;
  if (known) await acpUpdateCustomProviderFromRequest(known, request);
  // The core marks the models that see pictures in the provider's file; the agent reads it again.
  if (await desktopBridge.declareCloudVision(provider)) {
    await acpUpdateCustomProviderFromRequest(provider, request);
  }
  await upsertConfig(IMAGE_KEY, account.apiKey, true);
  await upsertConfig(CLOUD_KEY_OWNER, owner);
  await extensionsAtStart();
  await setConfigExtensionEnabled(IMAGE_EXTENSION, true);
  const defaults = known ? await acpReadDefaults().catch(() => null) : null;
  const current = defaults?.providerId === provider ? defaults.modelId : null;
  return { provider, model: chooseDefaultCloudModel(account.models, current) };
}

async function undoSignIn(username: string): Promise<void> {
  await Promise.allSettled([forgetCloudAccount(), desktopBridge.orvaneLogout(username)]);
}

/**
 * Undoes a sign-in in whose middle the program ended; answers whether there was one. The core has
 * the new account then, but the agent would go on paying with the former one's key.
 */
export async function undoBrokenSignIn(): Promise<boolean> {
  const [owner, profile] = await Promise.all([
    readConfig(CLOUD_KEY_OWNER),
    desktopBridge.orvaneGetProfile().catch(() => null),
  ]);
  if (typeof owner !== 'string' || !profile || owner === ownerIdOf(profile)) return false;
  await undoSignIn(profile.username);
  return true;
}

/**
 * Finishes a sign-out whose window went away before it had removed the key. The core is asked
 * last, and without a session it answers at once: a sign-in meanwhile keeps its key.
 */
export async function forgetKeyLeftBehind(): Promise<void> {
  if (typeof (await readConfig(CLOUD_KEY_OWNER)) !== 'string') return;
  // A failure says nothing about the session: the service may only be out of reach.
  const profile = await desktopBridge.orvaneGetProfile().catch(() => undefined);
  if (profile === null) await forgetCloudAccount().catch(forgetCloudAccount);
}

/** Takes the account's key and its models away from the agent. */
export async function forgetCloudAccount(): Promise<void> {
  const removed = await Promise.allSettled([forgetProviderKey(), removeConfig(IMAGE_KEY, true)]);
  // While a key may be left, its owner stays known.
  for (const attempt of removed) if (attempt.status === 'rejected') throw attempt.reason;
  await removeConfig(CLOUD_KEY_OWNER, false);
  const { providerId } = await acpReadDefaults();
  if (providerId && isCloudProvider(providerId)) await acpClearDefaults();
}

async function forgetProviderKey(): Promise<void> {
  const provider = await findCloudProvider();
  if (provider) await acpDeleteProviderConfig(provider);
}
