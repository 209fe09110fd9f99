/*
 * Stands in front of the application and decides what the window draws: nothing or a spinner while
 * the account is checked, the children once somebody is signed in, the login panel when nobody is,
 * or a connection error. The first check sets the state; a sign-in in this window, or one reported
 * while the login panel is up, moves it on. In both cases the new account is read before the
 * children are drawn, so they do not start with the former one.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { desktopBridge } from '../../agent/bridge.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { AppIcon } from '../../shell/ui/images.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { readNewAccount } from '../panel/accountState.ts';
import { CloudLoginPanel } from './CloudLoginPanel.tsx';
import {
  checkAccount,
  followSignIns,
  followSignOuts,
  type GateState,
  saveConfiguredModel,
} from './onboarding.ts';

const messages = defineMessages({
  errorTitle: {
    id: 'onboardingGuard.checkProviderErrorTitle',
    defaultMessage: 'Unable to connect to Orvane',
  },
  errorDescription: {
    id: 'onboardingGuard.checkProviderErrorDescription',
    defaultMessage: 'The server may be starting up or temporarily unavailable.',
  },
  waiting: { id: 'onboardingGuard.waiting', defaultMessage: 'Connecting…' },
  retry: { id: 'onboardingGuard.retry', defaultMessage: 'Retry' },
});

/**
 * An answer after 300 ms leaves the window empty until then; one after 1500 ms shows the spinner
 * for the last 500.
 */
const WAITING_SHOWN_AFTER_MS = 1_000;

/** Shows the application to whoever is signed in, and the way in to everybody else. */
export function OnboardingGuard({ children }: { children: ReactNode }) {
  const [state, setState] = useState<GateState>('checking');
  const navigate = useNavigate();
  // What the current history entry carries. It can hold a first message, which navigating away
  // would lose.
  const { state: route } = useLocation();

  useEffect(() => {
    const closed = new AbortController();
    void checkAccount(closed.signal).then((answer) => {
      // An answer that arrives after the guard has gone, or after its effect was run anew, is
      // dropped.
      if (!closed.signal.aborted) setState(answer);
    });
    return () => closed.abort();
  }, []);
  // Passed as the effect itself, so whatever it returns is the cleanup. It runs for as long as the
  // guard is mounted, whatever the state.
  useEffect(followSignOuts, []);
  const isSignedOut = state === 'signed out';
  // Follows sign-ins only while this window asks for one. The dependency is the boolean, so the
  // following ends as soon as the state changes, and the empty branch needs no cleanup.
  useEffect(
    () =>
      isSignedOut
        ? followSignIns(() => void readNewAccount().then(() => setState('signed in')))
        : undefined,
    [isSignedOut],
  );

  switch (state) {
    case 'checking':
      return <Waiting />;
    case 'signed in':
      return children;
    case 'signed out':
      return (
        <main className="h-full overflow-y-auto bg-background-primary px-6 py-5 [scrollbar-gutter:stable_both-edges]">
          <div className="mx-auto flex min-h-full max-w-[340px] flex-col justify-center">
            <AppIcon className="mx-auto mb-2 size-10" />
            <h1 className="mb-4 text-center text-heading-lg font-semibold">登录 Orvane</h1>
            <CloudLoginPanel
              embedded
              onConfigured={async (configured) => {
                // Until the account is known, what is written counts as the former one's.
                await Promise.all([saveConfiguredModel(configured), readNewAccount()]);
                // A message that was handed over meanwhile is sent now.
                if (!route?.initialMessage) await navigate('/', { replace: true });
                // Comes last, because it replaces the login panel with the children, which then
                // find the model saved, the account read and the route settled. If saving or
                // reading fails, this is not reached and the error goes back to the panel.
                setState('signed in');
              }}
            />
          </div>
        </main>
      );
    // What remains is the object that carries a failure, with or without a text of its own.
    default:
      return <ConnectionError reason={state.failure} />;
  }
}

/** Shows nothing at first: the answer is nearly always there before anybody could read this. */
function Waiting() {
  const { formatMessage } = useIntl();
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), WAITING_SHOWN_AFTER_MS);
    // An answer within the delay unmounts this component, and the timer must not outlive it.
    return () => clearTimeout(timer);
  }, []);
  if (!isLate) return null;
  return (
    <output className="flex h-full items-center justify-center gap-2 text-sm text-text-secondary">
      <Spinner />
      {formatMessage(messages.waiting)}
    </output>
  );
}

/** Whatever else the window has asked for meanwhile is missing as well, so a retry loads it anew. */
function ConnectionError({ reason }: { reason: string | undefined }) {
  const { formatMessage } = useIntl();
  return (
    <main className="grid h-full place-content-center justify-items-center gap-2 p-6 text-center">
      <AppIcon className="mb-2 size-10" />
      <h1 className="text-heading-sm font-semibold">{formatMessage(messages.errorTitle)}</h1>
      <p className="max-w-lg text-sm wrap-anywhere text-text-secondary">
        {reason ?? formatMessage(messages.errorDescription)}
      </p>
      <Button className="mt-3" onClick={() => desktopBridge.reloadApp()}>
        {formatMessage(messages.retry)}
      </Button>
    </main>
  );
}
