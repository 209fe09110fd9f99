/*
 * Draws one of four things, depending on the answer of an account check: nothing while it runs,
 * the application, the login panel, or an error with a retry. The check runs in an effect that
 * depends on a counter, so a retry only has to raise the counter. A successful login sets the
 * state directly, without another check.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { useNavigate } from 'react-router';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { Button } from '../shell/ui/Button.tsx';
import { AppIcon } from '../shell/ui/images.tsx';
import { CloudLoginPanel } from './CloudLoginPanel.tsx';
import { checkAccount, type GateState, saveConfiguredModel } from './onboarding.ts';

const messages = defineMessages({
  errorTitle: {
    id: 'onboardingGuard.checkProviderErrorTitle',
    defaultMessage: 'Unable to connect to Orvane',
  },
  errorDescription: {
    id: 'onboardingGuard.checkProviderErrorDescription',
    defaultMessage: 'The server may be starting up or temporarily unavailable.',
  },
  retry: { id: 'onboardingGuard.retry', defaultMessage: 'Retry' },
});

/** Shows the application to whoever is signed in, and the way in to everybody else. */
export function OnboardingGuard({ children }: { children: ReactNode }) {
  const [state, setState] = useState<GateState>('checking');
  // Its value means nothing; a change of it runs the effect again.
  const [check, setCheck] = useState(0);
  const navigate = useNavigate();

  useEffect(() => {
    const closed = new AbortController();
    void checkAccount(closed.signal).then((answer) => {
      // An answer that comes after unmounting, or after a newer check has begun, is dropped.
      if (!closed.signal.aborted) setState(answer);
    });
    return () => closed.abort();
  }, [check]);

  function retry(): void {
    // Takes the error away at once, instead of leaving it there until the new answer comes.
    setState('checking');
    setCheck(check + 1);
  }

  switch (state) {
    case 'checking':
      return null;
    case 'signed in':
      return children;
    case 'unreachable':
      return <ConnectionError retry={retry} />;
    case 'signed out':
      return (
        <main className="h-full overflow-y-auto bg-background-primary px-6 py-5 [scrollbar-gutter:stable_both-edges]">
          <div className="mx-auto flex min-h-full max-w-[340px] flex-col justify-center">
            <AppIcon className="mx-auto mb-2 size-10" />
            <h1 className="mb-4 text-center text-heading-lg font-semibold">登录 Orvane</h1>
            <CloudLoginPanel
              embedded
              onConfigured={async (configured) => {
                // The order matters: the model is saved and the route is `/` before the
                // application is drawn. If saving fails, the state stays `signed out` and the
                // panel remains.
                await saveConfiguredModel(configured);
                await navigate('/', { replace: true });
                setState('signed in');
              }}
            />
          </div>
        </main>
      );
  }
}

function ConnectionError({ retry }: { retry: () => void }) {
  const { formatMessage } = useIntl();
  return (
    <main className="grid h-full place-content-center justify-items-center gap-2 p-6 text-center">
      <AppIcon className="mb-2 size-10" />
      <h1 className="text-heading-sm font-semibold">{formatMessage(messages.errorTitle)}</h1>
      <p className="text-sm text-text-secondary">{formatMessage(messages.errorDescription)}</p>
      <Button className="mt-3" onClick={retry}>
        {formatMessage(messages.retry)}
      </Button>
    </main>
  );
}
