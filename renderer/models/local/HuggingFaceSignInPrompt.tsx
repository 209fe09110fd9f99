/*
 * Offers a Hugging Face sign-in as long as no usable credential is stored. The stored secrets are
 * read once on mount and again after a failed attempt, while a successful attempt hides the card
 * directly and then tells the parent.
 */
import { useEffect, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import {
  acpAuthenticateProvider,
  acpListProviderSecrets,
} from '../../agent/providers/providers.ts';
import { useIntl } from '../../shell/i18n.ts';
import { showErrorToast, showSuccessToast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { signInMessages as texts } from './localModelMessages.ts';

/**
 * The stored secret and the provider go by different ids: this one is looked up in the list, the
 * other starts the sign-in.
 */
const huggingFaceCredentialId = 'provider_cache:huggingface';
export const huggingFaceProviderId = 'huggingface';

async function isSignedIn(): Promise<boolean> {
  // A list that cannot be read counts as empty, so the prompt is shown.
  const secrets = await acpListProviderSecrets().catch(() => []);
  const own = secrets.find(({ id }) => id === huggingFaceCredentialId);
  return own !== undefined && own.hasSecret && own.status !== 'expired';
}

interface HuggingFaceSignInPromptProps {
  description: string;
  className?: string;
  onSignedIn?: () => void;
}

/** Shows nothing to whoever is signed in. */
export function HuggingFaceSignInPrompt({
  description,
  className,
  onSignedIn,
}: HuggingFaceSignInPromptProps) {
  const { formatMessage } = useIntl();
  // Starts false so that the card does not flash up for someone signed in before the first look
  // has ended.
  const [isNeeded, setIsNeeded] = useState(false);
  const [isBusy, setIsBusy] = useState(false);
  const look = () => isSignedIn().then((signedIn) => setIsNeeded(!signedIn));
  useEffect(() => void look(), []);

  async function signIn(): Promise<void> {
    setIsBusy(true);
    try {
      await acpAuthenticateProvider(huggingFaceProviderId);
      showSuccessToast({ title: formatMessage(texts.signedIn) });
      setIsNeeded(false);
      onSignedIn?.();
    } catch (error) {
      const reason = getErrorMessage(error, 'Unknown error');
      showErrorToast({ title: formatMessage(texts.failedToConfigure, { error: reason }) });
      // Visibility follows what is stored now, not the failed attempt. The button stays busy until
      // this look is over.
      await look();
    } finally {
      setIsBusy(false);
    }
  }

  if (!isNeeded) return null;
  return (
    <SettingsCard
      className={className}
      title={formatMessage(texts.title)}
      description={description}
      action={
        <Button size="sm" variant="outline" disabled={isBusy} onClick={() => void signIn()}>
          {isBusy && <Spinner />}
          {formatMessage(isBusy ? texts.signingIn : texts.signIn)}
        </Button>
      }
    />
  );
}
