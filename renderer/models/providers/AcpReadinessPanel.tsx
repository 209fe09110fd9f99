/*
 * Shows whether a provider's adapter is found and its connection works, and offers the next step
 * once both hold. Mounting starts a check; `checkAgain` and `proceed` start later calls, and all
 * of them go through `run`, which lets one call count at a time. A check's answer lands in
 * `result`, from which messages, setup steps and buttons are derived, while a thrown error goes to
 * `onError`. `proceed` enables the provider and hands the fresh details to `onConfigured`.
 */
import { CircleAlert, CircleCheck, RotateCw } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import {
  acpEnableProvider,
  acpRefreshProviderDetails,
  type ProviderCheckResult,
  type ProviderDetails,
} from '../../agent/providers/providers.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { renderStepWithLinks, SetupSteps } from './SetupSteps.tsx';

const messages = defineMessages({
  adapterFound: { id: 'acpReadinessPanel.adapterFound', defaultMessage: 'ACP adapter found' },
  adapterNotFound: {
    id: 'acpReadinessPanel.adapterNotFound',
    defaultMessage: 'ACP adapter not found',
  },
  connected: { id: 'acpReadinessPanel.connected', defaultMessage: 'Connected successfully' },
  connectionNotChecked: {
    id: 'acpReadinessPanel.connectionNotChecked',
    defaultMessage: 'Check your account connection before continuing.',
  },
  authenticationHelp: {
    id: 'acpReadinessPanel.authenticationHelp',
    defaultMessage: 'Sign in through the provider CLI, then check again.',
  },
  checkAgain: { id: 'acpReadinessPanel.checkAgain', defaultMessage: 'Check again' },
  checking: { id: 'acpReadinessPanel.checking', defaultMessage: 'Checking...' },
});

/**
 * An aborted call is an expected end, so it must not be reported to the user as a failure.
 */
const isAbortError = (error: unknown): boolean =>
  error instanceof Error && error.name === 'AbortError';

interface AcpReadinessPanelProps {
  provider: ProviderDetails;
  actionLabel: string;
  removeLabel?: string;
  onConfigured: (provider: ProviderDetails) => void | Promise<void>;
  onRemove?: () => void;
  onError: (text: string) => void;
}

/** Checks a provider whose program and account are set up outside this application. */
export function AcpReadinessPanel({
  provider,
  actionLabel,
  removeLabel,
  onConfigured,
  onRemove,
  onError,
}: AcpReadinessPanelProps) {
  const { formatMessage } = useIntl();
  // Starts as true, so the first render already shows the spinner and no verdict from before the
  // check.
  const [checking, setChecking] = useState(true);
  const [result, setResult] = useState<ProviderCheckResult>({
    provider,
    connectionChecked: false,
    readinessError: null,
  });
  // The controller of the newest call, kept so that the next call or unmounting can abort it.
  const running = useRef<AbortController>(undefined);

  /** Ends the call before; only the newest one says that the checking is over. */
  async function run(work: (signal: AbortSignal) => Promise<void>): Promise<void> {
    // Once aborted, the old call finds its own `signal.aborted` set when it ends, so its `finally`
    // leaves `checking` on for the call that replaced it.
    running.current?.abort();
    const { signal } = (running.current = new AbortController());
    try {
      await work(signal);
    } catch (error) {
      // The signal is looked at as well as the error's name, because a replaced call may also end
      // with an ordinary error that no longer matters.
      if (!isAbortError(error) && !signal.aborted) onError(getErrorMessage(error));
    } finally {
      if (!signal.aborted) setChecking(false);
    }
  }

  async function check(signal: AbortSignal): Promise<void> {
    const answer = await acpRefreshProviderDetails(provider.name, signal);
    // An answer may still arrive after the abort; it must not overwrite the result of a newer
    // check.
    if (!signal.aborted) setResult(answer);
  }

  function checkAgain(): void {
    setChecking(true);
    // Clears the old verdict but keeps the provider details, so setup steps for a missing adapter
    // and the remove button stay in place during the check.
    setResult({ ...result, connectionChecked: false, readinessError: null });
    void run(check);
  }

  function proceed(): void {
    setChecking(true);
    // `run` also waits for the promise of `onConfigured`, so the spinner stays until the caller is
    // done, and a rejection from there reaches `onError` too.
    void run(async (signal) => onConfigured(await acpEnableProvider(provider.name, signal)));
  }

  // `check` is a new function at every render; the effect event lets the effect below call it
  // without depending on it, so a render starts no new check.
  const checkFirst = useEffectEvent(() => void run(check));
  useEffect(() => {
    checkFirst();
    return () => running.current?.abort();
  }, []);

  const { provider: shown, connectionChecked, readinessError } = result;
  // An adapter that is found while `connectionChecked` is false is not ready: the panel then asks
  // for a connection check and shows no button to proceed.
  const isReady = !checking && shown.is_available && connectionChecked && !readinessError;
  const steps = provider.metadata.setup_steps ?? [];
  return (
    <div className="grid gap-4">
      <div className="grid gap-1 rounded-lg border px-3 py-2.5 text-sm" aria-live="polite">
        <AdapterState checking={checking} found={shown.is_available} />
        {connectionChecked && !readinessError && (
          <p className="pl-6 text-text-secondary">{formatMessage(messages.connected)}</p>
        )}
        {!checking && shown.is_available && !connectionChecked && !readinessError && (
          <p className="pl-6 text-text-secondary">{formatMessage(messages.connectionNotChecked)}</p>
        )}
        {readinessError && (
          <div className="pl-6">
            <p className="wrap-anywhere text-text-danger">{readinessError}</p>
            <p className="text-text-secondary">{formatMessage(messages.authenticationHelp)}</p>
          </div>
        )}
        {connectionChecked && !readinessError && shown.last_refresh_error && (
          <p className="pl-6 wrap-anywhere text-text-warning">{shown.last_refresh_error}</p>
        )}
      </div>
      {(!shown.is_available || readinessError) && steps.length > 0 && (
        <SetupSteps steps={steps} render={renderStepWithLinks} />
      )}
      <div className="flex flex-wrap justify-end gap-2 border-t pt-4">
        {!checking && (
          <Button variant="outline" onClick={checkAgain}>
            <RotateCw aria-hidden />
            {formatMessage(messages.checkAgain)}
          </Button>
        )}
        {shown.is_configured && onRemove && removeLabel && (
          <Button variant="destructive" onClick={onRemove}>
            {removeLabel}
          </Button>
        )}
        {isReady && <Button onClick={proceed}>{actionLabel}</Button>}
      </div>
    </div>
  );
}

function AdapterState({ checking, found }: { checking: boolean; found: boolean }) {
  const { formatMessage } = useIntl();
  const row = 'flex items-center gap-2';
  // `found` still stems from the answer before, so neither verdict is shown until the check ends.
  if (checking) {
    return (
      <p className={row}>
        <Spinner />
        {formatMessage(messages.checking)}
      </p>
    );
  }
  return found ? (
    <p className={row}>
      <CircleCheck className="size-4 text-text-success" strokeWidth={1.75} aria-hidden />
      {formatMessage(messages.adapterFound)}
    </p>
  ) : (
    <p className={row}>
      <CircleAlert className="size-4 text-text-warning" strokeWidth={1.75} aria-hidden />
      {formatMessage(messages.adapterNotFound)}
    </p>
  );
}
