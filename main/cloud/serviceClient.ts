import { serviceUnreachableMessage } from '../../shared/account.ts';
import { wechatAppOperations } from '../../shared/channelOperations.ts';
import { checkCloudHostingRequest } from '../../shared/cloudHosting.ts';
import { isObject, type JsonObject } from '../../shared/jsonObject.ts';
import { mainLog } from '../lib/log.ts';
import { keepLongIds } from '../lib/longIds.ts';
import { serviceOrigin } from './serviceOrigin.ts';

const ACCOUNT_TIMEOUT_MS = 15_000;
const MESSAGE_LIMIT = 170;
const LONGEST_REFUSAL = 10_000;

/** A refusal of the cloud service. Status 401 means that the access token is no longer accepted. */
export class ServiceError extends Error {
  readonly status: number;
  constructor(message: string, status: number) {
    super(message);
    this.name = 'ServiceError';
    this.status = status;
  }
}

/** The request may have been carried out all the same, and this is no refusal by the service. */
function failUnanswered(cause: unknown): never {
  const { name, cause: reason } = cause instanceof Error ? cause : new Error();
  // The text of a parser's error quotes the answer, so only the kind is told.
  const code = isObject(reason) ? reason['code'] : undefined;
  mainLog.warn(`No answer from the service: ${typeof code === 'string' ? code : name}`);
  throw new Error(serviceUnreachableMessage, { cause });
}

export interface ServiceRequest {
  method?: 'GET' | 'POST';
  headers?: Record<string, string>;
  body?: string;
  cache?: RequestCache;
  signal?: AbortSignal;
}

/** An answer that breaks off or is no JSON is the fault of something on the way. */
async function reach(path: string, request: ServiceRequest) {
  const timeout = AbortSignal.timeout(ACCOUNT_TIMEOUT_MS);
  try {
    const reply = await fetch(serviceOrigin + path, {
      ...request,
      headers: { 'Content-Type': 'application/json', ...request.headers },
      redirect: 'error',
      signal: request.signal ? AbortSignal.any([request.signal, timeout]) : timeout,
    });
    const parsed: unknown = await reply.json();
    return { reply, parsed };
  } catch (cause) {
    request.signal?.throwIfAborted();
    return failUnanswered(cause);
  }
}

/** Asks the account interface; answers the parsed body and the reply, whose cookies may matter. */
export async function fetchServiceJson(
  path: string,
  request: ServiceRequest = {},
): Promise<{ body: JsonObject; reply: Response }> {
  const { reply, parsed } = await reach(path, request);
  const body = isObject(parsed) ? parsed : {};
  if (!reply.ok || body['success'] === false) {
    const message = body['message'];
    const text = typeof message === 'string' && message ? message : null;
    throw new ServiceError(text ?? `Orvane 服务返回 HTTP ${reply.status}`, reply.status);
  }
  return { body, reply };
}

export async function fetchServiceBody(
  path: string,
  request?: ServiceRequest,
): Promise<JsonObject> {
  return (await fetchServiceJson(path, request)).body;
}

export const bearer = (token: string) => ({ Authorization: `Bearer ${token}` });

interface AreaCall {
  area: string;
  action: string;
  data: JsonObject;
}

/** The longest body of a call, in characters; the first row that fits holds. */
const sizeLimits: { fits: (call: AreaCall) => boolean; limit: number }[] = [
  { fits: ({ area, action }) => area === 'profile' && action === 'feedback-chunk', limit: 786_432 },
  { fits: ({ area, action }) => area === 'library' && action === 'upload', limit: 14_680_064 },
  {
    fits: ({ area, action, data }) =>
      area === 'channel-auth' && action === 'scanWeChat' && isPictureUpload(data['endpoint']),
    limit: 3_145_728,
  },
  { fits: hasChatImages, limit: 2_000_000 },
  { fits: () => true, limit: 200_000 },
];

const isPictureUpload = (endpoint: unknown) =>
  endpoint === 'material/add_material' ||
  (typeof endpoint === 'string' &&
    endpoint.startsWith('app:') &&
    wechatAppOperations[endpoint.slice('app:'.length)]?.mode === 'F');

