import { serviceOrigin } from '../serviceOrigin.ts';

/** Asks for something that the service publishes for everybody: no credentials, no stored copy. */
export function fetchPublished(path: string, timeoutMs: number): Promise<Response> {
  return fetch(serviceOrigin + path, {
    cache: 'no-store',
    redirect: 'error',
    signal: AbortSignal.timeout(timeoutMs),
  });
}
