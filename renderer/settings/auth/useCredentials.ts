/*
 * Keeps the list of stored provider secrets for a settings view, along with which entry is being
 * signed in, deleted or awaiting confirmation. Signing in and removing both hand their promise to
 * report, which shows the outcome as a toast and reloads the list after a success.
 */
import { useCallback, useEffect, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import {
  acpAuthenticateProvider,
  acpDeleteProviderSecret,
  acpListProviderSecrets,
} from '../../agent/providers/providers.ts';
import type { ProviderSecretEntry } from '../../agent/records/providers.ts';
import { type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { toastService } from '../../shell/toasts/toasts.ts';
import { authMessages as texts } from './authMessages.ts';

export function useCredentials() {
  const { formatMessage } = useIntl();
  // Undefined until the first load settles. A failed load sets an empty list, so a caller can tell
  // "still loading" from "nothing to show".
  const [credentials, setCredentials] = useState<readonly ProviderSecretEntry[]>();
  const [configuringId, setConfiguringId] = useState<string>();
  const [deletingId, setDeletingId] = useState<string>();
  const [toConfirm, setToConfirm] = useState<ProviderSecretEntry>();

  const load = useCallback(
    () =>
      acpListProviderSecrets().then(setCredentials, () => {
        toastService.error({ msg: formatMessage(texts.failedToLoad) });
        setCredentials([]);
      }),
    [formatMessage],
  );
  useEffect(() => void load(), [load]);

  // A failure of work ends here as a toast and is not thrown on, so signIn and remove reach the
  // line that clears their busy id either way.
  async function report(work: Promise<void>, done: MessageDescriptor, failed: MessageDescriptor) {
    try {
      await work;
      toastService.success({ msg: formatMessage(done) });
      await load();
    } catch (error) {
      const text = getErrorMessage(error, 'Unknown error');
      toastService.error({ msg: formatMessage(failed, { error: text }) });
    }
  }

  async function signIn(id: string, provider: string): Promise<void> {
    setConfiguringId(id);
    await report(acpAuthenticateProvider(provider), texts.signedIn, texts.failedToConfigure);
    setConfiguringId(undefined);
  }

  async function remove(id: string): Promise<void> {
    setDeletingId(id);
    // The entry to confirm is cleared only once the deletion has succeeded; after a failure it
    // stays set.
    const deleting = acpDeleteProviderSecret(id).then(() => setToConfirm(undefined));
    await report(deleting, texts.deleted, texts.failedToDelete);
    setDeletingId(undefined);
  }

  return { credentials, configuringId, deletingId, toConfirm, setToConfirm, signIn, remove };
}