function hasChatImages({ area, action, data }: AreaCall): boolean {
  if (area !== 'workbench' || !['quote', 'run', 'submit-run'].includes(action)) return false;
  const chat = data['directorChat'] ?? data['mobileChat'];
  return isObject(chat) && Array.isArray(chat['images']);
}

function areaTimeoutMs({ area, action }: AreaCall): number {
  if (area === 'library') return 120_000;
  if (area === 'channel-auth') return 45_000;
  if (action === 'public-search') return 85_000;
  if (action === 'run') return 210_000;
  if (action === 'import' || (area === 'enterprise' && action === 'edit')) return 180_000;
  return 30_000;
}

async function sendToArea(accessToken: string, account: string, call: AreaCall): Promise<Response> {
  const { area, action, data } = call;
  const isHostedTask = area === 'cloud' && (action === 'quote' || action === 'submit');
  const objection = isHostedTask && checkCloudHostingRequest(data);
  if (objection) throw new ServiceError(objection, 400);
  const text = JSON.stringify({ account, action, data });
  const limit = sizeLimits.find(({ fits }) => fits(call))?.limit ?? 0;
  if (text.length > limit) throw new ServiceError('提交内容过长，请分段处理。', 400);
  const reply = await fetch(`${serviceOrigin}/orvane/${area}`, {
    method: 'POST',
    headers: { ...bearer(accessToken), 'Content-Type': 'application/json' },
    body: text,
    cache: 'no-store',
    redirect: 'error',
    signal: AbortSignal.timeout(areaTimeoutMs(call)),
  }).catch(failUnanswered);
  if (reply.status === 401) throw new ServiceError('请先重新登录 Orvane。', 401);
  return reply;
}

/** What the cloud passes on from the channels holds ids that a plain reading would round. */
async function readAnswer(reply: Response, area: string): Promise<unknown> {
  return area === 'channel-auth' ? JSON.parse(await reply.text(), keepLongIds) : reply.json();
}

/** Calls one of the workbench areas and answers its `data`. */
export async function workbenchRequest(
  accessToken: string,
  account: string,
  area: string,
  action: string,
  data: JsonObject,
): Promise<unknown> {
  const reply = await sendToArea(accessToken, account, { area, action, data });
  const body: unknown = await readAnswer(reply, area).catch(failUnanswered);
  if (reply.ok && isObject(body) && body['success'] === true) return body['data'];
  throw new ServiceError(refusalText(body, accessToken), reply.status);
}

/**
 * Answers the pieces of the JSON text that holds the `data`. Windows would wait while a large one is
 * parsed, so that is left to a process of its own.
 */
export async function workbenchDownload(
  accessToken: string,
  account: string,
  area: string,
  action: string,
  data: JsonObject,
): Promise<Uint8Array<ArrayBuffer>[]> {
  const reply = await sendToArea(accessToken, account, { area, action, data });
  if (!reply.ok) throw new ServiceError(refusalText(await reply.json(), accessToken), reply.status);
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  for await (const piece of reply.body ?? []) pieces.push(piece);
  const refusal = findRefusal(pieces);
  if (refusal) throw new ServiceError(refusalText(refusal, accessToken), reply.status);
  return pieces;
}

/** Some come with status 200. None is as long as a file. */
function findRefusal(pieces: readonly Uint8Array[]): JsonObject | undefined {
  if (pieces.reduce((size, piece) => size + piece.length, 0) > LONGEST_REFUSAL) return undefined;
  try {
    const body: unknown = JSON.parse(Buffer.concat(pieces).toString());
    return isObject(body) && body['success'] === false ? body : undefined;
  } catch {
    // Whoever opens the download says what is wrong with it.
    return undefined;
  }
}

function refusalText(body: unknown, accessToken: string): string {
  const message = isObject(body) ? body['message'] : undefined;
  if (typeof message !== 'string') return '工作台请求未成功';
  // Masked before it is cut, or half a token could stay at the end.
  return message.replaceAll(accessToken, '***').slice(0, MESSAGE_LIMIT);
}
