import type { CustomScheme } from 'electron';
import { loopbackAddress, loopbackOrigin, serveLoopback } from '../chromium/loopback-server.ts';

type SchemeHandler = (request: Request) => Response | Promise<Response>;

const schemes: CustomScheme[] = [];
const handlersByPartition = new Map<string, Map<string, SchemeHandler>>();

export function registerSchemes(customSchemes: readonly CustomScheme[]): void {
  schemes.push(...customSchemes);
}

/** The schemes that one partition serves to media and image elements. */
export class SessionProtocol {
  readonly #handlers = new Map<string, SchemeHandler>();

  constructor(partition: string) {
    handlersByPartition.set(partition, this.#handlers);
  }

  handle(scheme: string, handler: SchemeHandler): void {
    if (this.#handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`);
    this.#handlers.set(scheme, handler);
  }

  unhandle(scheme: string): void {
    if (!this.#handlers.delete(scheme)) throw new Error(`Failed to unhandle protocol: ${scheme}`);
  }

  isProtocolHandled(scheme: string): boolean {
    return this.#handlers.has(scheme);
  }
}

/** How each scheme begins, and the address from which it is served to the partition's pages. */
export function schemeAddresses(partition: string): { prefix: string; address: string }[] {
  return schemes.map(({ scheme }) => ({
    prefix: `${scheme}://`,
    address: `${loopbackAddress('scheme')}${encodeURIComponent(partition)}/${scheme}/`,
  }));
}

/** Names the loopback server in a content-security policy wherever it allows one of the schemes. */
export function allowSchemeAddresses(policy: string): string {
  const sources = schemes.map(({ scheme }) => `${scheme}:`);
  return policy.replaceAll(/[^\s;]+/g, (word) =>
    sources.includes(word) ? loopbackOrigin() : word,
  );
}

serveLoopback('scheme', async (request, path) => {
  const [partition = '', scheme = '', ...rest] = path.split('/');
  const handler = handlersByPartition.get(decodeURIComponent(partition))?.get(scheme);
  if (!handler) return new Response(null, { status: 404 });
  const { method, headers, signal } = request;
  return handler(new Request(`${scheme}://${rest.join('/')}`, { method, headers, signal }));
});
