/*
 * Starts the cloud from environment variables and prints where it listens and how to sign in.
 * Settings are read first, since the port and the provider are also needed for the messages after
 * the start.
 */
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Upstream } from './contract.ts';
import { startCloud } from './server.ts';

const DEFAULT_PORT = 47_320;

/**
 * Forwarding needs the address, the key and at least one model; if one is missing the answer is
 * null and no provider is used.
 */
function readUpstream(env: NodeJS.ProcessEnv): Upstream | null {
  const { STANDIN_UPSTREAM_URL: url, STANDIN_UPSTREAM_KEY: key } = env;
  const pairs = (env['STANDIN_UPSTREAM_MODELS'] ?? '').split(',').filter(Boolean);
  if (!url || !key || pairs.length === 0) return null;
  const models = Object.fromEntries(
    pairs.map((pair) => {
      // `a=b` offers model `b` under the name `a`; a bare `a` stands for both.
      const [alias = '', model = alias] = pair.split('=', 2);
      return [alias.trim(), model.trim()];
    }),
  );
  // A daily limit that is missing, zero or no number becomes 500,000.
  return {
    url: url.replace(/\/$/, ''),
    key,
    models,
    dailyTokens: Number(env['STANDIN_DAILY_TOKENS']) || 500_000,
  };
}

const dataFile = process.env['STANDIN_DATA'];
// A new state saves its accounts while the cloud starts, so the folder must exist before.
if (dataFile) mkdirSync(dirname(dataFile), { recursive: true });
const upstream = readUpstream(process.env);
const port = Number(process.env['STANDIN_PORT'] ?? DEFAULT_PORT);
try {
  const { origin, controlKey } = await startCloud({
    port,
    secret: process.env['STANDIN_SECRET'],
    ...(dataFile ? { dataFile } : {}),
    ...(upstream ? { upstream } : {}),
  });
  console.log(`Demonstration cloud at ${origin}: account "demo", password "orvane-demo".`);
  console.log(`The phone that belongs to it: ${origin}/__control/phone#${controlKey}`);
  if (upstream) {
    console.log(
      'Whoever else has an account on this machine can sign in there too, and spend STANDIN_UPSTREAM_KEY.',
    );
  }
} catch (error) {
  // Only a taken port gets a hint; other errors are thrown on unchanged.
  if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
  console.error(`Port ${port} is taken: end the program that uses it, or set STANDIN_PORT.`);
  process.exit(1);
}
