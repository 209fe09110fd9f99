/*
 * Draws the sign-in button for a provider's account and, below it, either a hint or the code that
 * the user must enter in the browser. A press calls onSignIn; the parent runs the sign-in and
 * reports back through signingIn and deviceCode. In the device code flow the hint stays until a
 * code arrives, then gives way to the address, the code and a copy button.
 */
import { Copy, LogIn } from 'lucide-react';
import type { ProviderDeviceCodeNotification } from '../../agent/records/notifications.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { ExternalLink } from './SetupSteps.tsx';

/**
 * The visit and enter texts stand on either side of the link, so the line reads Visit, the
 * address, and enter:, with the code beneath. A translation has to fit that order.
 */
const messages = defineMessages({
  signingIn: { id: 'providerConfigurationModal.signingIn', defaultMessage: 'Signing in...' },
  signInWith: {
    id: 'providerConfigurationModal.signInWith',
    defaultMessage: 'Sign in with {providerName}',
  },
  browserWindowHint: {
    id: 'providerConfigurationModal.browserWindowHint',
    defaultMessage: 'A browser window will open for you to complete the login.',
  },
  deviceCodeFlowHint: {
    id: 'providerConfigurationModal.deviceCodeFlowHint',
    defaultMessage:
      'A browser window will open. The verification code will appear here so you can enter it to complete sign-in.',
  },
  deviceCodeVisit: { id: 'providerConfigurationModal.deviceCodeVisit', defaultMessage: 'Visit' },
  deviceCodeAndEnter: {
    id: 'providerConfigurationModal.deviceCodeAndEnter',
    defaultMessage: 'and enter:',
  },
  deviceCodeCopy: { id: 'providerConfigurationModal.deviceCodeCopy', defaultMessage: 'Copy' },
});

interface ProviderSignInProps {
  providerName: string;
  /**
   * While true, the button is disabled and shows a spinner, so a press cannot start a second
   * sign-in.
   */
  signingIn: boolean;
  usesDeviceCode: boolean;
  /**
   * Undefined until a code has come. A code that remains after signingIn turns false is no longer
   * shown, as the panel needs both.
   */
  deviceCode: ProviderDeviceCodeNotification | undefined;
  onSignIn: () => void;
}

/** Sign-in with the provider's own account, in the browser. */
export function ProviderSignIn(props: ProviderSignInProps) {
  const { providerName, signingIn, usesDeviceCode, deviceCode, onSignIn } = props;
  const { formatMessage } = useIntl();
  // Chosen by the flow alone, so this text also fills the wait between the press and the arrival
  // of the code.
  const hint = usesDeviceCode ? messages.deviceCodeFlowHint : messages.browserWindowHint;
  return (
    <div className="grid justify-items-center gap-3 py-2">
      <Button size="lg" disabled={signingIn} onClick={onSignIn}>
        {signingIn ? <Spinner /> : <LogIn aria-hidden />}
        {signingIn
          ? formatMessage(messages.signingIn)
          : formatMessage(messages.signInWith, { providerName })}
      </Button>
      {usesDeviceCode && signingIn && deviceCode ? (
        <div className="grid justify-items-center gap-2 text-sm" aria-live="polite">
          <p className="text-center">
            {formatMessage(messages.deviceCodeVisit)}{' '}
            <ExternalLink url={deviceCode.verificationUri}>
              {deviceCode.verificationUri}
            </ExternalLink>{' '}
            {formatMessage(messages.deviceCodeAndEnter)}
          </p>
          <div className="flex items-center gap-3">
            <code className="font-mono text-heading-lg tracking-widest select-all">
              {deviceCode.userCode}
            </code>
            <Button
              variant="outline"
              size="sm"
              onClick={() => void navigator.clipboard.writeText(deviceCode.userCode)}
            >
              <Copy aria-hidden />
              {formatMessage(messages.deviceCodeCopy)}
            </Button>
          </div>
        </div>
      ) : (
        <p className="text-center text-sm text-text-secondary">{formatMessage(hint)}</p>
      )}
    </div>
  );
}
