/*
 * Works out which separately run agent server the windows connect to, with the environment taking
 * precedence over the settings, and checks step by step whether such a server is usable. The check
 * asks for /status, follows redirects by hand, derives the ACP address from where they ended, and
 * only then presents the secret there. Both network steps run through tryUntilDecided, which turns
 * thrown errors into failed steps and repeats faults that may pass. conclude folds the collected
 * steps into one result, with a WebSocket URL only if none failed.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { net } from 'electron';
import { isHttp, normalizeExternalBackendUrl } from '../../shared/externalBackendUrl.ts';
import type { AppSettings } from '../../shared/settings.ts';
import { errorMessage } from '../lib/errorTexts.ts';
import { agentSecret } from './agentServer.ts';

/** The agent server that windows use instead of one of their own. */
export interface ExternalBackendConfig {
  source: 'env' | 'settings';
  url: string;
  secret: string;
  certFingerprint?: string | undefined;
  workingDir?: string | undefined;
}

export function externalUrlFromEnvironment(): string | null {
  const environment = process.env;
  if (!environment['NIMBREL_EXTERNAL_BACKEND']) return null;
  const url = environment['NIMBREL_EXTERNAL_BACKEND_URL']?.trim();
  return url || `http://127.0.0.1:${environment['NIMBREL_PORT'] || '3000'}`;
}

/**
 * Null means that no external server is configured. Once the environment names one, the settings
 * supply only workingDir: a missing secret throws instead of falling back to the settings, and no
 * certificate fingerprint is passed on.
 */
export function resolveExternalBackend({
  externalNimbreld: setting,
}: Pick<AppSettings, 'externalNimbreld'>): ExternalBackendConfig | null {
  const { workingDir } = setting;
  const url = externalUrlFromEnvironment();
  if (url !== null) {
    const secret = process.env['NIMBREL_SERVER__SECRET_KEY'];
    if (secret) return { source: 'env', url, secret, workingDir };
    throw new Error(
      'NIMBREL_SERVER__SECRET_KEY must be set when using NIMBREL_EXTERNAL_BACKEND. Set it to the same value on both the server and the desktop client.',
    );
  }
  if (!setting.enabled || !setting.url) return null;
  const { certFingerprint } = setting;
  // A blank secret in the settings means the one shared with agentServer.ts.
  const secret = setting.secret || agentSecret;
  return { source: 'settings', url: setting.url, secret, certFingerprint, workingDir };
}

/** The answer to one request, redirects not followed. */
export interface RequestHop {
  status: number;
  statusText: string;
  header: (name: string) => string | undefined;
  location: string | null;
}

interface HopOptions {
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

/**
 * Makes exactly one request and reports a redirect instead of following it. followRedirects
 * depends on that, since it must see every target before anything is sent there.
 */
export type RequestOnce = (url: string, options: HopOptions) => Promise<RequestHop>;

/**
 * Lower-cases the names when storing and when looking up, so "Proxy-Status" finds "proxy-status".
 * A header that came several times is joined with commas.
 */
function headerReader(headers: Record<string, string | string[]>): RequestHop['header'] {
  const values = new Map(
    Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]),
  );
  return (name) => {
    const value = values.get(name.toLowerCase());
    return Array.isArray(value) ? value.join(', ') : value;
  };
}

/** Goes through the core's network session, where the proxy and the certificate pins apply. */
const requestHop: RequestOnce = (url, { headers = {}, signal }) => {
  return new Promise((resolve, reject) => {
    // A signal that has already fired does not fire again, so the listener below would never run
    // and the request would go out regardless.
    if (signal?.aborted) return reject(new Error('Request aborted'));
    // With "manual", a redirect arrives as an event and is left to the caller. Omitting
    // credentials keeps the session's cookies out of the check.
    const request = net.request({ url, headers, redirect: 'manual', credentials: 'omit' });
    signal?.addEventListener(
      'abort',
      () => {
        // The promise is settled before the abort, so whatever the request reports afterwards
        // changes nothing.
        reject(new Error('Request aborted'));
        request.abort();
      },
      { once: true },
    );
    request.on('redirect', (status, _method, location, answered) => {
      resolve({ status, statusText: '', header: headerReader(answered), location });
      request.abort();
    });
    request.on('response', (response) => {
      const { statusCode: status, statusMessage: statusText } = response;
      const header = headerReader(response.headers);
      // The body is not needed, but it has to be consumed: without a data listener the stream
      // would not flow and "end" would not come.
      response.on('data', () => {});
      response.on('end', () => resolve({ status, statusText, header, location: null }));
      response.on('error', () => reject(new Error('The connection was lost')));
    });
    request.on('error', reject);
    request.end();
  });
};

/** A redirect that must not be followed; trying again would not help. */
class RedirectError extends Error {
  override readonly name = 'RedirectError';
}

/**
 * Allows five redirects, and so at most six requests for one starting URL.
 */
