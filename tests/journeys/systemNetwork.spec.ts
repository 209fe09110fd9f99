import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from '@playwright/test';
import { listFiles, signIn, startApplication } from './application.ts';

const HOST = 'cloud.office.invalid';

/** A certificate for the host from an authority that only this folder's `authority.crt` names. */
function createCertificates(folder: string): { key: Buffer; cert: Buffer } {
  const openssl = (...args: string[]) =>
    execFileSync('openssl', args, { cwd: folder, stdio: 'pipe' });
  const ec = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-nodes'];
  const authority = ['-keyout', 'authority.key', '-out', 'authority.crt', '-subj', '/CN=Office'];
  openssl('req', '-x509', ...ec, ...authority, '-days', '2');
  openssl('req', ...ec, '-keyout', 'host.key', '-out', 'host.csr', '-subj', `/CN=${HOST}`);
  writeFileSync(join(folder, 'names'), `subjectAltName=DNS:${HOST}`);
  const signed = ['-CA', 'authority.crt', '-CAkey', 'authority.key', '-CAcreateserial'];
  const given = ['-in', 'host.csr', '-extfile', 'names'];
  openssl('x509', '-req', ...given, ...signed, '-out', 'host.crt', '-days', '2');
  const [key, cert] = ['host.key', 'host.crt'].map((name) => readFileSync(join(folder, name)));
  return { key: key!, cert: cert! };
}

test('in an office whose proxy and certificates only the system knows, signing in and a chat work', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-office-'));
  const cloud = Promise.withResolvers<string>();
  const site = createTlsServer(createCertificates(folder), async (asked, answer) => {
    const { method, url } = asked;
    const target = new URL(url!, await cloud.promise);
    const headers = { ...asked.headers, host: target.host };
    const sent = request(target, { method, headers }, (reply) => {
      answer.writeHead(reply.statusCode!, reply.headers);
      reply.pipe(answer);
    });
    asked.pipe(sent);
  });
  const proxy = createServer().on('connect', ({ url }, socket) => {
    if (url !== `${HOST}:443`) return socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    return site.emit('connection', socket);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const address = `127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const application = await startApplication({
    args: [`--proxy-server=${address}`],
    env: {
      ORVANE_SERVICE_ORIGIN: `https://${HOST}`,
      // Where this system keeps the authorities that it trusts.
      SSL_CERT_FILE: join(folder, 'authority.crt'),
    },
  });
  cloud.resolve(application.cloud.origin);
  try {
    const { page } = application;
    await signIn(application, page);
    await listFiles(page);
  } finally {
    await application.stop();
    proxy.close();
    rmSync(folder, { recursive: true });
  }
});
