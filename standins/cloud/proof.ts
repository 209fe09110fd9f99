import { createHmac } from 'node:crypto';
import { ok, type Route, type Service } from './contract.ts';

/** Only who knows the secret can say this. It names the address, so it cannot be passed on. */
export function proofOf(secret: string, origin: string, challenge: string): string {
  return createHmac('sha256', secret).update(`${origin} ${challenge}`).digest('hex');
}

/** Any user of the machine can open a port: this tells the user's own cloud from theirs. */
export function proofRoute(service: Service, secret: string): Route {
  return {
    method: 'GET',
    path: /^\/__control\/proof$/,
    credential: 'none',
    answer: ({ query }) => ok(proofOf(secret, service.origin(), query.get('challenge') ?? '')),
  };
}
