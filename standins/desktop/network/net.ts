/*
 * Sends HTTP and HTTPS requests through Node's client, under the rules of the default session.
 * Body chunks are collected until `end`, which starts the first attempt; a followed redirect
 * starts another one with the new address, so the header hook and the certificate check run again
 * for it. An attempt leads to `response`, to a redirect or to a failure. Aborting and failing
 * share one flag, so that whichever comes first decides and `close` is not emitted twice.
 */
import { EventEmitter, once } from 'node:events';
import {
  type ClientRequest as NodeRequest,
  Agent as HttpAgent,
  type IncomingMessage,
  request as requestHttp,
} from 'node:http';
import { Agent as HttpsAgent, request as requestHttps } from 'node:https';
import { getCACertificates, TLSSocket } from 'node:tls';
import type { ClientRequestConstructorOptions } from 'electron';
import { toElectronCertificate, verifyCertificate } from './certificates.ts';
import { session } from './partitions.ts';
import { changeRequestHeaders } from './requests.ts';

const LONGEST_REDIRECTION = 20;

/** Chromium's names for what goes wrong on the way. */
const errorNames: Record<string, string> = {
  ECONNREFUSED: 'ERR_CONNECTION_REFUSED',
  ECONNRESET: 'ERR_CONNECTION_RESET',
  EAI_AGAIN: 'ERR_NAME_NOT_RESOLVED',
  ENOTFOUND: 'ERR_NAME_NOT_RESOLVED',
  ETIMEDOUT: 'ERR_CONNECTION_TIMED_OUT',
};

/**
 * Read at the first request and kept for the later ones. Node's `ca` option replaces its default
 * list, so the default authorities must be in here beside the system's.
 */
let trustedAuthorities: string[] | undefined;

/** A request may name the parts of its address instead of the whole. */
function addressOf({ protocol = 'http:', hostname, host, port, path = '/' }: AddressParts): string {
  const server = hostname ?? host ?? 'localhost';
  const hasPort = port !== undefined && !/:\d+$/.test(server);
  return `${protocol}//${server}${hasPort ? `:${port}` : ''}${path}`;
}

type AddressParts = Pick<
  ClientRequestConstructorOptions,
  'protocol' | 'hostname' | 'host' | 'port' | 'path'
>;

/** One request of the default session, under its proxy, its header hook and its verifier. */
class ClientRequest extends EventEmitter {
  readonly #method: string;
  readonly #redirect: string;
  readonly #headers = new Map<string, string | string[]>();
  readonly #body: Buffer[] = [];
  #url: URL;
  #request: NodeRequest | undefined;
  /**
   * Also set by a failure: it means that the request is over, not only that `abort` was called.
   */
  #isAborted = false;
  #redirectCount = 0;

  constructor(given: ClientRequestConstructorOptions | string) {
    super();
    const options = typeof given === 'string' ? { url: given } : given;
    this.#url = new URL(options.url ?? addressOf(options));
    this.#method = options.method ?? 'GET';
    this.#redirect = options.redirect ?? 'follow';
    for (const [name, value] of Object.entries(options.headers ?? {})) this.setHeader(name, value);
  }

  setHeader(name: string, value: string | string[]): void {
    this.#headers.set(name, value);
  }

  write(chunk: string | Buffer): void {
    this.#body.push(Buffer.from(chunk));
  }

  end(chunk?: string | Buffer): this {
    if (chunk !== undefined) this.write(chunk);
    // Nobody awaits the sending, so what it throws has to reach the caller as an `error` event.
    this.#send().catch((error: unknown) => this.#fail(error));
    return this;
  }

