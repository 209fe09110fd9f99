import './agent/records/zod.ts';
import './shell/theme.css';
import { lazy, Suspense } from 'react';
import { createRoot } from 'react-dom/client';
import { IntlProvider } from 'react-intl';
import { ConfigProvider } from './shell/ConfigContext.tsx';
import { MessageBoxHost } from './shell/dialogs/MessageBoxHost.tsx';
import { ErrorBoundary } from './shell/ErrorBoundary.tsx';
import { installErrorHooks } from './shell/errorHooks.ts';
import { loadMessages, locale, messageLocale } from './shell/i18n.ts';
import { LoadingScreen } from './shell/LoadingScreen.tsx';
import { reportMessageError } from './shell/messageErrors.ts';
import { applyTheme, showStoredTheme } from './shell/themePreference.ts';
import { resolveInitialTheme } from './shell/themeTokens.ts';

installErrorHooks();
applyTheme(resolveInitialTheme());
document.documentElement.lang = locale;

// oxlint-disable-next-line no-restricted-imports -- here the screens come into the window
const App = lazy(async () => ({ default: (await import('./shell/root/App.tsx')).App }));

/** The core's message boxes are answered from the first moment, also while the rest still loads. */
async function start(page: HTMLElement): Promise<void> {
  const [messages] = await Promise.all([loadMessages(messageLocale), showStoredTheme()]);
  createRoot(page).render(
    <IntlProvider
      locale={locale}
      defaultLocale="en"
      messages={messages}
      onError={reportMessageError}
    >
      <MessageBoxHost />
      <Suspense fallback={<LoadingScreen />}>
        <ConfigProvider>
          <ErrorBoundary>
            <App />
          </ErrorBoundary>
        </ConfigProvider>
      </Suspense>
    </IntlProvider>,
  );
}

const page = document.getElementById('root');
if (page) void start(page);