const REDIRECT_LIMIT = 5;
const redirectStatuses = new Set([301, 302, 303, 307, 308]);

/**
 * Judges a redirect before its target is contacted. Going from HTTP to HTTPS is allowed, the
 * reverse is not. pinnedHost must already be in lower case; only the host name is compared, so a
 * move to another port of the same host passes.
 */
function checkRedirectHop(from: URL, to: URL, pinnedHost: string | null): void {
  if (!isHttp(to.protocol)) {
    throw new RedirectError(`Redirect to ${to.protocol} is not allowed, only http: and https:.`);
  }
  if (from.protocol === 'https:' && to.protocol === 'http:') {
    throw new RedirectError(
      `Redirect from HTTPS to HTTP is not allowed (${from.origin} to ${to.origin}).`,
    );
  }
  if (pinnedHost !== null && to.hostname.toLowerCase() !== pinnedHost) {
    throw new RedirectError(
      `Redirect to ${to.hostname} is not allowed because a certificate fingerprint is configured for ${pinnedHost}.`,
    );
  }
}

/**
 * The options go unchanged to every hop, whatever its origin. Callers therefore pass only the
 * signal here and never the secret header.
 */
async function followRedirects(
  request: RequestOnce,
  firstUrl: string,
  pinnedHost: string | null,
  options: HopOptions,
): Promise<{ url: URL; hop: RequestHop }> {
  let url = new URL(firstUrl);
  for (let followed = 0; ; followed += 1) {
    const hop = await request(url.href, options);
    if (!redirectStatuses.has(hop.status)) return { url, hop };
    // At this point the sixth request has answered with yet another redirect.
    if (followed === REDIRECT_LIMIT) {
      throw new RedirectError(`Exceeded ${REDIRECT_LIMIT} redirects starting at ${firstUrl}.`);
    }
    if (!hop.location) throw new RedirectError(`Redirect from ${url.href} has no Location header.`);
    // Location may be relative, so it is resolved against the URL that sent it and not against the
    // first one.
    const next = new URL(hop.location, url);
    checkRedirectHop(url, next, pinnedHost);
    url = next;
  }
}

interface CheckStep {
  name: 'URL' | 'Reachable' | 'Redirect' | 'Secret key';
  ok: boolean;
  detail: string;
}

export interface ExternalBackendCheck {
  ok: boolean;
  steps: CheckStep[];
  /** Why the first step that failed did so. */
  failure: string | null;
  /** Holds the secret; null as soon as a step failed. */
  acpUrl: string | null;
}

interface Outcome {
  step: CheckStep;
  /** Where the redirects ended, when the step succeeded. */
  url?: URL;
  retryable?: boolean;
}

const ATTEMPT_LIMIT_MS = 5_000;
/**
 * The window limits when another attempt may be scheduled, not when the last one ends. A failure
 * at 9.9 seconds still leads to a pause and an attempt of up to 5 seconds, so a step can take
 * about 15 seconds.
 */
const RETRY_WINDOW_MS = 10_000;
const RETRY_PAUSE_MS = 500;
/** What Chromium's network stack says of faults that stay. */
const LASTING_FAULT = /ERR_(CERT|SSL|INVALID|UNSAFE_PORT|UNKNOWN_URL_SCHEME|DISALLOWED)/;

export interface ExternalCheckOptions {
  baseUrl: string;
  serverSecret: string;
  /** The host whose certificate is pinned: no redirect may leave it. */
  pinnedHostname?: string | null;
  request?: RequestOnce;
}

/** Looks step by step whether an agent server can be used; it never throws. */
export async function checkExternalBackend({
  baseUrl,
  serverSecret,
  pinnedHostname = null,
  request = requestHop,
}: ExternalCheckOptions): Promise<ExternalBackendCheck> {
  const pinnedHost = pinnedHostname?.toLowerCase() ?? null;
  const steps: CheckStep[] = [];
  // Records the outcome and returns its URL. Only successful outcomes carry one, so undefined
  // tells the caller that the step failed.
  const run = async (
    name: CheckStep['name'],
    attempt: (signal: AbortSignal) => Promise<Outcome>,
  ) => {
    const { step, url } = await tryUntilDecided(name, attempt);
    steps.push(step);
    return url;
  };

  let base: string;
  try {
    base = normalizeExternalBackendUrl(baseUrl);
  } catch (error) {
    return conclude([{ name: 'URL', ok: false, detail: errorMessage(error) }]);
  }
  steps.push({ name: 'URL', ok: true, detail: base });

  const statusUrl = await run('Reachable', async (signal) => {
    const options = { signal };
    const { url, hop } = await followRedirects(request, `${base}/status`, pinnedHost, options);
    return judgeStatus(url, hop);
  });
  if (!statusUrl) return conclude(steps);

  // Query and fragment are dropped and trailing slashes trimmed. If the redirects ended at
  // /app/status/, this leaves /app/status, and the next request goes to /app/acp.
  const statusAddress = (statusUrl.origin + statusUrl.pathname).replace(/\/+$/, '');
  if (!statusAddress.endsWith('/status')) {
    const detail = `/status resolved to ${statusUrl.href}, so the ACP path cannot be derived from it.`;
    return conclude([...steps, { name: 'Redirect', ok: false, detail }]);
  }
  const acpBase = statusAddress.slice(0, -'/status'.length);
  if (acpBase !== base)
    steps.push({ name: 'Redirect', ok: true, detail: `Followed to ${acpBase}.` });

  const acpUrl = await run('Secret key', async (signal) => {
    const options = { signal };
    // This first request goes without the secret and only finds out where /acp leads.
    const { url } = await followRedirects(request, `${acpBase}/acp`, pinnedHost, options);
    // The secret is for the server that answered the status request, and for no other.
    if (url.origin !== statusUrl.origin) return differentOrigins(statusUrl, url);
    const headers = { 'X-Secret-Key': serverSecret };
    // Sent directly and not through followRedirects: a redirect at this point is judged as a
    // failed step, and the secret header is not carried to its target.
    return judgeSecret(url, await request(url.href, { signal, headers }));
  });
  return conclude(steps, acpUrl && webSocketUrl(acpUrl, serverSecret));
}

