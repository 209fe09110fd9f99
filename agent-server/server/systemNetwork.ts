import { once } from 'node:events';
import http from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { Worker } from 'node:worker_threads';
import { isObject } from '../../shared/jsonObject.ts';

/** Some networks let the system search for a proxy for seconds; requests then go directly. */
const SEARCH_LIMIT_MS = 1_000;

/** `relay` answers with 200 if the system has a proxy. */
async function followProxy(relay: string | undefined): Promise<void> {
  if (!relay) return;
  const [answer] = (await once(http.get(relay), 'response')) as [http.IncomingMessage];
  answer.resume();
  if (answer.statusCode !== 200) return;
  http.setGlobalProxyFromEnv({ HTTPS_PROXY: relay, NO_PROXY: 'localhost,127.0.0.1,[::1]' });
}

const unknownIssuer = new Set<unknown>([
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'UNABLE_TO_GET_ISSUER_CERT',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
]);

const isFromUnknownIssuer = (error: unknown): boolean =>
  isObject(error) && isObject(error['cause']) && unknownIssuer.has(error['cause']['code']);

/** Some systems take seconds to hand out their certificates, so a thread reads them. */
const READ_CERTIFICATES = `
  const { getCACertificates } = process.getBuiltinModule('node:tls');
  const known = new Set(getCACertificates('default'));
  const more = new Set(getCACertificates('system').filter((one) => !known.has(one)));
  process.getBuiltinModule('node:worker_threads').parentPort.postMessage([...more]);`;

async function addSystemCertificates(): Promise<void> {
  const reader = new Worker(READ_CERTIFICATES, { eval: true });
  const [more] = (await once(reader, 'message')) as [string[]];
  if (more.length > 0) setDefaultCACertificates([...getCACertificates('default'), ...more]);
}

/**
 * Lets this process's requests take the way that the system's browser takes: through the same proxy,
 * which a relay of the desktop application finds, and with trust in the same certificates. Those are
 * read once a server shows one that is not known otherwise; nobody else has to wait for them.
 */
export function followSystemNetwork(relay: Promise<string | undefined>): void {
  const request = globalThis.fetch;
  const found = relay.then(followProxy).catch(() => undefined);
  const searched = Promise.race([found, sleep(SEARCH_LIMIT_MS, undefined, { ref: false })]);
  let adding: Promise<void> | undefined;
  let hasAdded = false;
  globalThis.fetch = async (...args) => {
    await searched;
    const isFinal = hasAdded;
    try {
      return await request(...args);
    } catch (error) {
      if (isFinal || !isFromUnknownIssuer(error)) throw error;
      adding ??= addSystemCertificates().catch(() => undefined);
      await adding;
      hasAdded = true;
      // Nothing was sent before the certificate was refused.
      return await request(...args);
    }
  };
}
