import './agent/records/zod.ts';
import './shell/theme/theme.css';
import { type ComponentType, lazy, type ReactNode, Suspense } from 'react';
import { createRoot } from 'react-dom/client';
import { IntlProvider } from 'react-intl';
import { getAcpClient } from './agent/connection/acpConnection.ts';
import { ConfigProvider } from './shell/config/ConfigContext.tsx';
import { MessageBoxHost } from './shell/dialogs/MessageBoxHost.tsx';
import { ignoreClicksOnWhatReplaced } from './shell/doubleClicks.ts';
import { ErrorBoundary } from './shell/failures/ErrorBoundary.tsx';
import { installErrorHooks } from './shell/failures/errorHooks.ts';
import { loadMessages, locale, messageLocale } from './shell/i18n.ts';
import { copyNamesWhole } from './shell/files/selectedText.ts';
import { restCaret } from './shell/restingCaret.ts';
import { LoadingScreen } from './shell/ui/LoadingScreen.tsx';
import { reportMessageError } from './shell/texts/messageErrors.ts';
import { applyTheme, showStoredTheme } from './shell/theme/themePreference.ts';
import { resolveInitialTheme } from './shell/theme/themeTokens.ts';

installErrorHooks();
restCaret();
ignoreClicksOnWhatReplaced();
copyNamesWhole();
applyTheme(resolveInitialTheme());
document.documentElement.lang = locale;

/** The small box for a question, which shows nothing else and needs no agent. */
const isLauncher = location.hash.startsWith('#/launcher');

/** Once it shows, a placeholder stays for a third of a second: code that is nearly there comes first. */
const PLACEHOLDER_AFTER_MS = 500;

let code: Promise<{ App: ComponentType }> | undefined;
// oxlint-disable-next-line no-restricted-imports -- here the screens come into the window
const loadApp = () => (code ??= import('./shell/root/App.tsx'));
const LateApp = lazy(async () => ({ default: (await loadApp()).App }));

if (!isLauncher) {
  void loadApp();
  // Connects while the rest of the code loads; whoever needs the agent tells of a failure.
  getAcpClient().catch(() => undefined);
}

/** The application itself, or what stands for it until its code has arrived. */
async function findApp(): Promise<ComponentType> {
  const late = new Promise<ComponentType>((resolve) => {
    setTimeout(() => resolve(LateApp), PLACEHOLDER_AFTER_MS);
  });
  return await Promise.race([
    late,
    loadApp().then(
      ({ App }) => App,
      () => LateApp,
    ),
  ]);
}

type Messages = Awaited<ReturnType<typeof loadMessages>>;

function Texts({ messages, children }: { messages: Messages; children: ReactNode }) {
  return (
    <IntlProvider
      locale={locale}
      defaultLocale="en"
      messages={messages}
      onError={reportMessageError}
    >
      {children}
    </IntlProvider>
  );
}

/** The core's message boxes are answered from the first moment, also while the rest still loads. */
async function start(page: HTMLElement): Promise<void> {
  const [App, messages] = await Promise.all([
    findApp(),
    loadMessages(messageLocale),
    showStoredTheme(),
  ]);
  createRoot(page).render(
    <Texts messages={messages}>
      <MessageBoxHost />
      <Suspense fallback={<LoadingScreen />}>
        <ConfigProvider>
          <ErrorBoundary>
            <App />
          </ErrorBoundary>
        </ConfigProvider>
      </Suspense>
    </Texts>,
  );
}

async function startLauncher(page: HTMLElement): Promise<void> {
  const [{ QuickLauncher }, messages] = await Promise.all([
    // oxlint-disable-next-line no-restricted-imports -- the one screen of its window
    import('./shell/root/QuickLauncher.tsx'),
    loadMessages(messageLocale),
    showStoredTheme(),
  ]);
  createRoot(page).render(
    <Texts messages={messages}>
      <QuickLauncher />
    </Texts>,
  );
}

const page = document.getElementById('root');
if (page) void (isLauncher ? startLauncher(page) : start(page));
