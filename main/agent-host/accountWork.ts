import { fetchAccountProfile, withAccountSession } from '../cloud/accountSession.ts';
import { assertAccountRevision } from '../cloud/accountSwitch.ts';
import { workbenchRequest } from '../cloud/serviceClient.ts';
import type { JsonRecord } from '../lib/checks.ts';

/** Asks an area of the service, unless another account has signed in meanwhile. */
export type AccountRequest = (area: string, action: string, data: JsonRecord) => Promise<unknown>;

/**
 * Runs an agent's work for the account that was signed in at `revision`, once more after a renewal
 * when the service no longer accepts its token. It fails once that account is another.
 */
export async function workForAccount<T>(
  revision: number,
  work: (request: AccountRequest) => Promise<T>,
): Promise<T> {
  const answer = await withAccountSession(async (token) => {
    assertAccountRevision(revision);
    const { username } = await fetchAccountProfile(token);
    assertAccountRevision(revision);
    const result = await work((area, action, data) => {
      assertAccountRevision(revision);
      return workbenchRequest(token, username, area, action, data);
    });
    return { result };
  });
  assertAccountRevision(revision);
  if (!answer) throw new Error('请先登录 Orvane。');
  return answer.result;
}
