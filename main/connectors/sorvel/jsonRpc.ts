/*
 * Sends JSON-RPC requests to a site's MCP endpoint and returns the checked `result` object.
 * `#send` posts the message and sorts out HTTP failures; `#read` limits the size, hides the key
 * and matches the answer to its request. `protocolVersion` is set from outside once agreed, and
 * later messages carry it as a header. Failures leave as errors with a message the user can read.
 */
import { randomUUID } from 'node:crypto';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { hideSecret } from '../../lib/masking.ts';
import { readWithin, requestOutside } from '../outsideRequests.ts';
import { SorvelError } from './contracts.ts';
import { isRefusedByRpc, isRefusedStatus, SorvelRefusal } from './refusals.ts';

const ENDPOINT = '/api/v1/external-agent/mcp';
const WORK_LIMIT_MS = 180_000;
const ANSWER_LIMIT_MS = 15_000;
const LONGEST_ANSWER = 4_194_304;

/** The key as it stands in a text, and in one that is JSON itself. */
export function hideKey(text: string, key: string): string {
  // A key with a quotation mark or backslash looks different inside JSON: `a"b` stands there as
  // `a\"b`, so both forms are replaced.
  const escaped = JSON.stringify(key).slice(1, -1);
  return hideSecret(hideSecret(text, key, '[已隐藏]'), escaped, '[已隐藏]');
}

export function requireRecord(value: unknown): JsonObject {
  if (isObject(value)) return value;
  throw new SorvelError('Sorvel数据格式无效，请核对请求或任务状态。');
}

/** Asks a site's endpoint of the Model Context Protocol, one request after the other or at once. */
export class SorvelRpc {
  /** What site and client have agreed on. */
  protocolVersion = '';
  readonly #site: string;
  readonly #key: string;
  readonly #assertLive: () => void;

  constructor(site: string, key: string, assertLive: () => void) {
    this.#site = site;
    this.#key = key;
    this.#assertLive = assertLive;
  }

  async request(method: string, params: JsonObject): Promise<JsonObject> {
    const id = randomUUID();
    try {
      const response = await this.#send(method, params, id);
      // The `await` keeps a failed read inside this `try`; returning the bare promise would let
      // its error pass unconverted.
      return await this.#read(response, id);
    } catch (error) {
      throw asSorvelError(error);
    }
  }

  async notify(method: string): Promise<void> {
    try {
      // Without an id the member is dropped from the JSON, which makes this a notification. No
      // result is expected, so the body is cancelled to release the connection.
      const response = await this.#send(method, {});
      await response.body?.cancel();
    } catch (error) {
      throw asSorvelError(error);
    }
  }

  async #send(method: string, params: JsonObject, id?: string): Promise<Response> {
    this.#assertLive();
    // Tool calls other than `sorvel_context` get three minutes, everything else 15 seconds.
    const isWork = method === 'tools/call' && params['name'] !== 'sorvel_context';
    const response = await requestOutside(new URL(ENDPOINT, this.#site), {
      timeoutMs: isWork ? WORK_LIMIT_MS : ANSWER_LIMIT_MS,
      method: 'POST',
      headers: {
        'X-API-Key': this.#key,
        'Content-Type': 'application/json',
        Accept: 'application/json, text/event-stream',
        ...(method !== 'initialize' &&
          this.protocolVersion && { 'MCP-Protocol-Version': this.protocolVersion }),
      },
      body: JSON.stringify({ jsonrpc: '2.0', method, params, id }),
    });
    // The connection may have ended while the request was under way; its answer must then not be
    // used.
    this.#assertLive();
    if (response.ok) return response;
    await response.body?.cancel();
    const isKeyRefused = response.status === 401 || response.status === 403;
    const Failure = isRefusedStatus(response.status) ? SorvelRefusal : SorvelError;
    throw new Failure(
      isKeyRefused ? '请检查密钥和账号所属站点。' : 'Sorvel请求失败，请先核对任务状态。',
    );
  }

  async #read(response: Response, id: string): Promise<JsonObject> {
    if (!response.headers.get('Content-Type')?.includes('application/json')) {
      await response.body?.cancel();
      throw new SorvelError('站点未返回 MCP 数据。');
    }
    if (!response.body) throw new SorvelError('Sorvel响应为空');
    const body = await readWithin(response, LONGEST_ANSWER);
    if (!body) throw new SorvelError('Sorvel数据过大，请缩小查询范围。');
    this.#assertLive();
    // The key is hidden in each string value while parsing, so an answer that echoes it does not
    // pass it on.
    const answer: unknown = JSON.parse(body.toString(), (_name, value: unknown) =>
      typeof value === 'string' ? hideKey(value, this.#key) : value,
    );
    const { jsonrpc, id: answered, error, result } = requireRecord(answer);
    if (jsonrpc !== '2.0' || answered !== id || error) {
      // A refusal is believed only if the answer bears this request's id; otherwise the outcome
      // stays open and the user is told to check the status.
      const Failure = answered === id && isRefusedByRpc(error) ? SorvelRefusal : SorvelError;
      throw new Failure('Sorvel未确认请求成功，请核对任务状态。');
    }
    return requireRecord(result);
  }
}

/** Whether a lost answer means that nothing happened, nobody knows. */
function asSorvelError(error: unknown): SorvelError {
  if (error instanceof SorvelError) return error;
  return new SorvelError('Sorvel连接中断或响应异常，请先核对状态，不要重复提交。');
}
