/*
 * Lists the stored credentials, each with a button to sign in or renew and one to delete, as far
 * as the credential permits them. State and calls to the agent come from `useCredentials`; the
 * section hands each row its credential and whether it is the one being worked on. Deleting takes
 * two steps: the row's button only puts the credential into `toConfirm`, which brings up the
 * dialog, and the dialog's confirmation calls `remove`.
 */
import { LogIn, RefreshCw, Trash2 } from 'lucide-react';
import type { ProviderSecretEntry } from '../../agent/records/providers.ts';
import { useModelAndProvider } from '../../models/useModelAndProvider.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { ConfirmationModal } from '../../shell/ui/ConfirmationModal.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { SettingRow, SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { authMessages as texts } from './authMessages.ts';
import { useCredentials } from './useCredentials.ts';

/** The providers' credentials by name; their values never come to the window. */
export function AuthSettingsSection() {
  const { formatMessage } = useIntl();
  // Needed only to warn in the dialog when the credential belongs to the provider in use.
  const { currentProvider } = useModelAndProvider();
  const { credentials, configuringId, deletingId, toConfirm, setToConfirm, signIn, remove } =
    useCredentials();
  // `credentials` is undefined until the list has arrived and empty when there are none; the first
  // shows a spinner, the second a text. While a deletion runs the dialog is told so through
  // `isSubmitting`.
  return (
    <SettingsCard
      id="auth"
      title={formatMessage(texts.title)}
      description={formatMessage(texts.description)}
    >
      {!credentials?.length && (
        <output className="flex items-center gap-2 border-t pt-3 text-text-secondary">
          {!credentials && <Spinner />}
          {formatMessage(credentials ? texts.empty : texts.loading)}
        </output>
      )}
      {credentials?.map((credential) => (
        <CredentialRow
          key={credential.id}
          credential={credential}
          isConfiguring={credential.id === configuringId}
          isDeleting={credential.id === deletingId}
          onSignIn={(provider) => void signIn(credential.id, provider)}
          onDelete={() => setToConfirm(credential)}
        />
      ))}
      {toConfirm && (
        <ConfirmationModal
          isOpen
          title={formatMessage(texts.deleteTitle)}
          message={formatMessage(texts.deleteMessage, {
            name: toConfirm.name,
            provider: toConfirm.providerDisplayName,
          })}
          detail={
            toConfirm.provider === currentProvider && formatMessage(texts.activeProviderWarning)
          }
          confirmLabel={formatMessage(texts.delete)}
          cancelLabel={formatMessage(texts.cancel)}
          confirmVariant="destructive"
          isSubmitting={deletingId !== undefined}
          onConfirm={() => void remove(toConfirm.id)}
          onCancel={() => setToConfirm(undefined)}
        />
      )}
    </SettingsCard>
  );
}

interface CredentialRowProps {
  credential: ProviderSecretEntry;
  isConfiguring: boolean;
  isDeleting: boolean;
  /**
   * Receives the credential's `configureProvider`, which can differ from its `provider`; the
   * section adds the credential's id.
   */
  onSignIn: (provider: string) => void;
  onDelete: () => void;
}

function CredentialRow(props: CredentialRowProps) {
  const { credential, isConfiguring, isDeleting, onSignIn, onDelete } = props;
  const { formatMessage, formatDate } = useIntl();
  const { storage, expiresAt, status, configureProvider } = credential;
  // Either sign is enough. A credential with `hasSecret: false` and `configured: true` is offered
  // for renewal, and one with neither for a first sign-in.
  const isKnown = credential.hasSecret || credential.configured;
  const SignInIcon = isKnown ? RefreshCw : LogIn;
  // Any storage other than the provider's cache is labelled as the secret store.
  const place =
    storage === 'provider_cache' ? texts.storageProviderCache : texts.storageSecretStore;
  // The badge's colour follows `status` and not a comparison of the date with the clock, so a past
  // date stays green until the status says `expired`. Without `expiresAt` there is no such badge,
  // whatever the status. The sign-in button needs both the permission and a `configureProvider`;
  // checking the latter also lets the click handler pass it on as a plain string. The buttons read
  // the same in each row, so `aria-describedby` ties them to the row they belong to. Each button
  // is disabled only while its own action runs.
  return (
    <SettingRow
      label={
        <span className="flex flex-wrap items-center gap-x-2 wrap-anywhere">
          {credential.providerDisplayName}
          <Badge>{formatMessage(place)}</Badge>
          {expiresAt && (
            <Badge tone={status === 'expired' ? 'danger' : 'success'}>
              {formatMessage(texts.expiresAt, {
                date: formatDate(expiresAt, { dateStyle: 'medium', timeStyle: 'short' }),
              })}
            </Badge>
          )}
        </span>
      }
      description={<span className="font-mono wrap-anywhere">{credential.name}</span>}
      control={({ 'aria-describedby': nameId }) => (
        <>
          {credential.canConfigure && configureProvider && (
            <Button
              size="sm"
              variant="outline"
              aria-describedby={nameId}
              disabled={isConfiguring}
              onClick={() => onSignIn(configureProvider)}
            >
              {isConfiguring ? <Spinner /> : <SignInIcon aria-hidden />}
              {formatMessage(isKnown ? texts.reauthorize : texts.signIn)}
            </Button>
          )}
          {credential.canDelete && (
            <IconButton
              label={formatMessage(texts.deleteCredential)}
              className="rounded-full"
              aria-describedby={nameId}
              disabled={isDeleting}
              onClick={onDelete}
            >
              {isDeleting ? <Spinner /> : <Trash2 aria-hidden />}
            </IconButton>
          )}
        </>
      )}
    />
  );
}
