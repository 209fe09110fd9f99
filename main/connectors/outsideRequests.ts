import { mappedAddress } from '../cloud/serviceOrigin.ts';

interface OutsideRequest extends RequestInit {
  timeoutMs: number;
  /** Only what carries no credentials may be led elsewhere. */
  redirect?: 'error' | 'follow';
}

/**
 * Asks a service that the user has connected. Its address may carry credentials, so whoever calls
 * this words the failure: no address may reach a log or a window.
 */
export function requestOutside(
  address: URL,
  { timeoutMs, signal, redirect = 'error', ...request }: OutsideRequest,
): Promise<Response> {
  const timeout = AbortSignal.timeout(timeoutMs);
  return fetch(mappedAddress(address), {
    cache: 'no-store',
    credentials: 'omit',
    ...request,
    redirect,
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
