/*
 * Loads the page of an app and the description of its tool in two independent effects, and picks
 * the page to show. A fetched page with content wins over the stored copy; without either, the
 * caller gets the failure.
 */
import { useEffect, useMemo, useState } from 'react';
import {
  type AppPage,
  fetchAppPage,
  fetchToolInfo,
  type McpAppToolInfo,
  plainPage,
} from './appResource.ts';

interface AppSource {
  /** The session is null while there is nobody to ask. */
  sessionId: string | null;
  extensionName: string;
  resourceUri: string;
  toolName?: string | undefined;
  cachedHtml?: string | undefined;
}

/** The stored copy stands until the extension has answered, and stays when it does not. */
export function useAppPage({
  sessionId,
  extensionName,
  resourceUri,
  toolName,
  cachedHtml,
}: AppSource) {
  const [fetched, setFetched] = useState<{ page?: AppPage; failure?: { cause: unknown } }>({});
  const [tool, setTool] = useState<McpAppToolInfo>();
  const cached = useMemo(() => (cachedHtml ? plainPage(cachedHtml) : undefined), [cachedHtml]);
  // A page with empty HTML does not count as fetched, so the stored copy goes on showing.
  const isFetched = Boolean(fetched.page?.html);

  useEffect(() => {
    if (!sessionId || isFetched) return;
    const left = new AbortController();
    fetchAppPage({ sessionId, extensionName, resourceUri, cachedHtml }, left.signal).then(
      (page) => left.signal.aborted || setFetched({ page }),
      (cause: unknown) => {
        if (left.signal.aborted) return;
        console.error('[McpAppRenderer] Error fetching resource:', cause);
        if (cachedHtml)
          console.warn('Failed to fetch fresh resource, using cached version:', cause);
        setFetched({ failure: { cause } });
      },
    );
    // This also runs once a page has arrived, because `isFetched` is a dependency; the effect then
    // starts over and returns early. An answer for a former session or resource is dropped by the
    // abort.
    return () => left.abort();
  }, [sessionId, extensionName, resourceUri, cachedHtml, isFetched]);

  useEffect(() => {
    if (sessionId && toolName) void fetchToolInfo(sessionId, extensionName, toolName).then(setTool);
  }, [sessionId, extensionName, toolName]);

  const page = isFetched ? fetched.page : cached;
  // While a stored copy can be shown, a failed fetch is only logged.
  return { page, tool, failure: page ? undefined : fetched.failure };
}