function conclude(steps: CheckStep[], acpUrl: string | null = null): ExternalBackendCheck {
  const failed = steps.find((step) => !step.ok);
  if (!failed) return { ok: true, steps, failure: null, acpUrl };
  return { ok: false, steps, failure: `${failed.name}: ${failed.detail}`.trim(), acpUrl: null };
}

/**
 * Gives each attempt a fresh time limit that covers all its redirects together. A thrown error
 * becomes a failed step and is repeated unless it is a RedirectError or a lasting fault. An
 * outcome without retryable is final.
 */
async function tryUntilDecided(
  name: CheckStep['name'],
  attempt: (signal: AbortSignal) => Promise<Outcome>,
): Promise<Outcome> {
  const deadline = performance.now() + RETRY_WINDOW_MS;
  for (;;) {
    const outcome = await attempt(AbortSignal.timeout(ATTEMPT_LIMIT_MS)).catch((error: unknown) => {
      const detail = errorMessage(error);
      const retryable = !(error instanceof RedirectError) && !LASTING_FAULT.test(detail);
      return { step: { name, ok: false, detail }, retryable };
    });
    if (!outcome.retryable || performance.now() >= deadline) return outcome;
    await sleep(RETRY_PAUSE_MS);
  }
}

/**
 * A 5xx answer is worth repeating, as a server that is still starting may give one; a 404 ends the
 * step immediately.
 */
function judgeStatus(url: URL, hop: RequestHop): Outcome {
  const { status, statusText } = hop;
  if (status >= 200 && status < 300) {
    return {
      step: { name: 'Reachable', ok: true, detail: `GET /status returned ${status}.` },
      url,
    };
  }
  const detail = `GET /status returned ${status} ${statusText}.${proxyNote(hop)}`;
  return { step: { name: 'Reachable', ok: false, detail }, retryable: status >= 500 };
}

/**
 * Success is 406, not 200: the check takes this refusal of a plain GET as proof that the key
 * itself was accepted. A 401 or 403 is final, while a 503 is tried again.
 */
function judgeSecret(url: URL, hop: RequestHop): Outcome {
  const { status, statusText } = hop;
  const name = 'Secret key';
  if (status === 406) {
    return { step: { name, ok: true, detail: 'The backend accepted the secret key.' }, url };
  }
  const refused = status === 401 || status === 403;
  const detail = refused
    ? `The backend rejected the secret key (HTTP ${status}). It must match NIMBREL_SERVER__SECRET_KEY on the backend.`
    : `GET /acp returned ${status} ${statusText}, expected 406.`;
  return { step: { name, ok: false, detail: detail + proxyNote(hop) }, retryable: status >= 500 };
}

/**
 * Names the step "Redirect" although it arises during the secret check, because the redirects are
 * at fault. It is not retried.
 */
function differentOrigins(status: URL, acp: URL): Outcome {
  const detail = `/status and /acp resolved to different origins (${status.origin} and ${acp.origin}).`;
  return { step: { name: 'Redirect', ok: false, detail } };
}

function proxyNote({ header }: RequestHop): string {
  const reported = header('Proxy-Status');
  if (!reported || reported === 'none') return '';
  return ` A proxy in front of the backend reported "${reported}".`;
}

/**
 * Works on a copy, so the caller's URL stays as it was. Setting the token replaces one already in
 * the query and escapes special characters.
 */
function webSocketUrl(resolved: URL, secret: string): string {
  const url = new URL(resolved);
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
  url.hash = '';
  url.searchParams.set('token', secret);
  return url.href;
}
