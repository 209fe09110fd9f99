import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';

/** What a server of tools sends first on each connection. */
export const makeNonce = (): string => randomBytes(24).toString('hex');

export function isProven(proof: unknown, secret: string, nonce: string, payload: string): boolean {
  if (typeof proof !== 'string' || !/^[0-9a-f]{64}$/.test(proof)) return false;
  const expected = createHmac('sha256', secret)
    .update(nonce + payload)
    .digest();
  return timingSafeEqual(expected, Buffer.from(proof, 'hex'));
}
