import { once } from 'node:events';
import { connect } from 'node:tls';
import type { PeerCertificate } from 'node:tls';
import type { Certificate, CertificatePrincipal, Request as CertificateRequest } from 'electron';
import type { Chromium, ProtocolEvent } from '../chromium/chromium-process.ts';
import { appEvents, createEvent } from '../events.ts';

export type VerifyProc = (
  request: CertificateRequest,
  callback: (result: number) => void,
) => unknown;

interface Verifier {
  readonly verifyCertificate: VerifyProc | null;
}

/** The partitions, in the order in which they were first asked for. */
export const verifiers = new Set<Verifier>();

/** What a verifier answers; other numbers refuse. */
const ACCEPT = 0;
const USE_DEFAULT = -3;

const CONNECT_LIMIT_MS = 5_000;

/** `sha256/` and the bytes in Base64, as Chromium writes it, from pairs joined by colons. */
function toChromiumFingerprint(pairs: string): string {
  return `sha256/${Buffer.from(pairs.replaceAll(':', ''), 'hex').toString('base64')}`;
}

function toPrincipal(names: PeerCertificate['subject']): CertificatePrincipal {
  return {
    commonName: [names.CN].flat().join(', '),
    country: [names.C].flat().join(', '),
    locality: [names.L].flat().join(', '),
    organizations: [names.O].flat().filter((name) => name !== undefined),
    organizationUnits: [names.OU].flat().filter((name) => name !== undefined),
    state: [names.ST].flat().join(', '),
  };
}

export function toElectronCertificate(peer: PeerCertificate): Certificate {
  return {
    data: `-----BEGIN CERTIFICATE-----\n${peer.raw.toString('base64')}\n-----END CERTIFICATE-----\n`,
    fingerprint: toChromiumFingerprint(peer.fingerprint256),
    issuer: toPrincipal(peer.issuer),
    issuerName: [peer.issuer.CN].flat().join(', '),
    serialNumber: peer.serialNumber,
    subject: toPrincipal(peer.subject),
    subjectName: [peer.subject.CN].flat().join(', '),
    validExpiry: Date.parse(peer.valid_to) / 1_000,
    validStart: Date.parse(peer.valid_from) / 1_000,
    // Only the certificate itself is read, not who vouches for it.
    get issuerCert() {
      return this;
    },
  };
}

/** Chromium tells that it refused a certificate, but not which: the server is asked for it again. */
async function readServerCertificate(address: URL): Promise<Certificate> {
  const host = address.hostname.replace(/^\[|\]$/g, '');
  const socket = connect({
    host,
    port: Number(address.port || 443),
    rejectUnauthorized: false,
    ...(/^[\d.]+$|:/.test(host) ? {} : { servername: host }),
  });
  try {
    await once(socket, 'secureConnect', { signal: AbortSignal.timeout(CONNECT_LIMIT_MS) });
    return toElectronCertificate(socket.getPeerCertificate());
  } finally {
    socket.destroy();
  }
}

/**
 * Chromium asks only about certificates that it would refuse, and does not say for which partition.
 * The first partition with a verifier decides, and `certificate-error` where that one does not.
 */
export async function answerCertificateErrors({ browser }: Chromium): Promise<void> {
  browser.on('Security.certificateError', async (event) => {
    const isAccepted = await isCertificateAccepted(event).catch(() => false);
    const action = isAccepted ? 'continue' : 'cancel';
    browser.tell('Security.handleCertificateError', { eventId: event.eventId, action });
  });
  await browser.send('Security.enable');
  await browser.send('Security.setOverrideCertificateErrors', { override: true });
}

async function isCertificateAccepted({
  errorType,
  requestURL,
}: ProtocolEvent<'Security.certificateError'>): Promise<boolean> {
  const address = new URL(requestURL);
  const certificate = await readServerCertificate(address);
  const verifier = [...verifiers].find((candidate) => candidate.verifyCertificate);
  const verify = verifier?.verifyCertificate ?? null;
  if (await verifyCertificate(verify, address.hostname, certificate, false)) return true;
  const event = createEvent({});
  return new Promise((resolve) => {
    appEvents.emit('certificate-error', event, null, requestURL, errorType, certificate, resolve);
    if (!event.defaultPrevented) resolve(false);
  });
}

/** The verifier's judgement; without one, or when it has none, that of the default check. */
export async function verifyCertificate(
  verify: VerifyProc | null,
  hostname: string,
  certificate: Certificate,
  isTrusted: boolean,
): Promise<boolean> {
  if (!verify) return isTrusted;
  const request = {
    hostname,
    certificate,
    validatedCertificate: certificate,
    isIssuedByKnownRoot: isTrusted,
    verificationResult: isTrusted ? 'net::OK' : 'net::ERR_CERT_AUTHORITY_INVALID',
    errorCode: isTrusted ? 0 : -202,
  };
  const result = await new Promise<number>((resolve) => void verify(request, resolve));
  return result === USE_DEFAULT ? isTrusted : result === ACCEPT;
}