  abort(): void {
    if (this.#isAborted) return;
    this.#isAborted = true;
    this.#request?.destroy();
    this.emit('abort');
    this.emit('close');
  }

  async #send(): Promise<void> {
    const { defaultSession } = session;
    const isSecure = this.#url.protocol === 'https:';
    const url = this.#url.href;
    const given = Object.fromEntries(this.#headers);
    const headers = await changeRequestHeaders(defaultSession.webRequest, url, this.#method, given);
    if (!headers) throw new Error('net::ERR_BLOCKED_BY_CLIENT');
    const options = { method: this.#method, headers };
    const { proxyEnvironment: proxyEnv } = defaultSession;
    trustedAuthorities ??= [...getCACertificates('default'), ...getCACertificates('system')];
    const request = isSecure
      ? requestHttps(this.#url, {
          ...options,
          agent: new HttpsAgent({ proxyEnv }),
          ca: trustedAuthorities,
          // The certificate is judged below, before anything is sent.
          rejectUnauthorized: false,
        })
      : requestHttp(this.#url, { ...options, agent: new HttpAgent({ proxyEnv }) });
    this.#request = request;
    if (this.#isAborted) return void request.destroy();
    request.on('error', (error) => this.#fail(error));
    request.on('response', (response) => this.#receive(response));
    // The request has no body and no end yet, so its headers are still held back while the server
    // is checked.
    if (isSecure) await this.#checkServer(request);
    request.end(Buffer.concat(this.#body));
  }

  async #checkServer(request: NodeRequest): Promise<void> {
    // `once` rejects if the request emits `error` first, so a refused connection ends this wait.
    // The failure is then reported twice, and `#fail` ignores the second report.
    const [socket] = await once(request, 'socket');
    if (!(socket instanceof TLSSocket)) throw new Error('net::ERR_SSL_PROTOCOL_ERROR');
    // `raw` is there once the handshake has brought a certificate. Waiting in that case too would
    // hang, since `secureConnect` does not come again.
    if (!socket.getPeerCertificate().raw) await once(socket, 'secureConnect');
    // `authorized` is Node's own judgement. It decides when there is no verifier or when the
    // verifier answers with the default; otherwise the verifier can overrule it either way.
    const isAccepted = await verifyCertificate(
      session.defaultSession.verifyCertificate,
      this.#url.hostname,
      toElectronCertificate(socket.getPeerCertificate()),
      socket.authorized,
    );
    if (!isAccepted) throw new Error('net::ERR_CERT_AUTHORITY_INVALID');
  }

  #receive(response: IncomingMessage): void {
    const { statusCode = 0, headers } = response;
    // A redirect status without a `location` is handed out as an ordinary response.
    const isRedirect = [301, 302, 303, 307, 308].includes(statusCode) && headers.location;
    if (!isRedirect) return void this.emit('response', response);
    // The body of a redirect is of no use, but unread it would hold up the connection.
    response.resume();
    const target = new URL(headers.location ?? '', this.#url);
    if (this.#redirect === 'error') return this.#fail(new Error('net::ERR_FAILED'));
    const lists = Object.entries(headers).map(([name, value]) => [name, [value ?? []].flat()]);
    this.emit('redirect', statusCode, this.#method, target.href, Object.fromEntries(lists));
    // A listener of `redirect` may have called `abort` during the emit; going on would send a
    // request that is already closed.
    if (this.#isAborted) return;
    if (this.#redirect === 'manual') {
      return this.#fail(new Error('Redirect was cancelled'));
    }
    // The twentieth redirect is still followed; the next one raises the count to 21 and fails.
    if (++this.#redirectCount > LONGEST_REDIRECTION) {
      return this.#fail(new Error('net::ERR_TOO_MANY_REDIRECTS'));
    }
    this.#url = target;
    this.#send().catch((error: unknown) => this.#fail(error));
  }

  #fail(error: unknown): void {
    if (this.#isAborted) return;
    this.#isAborted = true;
    this.#request?.destroy();
    // Node's `ENOTFOUND` becomes `net::ERR_NAME_NOT_RESOLVED`, for example. An error without a
    // code, or with one that is not in the table, is passed on unchanged.
    const code = error instanceof Error && 'code' in error ? errorNames[String(error.code)] : null;
    this.emit('error', code ? new Error(`net::${code}`) : error);
    this.emit('close');
  }
}

export const net = {
  request: (options: ClientRequestConstructorOptions | string) => new ClientRequest(options),
};
