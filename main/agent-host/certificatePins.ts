import { request } from 'node:http';
import { connect, type TLSSocket } from 'node:tls';
import type { Session } from 'electron';

/** A claim that a host shows one certificate; it holds until it is released. */
export interface CertificatePin {
  release(): void;
}

interface PinEntry {
  readonly hostname: string;
  /** Null until the first certificate that passes the usual verification has been seen. */
  fingerprint: string | null;
}

const pinnedCertificates = new Set<PinEntry>();

/** Both usual spellings, `sha256/<Base64>` and hexadecimal pairs, come out as `AB:CD:…`. */
function normalizeFingerprint(fingerprint: string): string {
  const prefix = 'sha256/';
  if (!fingerprint.startsWith(prefix)) return fingerprint.toUpperCase();
  const bytes = Buffer.from(fingerprint.slice(prefix.length), 'base64');
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0'))
    .join(':')
    .toUpperCase();
}

/** Without a fingerprint the host is bound to the first valid certificate it shows. */
export function pinCertificate(hostname: string, fingerprint: string | null): CertificatePin {
  const entry: PinEntry = {
    hostname: hostname.toLowerCase(),
    fingerprint: fingerprint === null ? null : normalizeFingerprint(fingerprint),
  };
  pinnedCertificates.add(entry);
  return { release: () => void pinnedCertificates.delete(entry) };
}

function pinsOf(hostname: string): PinEntry[] {
  const wanted = hostname.toLowerCase();
  return [...pinnedCertificates].filter((entry) => entry.hostname === wanted);
}

export function hasPinnedCertificate(hostname: string): boolean {
  return pinsOf(hostname).length > 0;
}

export function verifyPinnedCertificate(
  hostname: string,
  presentedFingerprint: string,
  passedDefaultVerification: boolean,
): boolean {
  const presented = normalizeFingerprint(presentedFingerprint);
  const entries = pinsOf(hostname);
  if (entries.some((entry) => entry.fingerprint === presented)) return true;
  const open = entries.find((entry) => entry.fingerprint === null);
  if (!open || !passedDefaultVerification) return false;
  open.fingerprint = presented;
  return true;
}

const ACCEPT = 0;
const REFUSE = -2;
const DECIDE_AS_USUAL = -3;

/** From now on every TLS connection of these sessions to a pinned host is checked against its pins. */
export function installCertificateVerifier(sessions: readonly Session[]): void {
  for (const session of sessions) {
    session.setCertificateVerifyProc(({ hostname, certificate, errorCode }, answer) => {
      if (!hasPinnedCertificate(hostname)) return answer(DECIDE_AS_USUAL);
      const passed = errorCode === 0;
      const accepted = verifyPinnedCertificate(hostname, certificate.fingerprint, passed);
      answer(accepted ? ACCEPT : REFUSE);
    });
  }
}

export type ProbeResult = { ok: true } | { ok: false; reason: string };

const PROBE_LIMIT_MS = 1_200;

/** What OpenSSL reports when the other side answers in plain text. */
const NOT_TLS = new Set([
  'ERR_SSL_WRONG_VERSION_NUMBER',
  'ERR_SSL_PACKET_LENGTH_TOO_LONG',
  'ERR_SSL_HTTP_REQUEST',
  'EPROTO',
]);

/** Asks a local agent server for its status; nothing is sent to a server with another certificate. */
export async function probePinnedStatus(
  port: number,
  fingerprint: string | null,
): Promise<ProbeResult> {
  if (fingerprint === null) return { ok: false, reason: 'waiting_for_certificate' };
  const pinned = bareFingerprint(fingerprint);
  if (!/^[0-9A-F]{64}$/.test(pinned))
    return { ok: false, reason: 'invalid_certificate_fingerprint' };
  return new Promise((resolve) => {
    // The pin takes the place of the certificate authorities: it is compared before any request.
    const socket = connect({ host: '127.0.0.1', port, rejectUnauthorized: false });
    const finish = (result: ProbeResult) => {
      clearTimeout(timer);
      resolve(result);
      socket.destroy();
    };
    const timer = setTimeout(() => finish({ ok: false, reason: 'probe_timeout' }), PROBE_LIMIT_MS);
    socket.on('error', (error) => finish({ ok: false, reason: failureReason(error) }));
    socket.on('close', () => finish({ ok: false, reason: 'connection_failed' }));
    socket.once('secureConnect', () => {
      const presented = bareFingerprint(socket.getPeerCertificate().fingerprint256 ?? '');
      if (presented !== pinned) return finish({ ok: false, reason: 'certificate_mismatch' });
      requestStatus(socket, finish);
    });
  });
}

function requestStatus(socket: TLSSocket, finish: (result: ProbeResult) => void): void {
  const status = request({ path: '/status', host: '127.0.0.1', createConnection: () => socket });
  status.on('error', (error) => finish({ ok: false, reason: failureReason(error) }));
  status.on('response', ({ statusCode }) => {
    finish(statusCode === 200 ? { ok: true } : { ok: false, reason: `HTTP_${statusCode}` });
  });
  status.end();
}

function bareFingerprint(fingerprint: string): string {
  return fingerprint.replaceAll(':', '').toUpperCase();
}

function failureReason(error: NodeJS.ErrnoException): string {
  if (!error.code) return 'connection_failed';
  return NOT_TLS.has(error.code) ? 'tls_required' : error.code;
}
