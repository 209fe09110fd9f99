/** When an order has surely not been taken, so that it may be given again. */
import { isObject } from '../../../shared/jsonObject.ts';
import { SorvelError } from './contracts.ts';

/** The service has said no before it did anything. */
export class SorvelRefusal extends SorvelError {}

/** A failure or a time-out on the service's side leaves open what has become of the order. */
const isRefusalCode = (code: number) => code >= 400 && code !== 408 && !(code >= 500 && code < 600);

export const isRefusedStatus = (status: number): boolean => status < 500 && isRefusalCode(status);

/** JSON-RPC's own codes for a request that was never run. */
export const isRefusedByRpc = (error: unknown): boolean =>
  isObject(error) && [-32700, -32600, -32601, -32602].includes(Number(error['code']));

/** Whether an answer in the service's own form says no. One that names a job does not. */
export function isRefusal(answer: unknown): boolean {
  if (!isObject(answer)) return false;
  const { success, code, data } = answer;
  const namesJob = isObject(data) && Object.keys(data).some((name) => /id$/i.test(name));
  const isPlainNo = success === false && !(Number(code) >= 400);
  return !namesJob && (isPlainNo || isRefusalCode(Number(code)));
}
