import { mappedOrigin } from '../cloud/serviceOrigin.ts';

interface OutsideRequest extends Omit<RequestInit, 'redirect'> {
  timeoutMs: number;
}

/**
 * Asks a service that the user has connected. Its address may carry credentials, so whoever calls
 * this words the failure: no address may reach a log or a window.
 */
export function requestOutside(
  address: URL,
  { timeoutMs, signal, ...request }: OutsideRequest,
): Promise<Response> {
  const target = new URL(address.pathname + address.search, mappedOrigin(address.origin));
  const timeout = AbortSignal.timeout(timeoutMs);
  return fetch(target, {
    cache: 'no-store',
    credentials: 'omit',
    ...request,
    redirect: 'error',
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  });
}

/** Null when the body is longer than `limit` bytes; the rest of it is then not read. */
export async function readWithin({ body }: Response, limit: number): Promise<Buffer | null> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body ?? []) {
    size += piece.length;
    if (size > limit) return null;
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}
