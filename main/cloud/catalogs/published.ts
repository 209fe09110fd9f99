import { serviceOrigin } from '../serviceOrigin.ts';

/** Sends no credentials, keeps no copy, and answers nothing when the service cannot be reached. */
export function fetchPublished(path: string, timeoutMs: number): Promise<Response | undefined> {
  return fetch(serviceOrigin + path, {
    cache: 'no-store',
    redirect: 'error',
    signal: AbortSignal.timeout(timeoutMs),
  }).catch(() => undefined);
}

/** The parsed document; null for one that is no JSON, which its check then refuses. */
export async function readPublished(
  reply: Response | undefined,
  unavailable: string,
): Promise<unknown> {
  if (!reply?.ok) throw new Error(unavailable);
  return reply.json().catch(() => null);
}
