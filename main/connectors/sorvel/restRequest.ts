/*
 * Sends one request to the service and returns the data inside its answer. A SorvelRefusal means
 * that the status or the answer says no, while a plain SorvelError leaves the outcome open. Code
 * that submits orders relies on this difference to decide whether the same order may be given
 * again.
 */
import { SORVEL_API_ORIGIN } from '../../../shared/sorvel.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { keepLongIds } from '../../lib/longIds.ts';
import { requestOutside } from '../outsideRequests.ts';
import { SorvelError } from './contracts.ts';
import { hideKey } from './jsonRpc.ts';
import { isRefusal, isRefusedStatus, SorvelRefusal } from './refusals.ts';

const TIMEOUT_MS = 30_000;
const goodCodes: unknown[] = [undefined, 0, 200, 201, 202];

function readData(answer: unknown): unknown {
  const { success, code, data } = isObject(answer) ? answer : {};
  // A success without data, such as code 200 and null, fails too, but as a plain SorvelError,
  // since the work may have been done.
  if (success !== false && goodCodes.includes(code) && data !== undefined && data !== null) {
    return data;
  }
  const Failure = isRefusal(answer) ? SorvelRefusal : SorvelError;
  throw new Failure('Sorvel未确认请求成功，请在Sorvel核对状态。');
}

/** Asks the interface behind the main site: to read something, or with a body to change it. */
export async function sorvelRestRequest(
  key: string,
  path: string,
  body?: JsonObject,
): Promise<unknown> {
  try {
    const reply = await requestOutside(
      new URL(`${SORVEL_API_ORIGIN}/api/v1/external-agent${path}`),
      {
        timeoutMs: TIMEOUT_MS,
        headers: { 'X-API-Key': key, 'Content-Type': 'application/json' },
        ...(body && { method: 'POST', body: JSON.stringify(body) }),
      },
    );
    if (!reply.ok) {
      await reply.body?.cancel();
      const Failure = isRefusedStatus(reply.status) ? SorvelRefusal : SorvelError;
      throw new Failure(`Sorvel请求失败（HTTP ${reply.status}），请检查密钥、项目权限和参数。`);
    }
    // Keys go before anything is cut, or half a key could stay at the end.
    const clean = (name: string, value: unknown, context?: { source?: string }) =>
      typeof value === 'string' ? hideKey(value, key) : keepLongIds(name, value, context);
    // The reviver sees each value at any depth, so the key is replaced in nested text as well.
    const answer: unknown = JSON.parse(await reply.text(), clean);
    return readData(answer);
  } catch (error) {
    // Errors thrown above keep their class. A time-out or broken JSON becomes a plain SorvelError,
    // which does not count as a refusal.
    if (error instanceof SorvelError) throw error;
    throw new SorvelError('暂时无法连接Sorvel，请检查网络。');
  }
}
