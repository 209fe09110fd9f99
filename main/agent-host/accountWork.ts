import { ownerIdOf } from '../../shared/account.ts';
import { fetchAccountProfile, withAccountSession } from '../cloud/accountSession.ts';
import { assertAccountRevision } from '../cloud/accountSwitch.ts';
import { workbenchDownload, workbenchRequest } from '../cloud/serviceClient.ts';
import type { JsonObject } from '../../shared/jsonObject.ts';

type Ask<Answer> = (area: string, action: string, data: JsonObject) => Promise<Answer>;

/** Asks the areas of the service, unless another account has signed in meanwhile. */
export interface AccountAccess {
  /** Whose records on this computer the work may touch. */
  owner: string;
  request: Ask<unknown>;
  download: Ask<Uint8Array<ArrayBuffer>[]>;
}

/**
 * Runs an agent's work for the account that was signed in at `revision`, once more after a renewal
 * when the service no longer accepts its token. It fails once that account is another.
 */
export async function workForAccount<T>(
  revision: number,
  work: (access: AccountAccess) => Promise<T>,
): Promise<T> {
  const answer = await withAccountSession(async (token) => {
    assertAccountRevision(revision);
    const profile = await fetchAccountProfile(token);
    assertAccountRevision(revision);
    const asUser =
      <Answer>(
        ask: (token: string, account: string, ...call: Parameters<Ask<Answer>>) => Promise<Answer>,
      ): Ask<Answer> =>
      (...call) => {
        assertAccountRevision(revision);
        return ask(token, profile.username, ...call);
      };
    const owner = ownerIdOf(profile);
    const [request, download] = [asUser(workbenchRequest), asUser(workbenchDownload)];
    return { result: await work({ owner, request, download }) };
  });
  assertAccountRevision(revision);
  if (!answer) throw new Error('请先登录 Orvane。');
  return answer.result;
}
