import { CircleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useSearchParams } from 'react-router';
import { subscribeAcpReconnecting } from '../../agent/connection/acpConnection.ts';
import { getErrorMessage, toTitleCase } from '../../agent/connection/agentErrors.ts';
import { acpChatController } from '../../agent/conversation/chatController.ts';
import { listApps } from '../../agent/extensions/apps.ts';
import { acpCloseSession, acpNewSession } from '../../agent/session/sessions.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { McpAppRenderer } from './McpAppRenderer.tsx';

const messages = defineMessages({
  failedToLoad: { id: 'standaloneAppView.failedToLoad', defaultMessage: 'Failed to Load App' },
  initializing: { id: 'standaloneAppView.initializing', defaultMessage: 'Initializing app...' },
  missingParams: {
    id: 'standaloneAppView.missingParams',
    defaultMessage: 'Missing required parameters',
  },
});

interface StandaloneAppProps {
  resourceUri: string;
  extensionName: string;
  workingDir: string;
}

function useCachedHtml({ resourceUri, extensionName }: StandaloneAppProps): string | undefined {
  const [html, setHtml] = useState<string>();
  useEffect(() => {
    listApps().then(
      (apps) => {
        const text = apps.find(
          (app) =>
            app.uri === resourceUri && app.mcpServers?.includes(extensionName) && app['text'],
        )?.['text'];
        if (typeof text === 'string') setHtml(text);
      },
      (error: unknown) => console.warn('Failed to load cached HTML:', error),
    );
  }, [resourceUri, extensionName]);
  return html;
}

function closeSession(sessionId: string): void {
  acpCloseSession(sessionId).catch((error: unknown) => {
    console.warn('Failed to stop agent on unmount:', error);
  });
}

/** The session in which the app calls tools; it ends with the view or its window. */
function useAppSession(workingDir: string) {
  const [session, setSession] = useState<{ id?: string; error?: string }>({});
  useEffect(() => {
    if (!workingDir) return;
    const left = new AbortController();
    const { signal } = left;
    window.addEventListener('pagehide', () => left.abort(), { signal });
    acpNewSession(workingDir, undefined, { isForApp: true }).then(
      ({ sessionId: id }) => {
        if (signal.aborted) return closeSession(id);
        // Only a connection that has loaded the session is asked about its tool calls.
        const stop = subscribeAcpReconnecting((isReconnecting) => {
          if (!isReconnecting) void acpChatController.restoreSession(id);
        });
        signal.addEventListener('abort', () => {
          stop();
          closeSession(id);
        });
        return setSession({ id });
      },
      (error: unknown) => {
        console.error('Failed to initialize session:', error);
        setSession({ error: getErrorMessage(error, 'Failed to initialize session') });
      },
    );
    return () => left.abort();
  }, [workingDir]);
  return session;
}

function Failure({ text }: { text: string }) {
  const { formatMessage } = useIntl();
  return (
    <EmptyState
      icon={CircleAlert}
      title={formatMessage(messages.failedToLoad)}
      className="h-full content-center"
    >
      {text}
    </EmptyState>
  );
}

function StandaloneApp(props: StandaloneAppProps) {
  const { formatMessage } = useIntl();
  const cachedHtml = useCachedHtml(props);
  const { id = null, error } = useAppSession(props.workingDir);
  if (cachedHtml || id) {
    return (
      <McpAppRenderer {...props} sessionId={id} cachedHtml={cachedHtml} displayMode="standalone" />
    );
  }
  if (error) return <Failure text={error} />;
  return (
    <output className="grid h-full place-items-center text-sm text-text-secondary">
      {formatMessage(messages.initializing)}
    </output>
  );
}

/** Shows an app that has a window of its own. */
export function StandaloneAppView() {
  const { formatMessage } = useIntl();
  const [query] = useSearchParams();
  const read = (name: string) => query.get(name)?.replace(/^undefined$/, '') ?? '';
  const app = {
    resourceUri: read('resourceUri'),
    extensionName: read('extensionName'),
    workingDir: read('workingDir'),
  };
  const appName = query.get('appName');
  useEffect(() => {
    if (appName) document.title = toTitleCase(appName);
  }, [appName]);
  if (!app.resourceUri || !app.extensionName)
    return <Failure text={formatMessage(messages.missingParams)} />;
  return <StandaloneApp key={query.toString()} {...app} />;
}
