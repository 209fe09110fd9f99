/**
 * The Sorvel double behind the real connection and its pipe. A test imports this first, and what it
 * tests only then, by `await import`: the core reads its origins as it loads.
 */
import { hash } from 'node:crypto';
import { afterAll, beforeEach, vi } from 'vitest';
import { askBridge } from '../../../../agent-server/extensions/bridgeClient.ts';
import { sorvelPipePath } from '../../../../shared/sorvel.ts';
import { originMapOf, startDouble } from '../../../../standins/services/services.ts';
import { createSorvel } from '../../../../standins/services/sorvel/sorvel.ts';
import type { Consent } from '../../confirmWithin.ts';
import type { ModelChooserRequest } from '../contracts.ts';

export const service = await startDouble(createSorvel());
afterAll(() => service.stop());
vi.stubEnv('ORVANE_ORIGIN_MAP', originMapOf([service]));

/** What happens while the user is asked; answers whether they agree. */
export const consent = vi.fn<(question: Consent) => unknown>();
/** Answers the id that the user picks. */
export const choose = vi.fn<(request: ModelChooserRequest) => unknown>();
vi.doMock('../../confirmWithin.ts', () => ({ confirmWithin: consent }));
vi.doMock('../chooserWindow.ts', () => ({ chooseModelOption: choose }));

const { signInAs } = await import('../../../bridge/testing/coreWithCloud.ts');
const { connectSorvel } = await import('../connection.ts');
let secret = '';

/** Signs in and connects the user's key. */
export async function connectAs(username: string): Promise<string> {
  const { storageId } = await signInAs(username);
  secret = await connectSorvel(service.double.key, storageId);
  return storageId;
}

beforeEach(async () => {
  consent.mockReset().mockReturnValue(true);
  choose.mockReset();
  service.double.account.submissions.length = 0;
  await connectAs('demo');
});

/** Asks over the pipe as the agent does; what is refused is answered by its text. */
export async function ask(name: string, args: object): Promise<any> {
  const path = sorvelPipePath(hash('sha256', secret), process.platform);
  try {
    const signal = AbortSignal.timeout(10_000);
    const { result } = await askBridge(`${path}|${secret}`, { name, args }, signal);
    return JSON.parse(String(result));
  } catch (error) {
    return (error as Error).message;
  }
}
