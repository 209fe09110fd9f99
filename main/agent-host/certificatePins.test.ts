/*
 * Checks both uses of certificate pins: the status probe, against real local servers, and the
 * verifier for Electron sessions, through a fake session that only keeps the installed callback.
 * The probe test counts the requests that arrive, because a refused certificate must stop the
 * exchange before anything is asked. The session test keeps its pins in the module's shared set,
 * so each must be released before the next stage expects other answers.
 */
import { once } from 'node:events';
import { createServer as createPlainServer, type Server } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import type { Session } from 'electron';
import { afterAll, expect, test, vi } from 'vitest';
import { createCertificate } from '../../agent-server/server/certificate.ts';
import {
  installCertificateVerifier,
  pinCertificate,
  probePinnedStatus,
} from './certificatePins.ts';

const { key, cert, fingerprint } = createCertificate();
const asked = vi.fn();
const secure = createServer({ key, cert }, (request, response) => {
  asked(request.url);
  response.writeHead(request.headers.host ? 200 : 400).end('ready');
});
const plain = createPlainServer((_request, response) => void response.end());
afterAll(() => {
  secure.close();
  plain.close();
});

/**
 * Port 0 lets the system choose a free port, which is known only once the server listens.
 */
async function listen(server: Server): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return (server.address() as AddressInfo).port;
}

test('a status request goes only to the server with the pinned certificate', async () => {
  const port = await listen(secure);
  const reasonFor = async (pinned: string | null, at = port) => {
    const result = await probePinnedStatus(at, pinned);
    return result.ok ? 'ok' : result.reason;
  };
  // In order: no fingerprint yet, one digit too few, another certificate's fingerprint, a server
  // that speaks plain HTTP, and a port where no server is expected to listen. The first two are
  // refused without a connection.
  const refused = [
    await reasonFor(null),
    await reasonFor(fingerprint.slice(1)),
    await reasonFor(createCertificate().fingerprint),
    await reasonFor(fingerprint, await listen(plain)),
    await reasonFor(fingerprint, 1),
  ];
  expect(refused).toEqual([
    'waiting_for_certificate',
    'invalid_certificate_fingerprint',
    'certificate_mismatch',
    'tls_required',
    'ECONNREFUSED',
  ]);
  expect(asked).not.toHaveBeenCalled();
  expect(await reasonFor(fingerprint.toLowerCase())).toBe('ok');
  // Exactly one request has arrived, the one from the accepted probe.
  expect(asked.mock.calls).toEqual([['/status']]);
});

test('connections of a session are held to the pins of their host', () => {
  type Verify = Parameters<Session['setCertificateVerifyProc']>[0];
  let verify: Verify = null;
  const session = { setCertificateVerifyProc: (installed: Verify) => void (verify = installed) };
  installCertificateVerifier([session as unknown as Session]);

  /** The certificate as Chromium names it, by the byte it is filled with. */
  const connect = (hostname: string, byte: number, errorCode = 0) => {
    const certificate = { fingerprint: `sha256/${Buffer.alloc(32, byte).toString('base64')}` };
    let verdict: number | undefined;
    const answer = (code: number) => void (verdict = code);
    verify?.({ hostname, certificate, errorCode } as Parameters<NonNullable<Verify>>[0], answer);
    // The keys are the codes that the verifier answers with. Without an answer the lookup uses 1,
    // finds nothing and gives undefined, which fails the comparison.
    return { 0: 'accepted', [-2]: 'refused', [-3]: 'as usual' }[verdict ?? 1];
  };
  const pairs = (byte: string) => Array(32).fill(byte).join(':');

  // Two pins for one host hold side by side: bytes 10 and 11 are `0A` and `0B`, while 12 matches
  // neither. The spellings differ in case to show that it does not matter.
  const first = pinCertificate('127.0.0.1', pairs('0a'));
  const second = pinCertificate('127.0.0.1', pairs('0B'));
  const selfSigned = -202;
  expect([10, 11, 12].map((byte) => connect('127.0.0.1', byte, selfSigned))).toEqual([
    'accepted',
    'accepted',
    'refused',
  ]);
  first.release();
  // The second pin still guards the host, so the certificate of the released one is refused rather
  // than left to the usual verification.
  expect(connect('127.0.0.1', 10, selfSigned)).toBe('refused');
  second.release();
  expect(connect('127.0.0.1', 11, selfSigned)).toBe('as usual');

  // Without a configured fingerprint the first valid certificate is the one that counts.
  const open = pinCertificate('Agent.Example', null);
  // A certificate that failed the usual verification must not fill the open pin. Certificate 2
  // then does, which is why 3 is refused although it is valid.
  expect(connect('agent.example', 1, selfSigned)).toBe('refused');
  expect(connect('agent.example', 2)).toBe('accepted');
  expect(connect('agent.example', 3)).toBe('refused');
  open.release();
});
