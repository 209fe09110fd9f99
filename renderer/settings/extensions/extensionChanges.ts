/*
 * Carries out switching, updating and deleting for the settings page. Callers pass in the store,
 * which writes the entries, while tool permissions and header secrets are handled here because
 * they live outside the entry. The order of the steps matters: a new entry is written before the
 * old one goes, and secrets are dropped last. Toggling and updating may reject, whereas deleting
 * reports its own failure.
 */
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import type { ConfiguredExtension, ExtensionConfig } from '../../agent/extensions/extensions.ts';
import { moveToolPermissions } from '../../agent/extensions/tools.ts';
import { configKeyOf } from '../../shell/config/builtinExtensions.ts';
import { removeConfig } from '../../shell/config/config.ts';
import {
  getExtensionDisplayName,
  normalizeExtensionKey,
} from '../../shell/config/extensionNames.ts';
import {
  COMPONENT_MISSING,
  removeExtensionFromConfig,
  toggleExtensionDefault,
} from '../../shell/config/extensionSwitches.ts';
import { toastService } from '../../shell/toasts/toasts.ts';
import { isHeaderSecret } from './form/headerSecrets.ts';

/** The window's configuration; each of these reads the list anew when it has changed it. */
export interface ExtensionStore {
  addExtension: (name: string, config: ExtensionConfig, enabled: boolean) => Promise<void>;
  removeExtension: (name: string) => Promise<void>;
  /**
   * Takes the config key, unlike the two above, which take the name.
   */
  setExtensionEnabled: (configKey: string, enabled: boolean) => Promise<void>;
}

/** An extension whose program is among `missingKeys` can only be switched off. */
export async function toggleExtension(
  store: ExtensionStore,
  extension: ConfiguredExtension,
  missingKeys: readonly string[],
): Promise<void> {
  // Blocks switching on only. The call still resolves after the toast, so the caller sees no error
  // and its switch simply returns.
  if (!extension.enabled && missingKeys.includes(configKeyOf(extension))) {
    toastService.error({ title: getExtensionDisplayName(extension), msg: COMPONENT_MISSING });
    return;
  }
  // The direction comes from the present flag, not from the caller.
  return toggleExtensionDefault({
    toggle: extension.enabled ? 'toggleOff' : 'toggleOn',
    extensionConfig: extension,
    setEnabled: (enabled) => store.setExtensionEnabled(configKeyOf(extension), enabled),
  });
}

/**
 * Not every type of extension has env_keys, and the field may be unset; both give an empty list.
 */
const secretsOf = (config: ExtensionConfig | undefined) =>
  (config && 'env_keys' in config && config.env_keys) || [];

/** Variables stay, since others may share them; nobody could reach the secret of a lost header. */
async function dropHeaderSecrets(before: ExtensionConfig, after?: ExtensionConfig): Promise<void> {
  // If the old entry used two header secrets and the new one still names the first, just the
  // second is lost. Without a new entry, all header secrets of the old one are.
  const lost = secretsOf(before).filter(
    (key) => isHeaderSecret(key) && !secretsOf(after).includes(key),
  );
  await Promise.all(lost.map((key) => removeConfig(key, true)));
}

/** The old entry goes last, so that no failure on the way loses the extension. */
export async function updateExtension(
  store: ExtensionStore,
  before: ConfiguredExtension,
  after: ExtensionConfig,
): Promise<void> {
  // Takes the switch position from the old entry, so an edit never turns an extension on or off.
  await store.addExtension(after.name, after, before.enabled);
  // Compares the names as written, while the next step compares keys: a changed spelling may need
  // its permissions moved even when the entry stays under the same key.
  if (after.name !== before.name) await moveToolPermissions(before.name, after.name);
  // With an equal key the new entry has already replaced the old one, and removing it would delete
  // what was just saved.
  if (normalizeExtensionKey(after.name) !== configKeyOf(before)) {
    await store.removeExtension(before.name);
  }
  await dropHeaderSecrets(before, after);
}

export async function deleteExtension(
  store: ExtensionStore,
  extension: ConfiguredExtension,
): Promise<void> {
  const { name } = extension;
  try {
    await removeExtensionFromConfig({ name, removeFromConfig: store.removeExtension });
    // Starts after the entry is gone. If the removal rejects, permissions and secrets stay with
    // the extension that is still there.
    await Promise.all([moveToolPermissions(name), dropHeaderSecrets(extension)]);
  } catch (error) {
    // Does not throw again, so callers need not wait for the result or handle a rejection.
    console.error('Failed to delete extension:', error);
    toastService.error({ title: name, msg: getErrorMessage(error) });
  }
}
