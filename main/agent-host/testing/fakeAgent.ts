import { existsSync } from 'node:fs';
import { createServer } from 'node:https';
import { setTimeout as sleep } from 'node:timers/promises';
import { createCertificate } from '../../../agent-server/server/certificate.ts';

/** How this agent server behaves; it is told in the variable FAKE_AGENT. */
export interface FakeAgentBehaviour {
  startsAfterMs?: number;
  /** Does not start before this file exists. */
  waitsForFile?: string;
  /** Announces another certificate than the one it shows. */
  lies?: boolean;
  /** Written to standard error before anything else. */
  complains?: string;
  exitsWith?: number;
  /** Answers only once much output has gone out on both streams. */
  noisy?: boolean;
  /** The folder that it must not stand in. */
  keepsFree?: string;
}

const behaviour = JSON.parse(process.env['FAKE_AGENT'] ?? '{}') as FakeAgentBehaviour;
const port = Number(process.argv[process.argv.indexOf('--port') + 1]);

if (behaviour.complains) console.error(behaviour.complains);
if (behaviour.keepsFree === process.cwd()) process.exit(1);
if (behaviour.exitsWith !== undefined) process.exit(behaviour.exitsWith);
await sleep(behaviour.startsAfterMs ?? 0);
while (behaviour.waitsForFile && !existsSync(behaviour.waitsForFile)) await sleep(10);

const { key, cert, fingerprint } = createCertificate();
const server = createServer({ key, cert }, async ({ url }, response) => {
  if (behaviour.noisy) {
    const noise = 'a line of output\n'.repeat(50_000);
    for (const stream of [process.stdout, process.stderr]) {
      await new Promise((written) => stream.write(noise, written));
    }
  }
  response.writeHead(url === '/status' ? 200 : 404).end();
});
server.listen(port, '127.0.0.1', async () => {
  const line = `NIMBRELD_CERT_FINGERPRINT=${behaviour.lies ? createCertificate().fingerprint : fingerprint}`;
  process.stdout.write(`starting\n${line.slice(0, 40)}`);
  await sleep(20);
  process.stdout.write(`${line.slice(40)}\n`);
});
