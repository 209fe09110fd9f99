/*
 * Runs a whole hub sign-in against a local double, with plain fetches in place of the browser:
 * refused without a client id, then completed, then expired.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createModelHub } from '../../../standins/services/modelHub/modelHub.ts';
import { startDouble } from '../../../standins/services/services.ts';
import { openConfigStore } from '../../config/store.ts';
import { hubToken, signInToHub } from './hubSignIn.ts';

test('a sign-in in the browser gives access to the hub until it ends', async () => {
  const root = mkdtempSync(join(tmpdir(), 'hub-sign-in-'));
  const { address, stop } = await startDouble(await createModelHub());
  vi.stubEnv('HF_ENDPOINT', address);
  vi.stubEnv('HF_TOKEN', undefined);
  vi.stubEnv('NIMBREL_DISABLE_KEYRING', '1');
  onTestFinished(async () => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
    await stop();
    rmSync(root, { recursive: true, force: true });
  });
  const config = openConfigStore(root);
  await expect(signInToHub(config)).rejects.toThrow('HF_TOKEN');

  await config.change({ HF_OAUTH_CLIENT_ID: 'orvane' });
  await signInToHub(config, async (page) => {
    const own = new URL(page).searchParams.get('redirect_uri');
    // A foreign state gets 404 and leaves the wait open, so the real answer below still counts.
    expect((await fetch(`${own}?code=of-somebody-else&state=x`)).status).toBe(404);
    // Fetch follows the hub's redirect to the local server, which delivers the code.
    expect((await fetch(page)).status).toBe(200);
  });
  expect(await hubToken(config)).toMatch(/^hf_/);
  // Only Date is faked, so real timers and I/O keep running; nine hours on, the stored end has
  // passed.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 9 * 3_600_000 });
  expect(await hubToken(config)).toBeUndefined();
});
