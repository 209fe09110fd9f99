/*
 * Serves commerce operations, rewards, check-in and usage records with the signed-in account's
 * token. Commerce calls go through `asResult`, the others through `withSameAccount`, which rejects
 * when the account changes on the way.
 */
import { commerceOperations } from '../../shared/commerce.ts';
import { withAccountSession } from '../cloud/accountSession.ts';
import { accountRevision, assertAccountRevision } from '../cloud/accountSwitch.ts';
import { checkIn, fetchRewardsStatus } from '../cloud/rewards.ts';
import { workbenchRequest } from '../cloud/serviceClient.ts';
import { fetchUsageLogs, isUsageQuery } from '../cloud/usageLogs.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { asResult } from './accountHandlers.ts';
import type { SomeOperations } from './serve.ts';

/** Neither the request nor its answer passes from one account to the next. */
async function withSameAccount<T>(call: (accessToken: string) => Promise<T>): Promise<T | null> {
  // Taken before anything is awaited. The inner check notices a switch while the token was
  // fetched, the outer one a switch during the request.
  const revision = accountRevision();
  const answer = await withAccountSession((token) => {
    assertAccountRevision(revision);
    return call(token);
  });
  assertAccountRevision(revision);
  return answer;
}

export const commerceHandlers = {
  orvaneCommerce: async (_caller, username, operation, given) => {
    const data = given ?? {};
    // Missing data counts as an empty object, but an operation must be one of the listed words
    // before it becomes part of a request.
    if (!commerceOperations.some((known) => known === operation) || !isObject(data)) {
      throw new Error('请求无效');
    }
    return asResult(
      (token) => workbenchRequest(token, username, 'commerce', operation, data),
      '连接中断，请刷新订单后再试',
    );
  },
  orvaneGetRewards: () => withSameAccount(fetchRewardsStatus),
  orvaneCheckIn: async () => {
    // An empty answer is reported as not being signed in.
    if (!(await withSameAccount(checkIn))) throw new Error('请先登录 Orvane');
  },
  orvaneGetUsageLogs: async (_caller, start, end, given) => {
    // Null becomes undefined, a query by time alone; an empty list stays and is refused.
    const ids = given ?? undefined;
    if (!isUsageQuery(start, end, ids)) throw new Error('无效的积分记录查询');
    return withSameAccount((token) => fetchUsageLogs(token, start, end, ids));
  },
} satisfies SomeOperations;
