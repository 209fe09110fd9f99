import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { accountRoutes } from './account.ts';
import { areaRoutes } from './areas/areas.ts';
import { catalogRoutes } from './catalogs.ts';
import { scanRoutes } from './channels/scans.ts';
import { chatRoutes } from './chat.ts';
import { orderRoutes, settleOrders } from './commerce/orders.ts';
import { rewardRoutes } from './commerce/rewards.ts';
import { usageLogRoutes } from './commerce/usageLog.ts';
import { Refusal, type Route, type Service, textOf, type Upstream } from './contract.ts';
import { FileStore } from './fileStore.ts';
import { imageRoutes } from './images.ts';
import { knowledgeRoutes } from './knowledge/search.ts';
import { languagePackRoutes } from './languagePacks.ts';
import { libraryRoutes } from './library/seed.ts';
import { marketRoutes } from './market/market.ts';
import { officeRoutes } from './office/officePage.ts';
import { phonePageRoutes } from './phone/page.ts';
import { proofRoute } from './proof.ts';
import { noticeRoutes } from './notices.ts';
import { bindingRoutes } from './profile/binding.ts';
import { type Account, CloudState } from './state.ts';
import { uploadRoutes } from './uploads.ts';

const BODY_LIMIT = 16 * 1024 * 1024;

const routeTables: ((service: Service) => Route[])[] = [
  accountRoutes,
  areaRoutes,
  bindingRoutes,
  catalogRoutes,
  chatRoutes,
  imageRoutes,
  knowledgeRoutes,
  languagePackRoutes,
  libraryRoutes,
  noticeRoutes,
  marketRoutes,
  officeRoutes,
  orderRoutes,
  phonePageRoutes,
  rewardRoutes,
  scanRoutes,
  uploadRoutes,
  usageLogRoutes,
];

export interface CloudOptions {
  /** 0 takes any free port. */
  port?: number;
  /** Keeps the state in this file, and stored files beside it; without it everything is forgotten at the end. */
  dataFile?: string;
  /** Milliseconds, as `Date.now`. */
  now?: () => number;
  /** Whether a shown WeChat code is scanned and confirmed, or paid, by itself. */
  playPhone?: boolean;
  /** False: orders are paid offline and checked by hand. */
  wechatPay?: boolean;
  /** False: no notice pops up by itself over the sidebar. */
  automaticNotice?: boolean;
  upstream?: Upstream;
  /** Further names of the demonstration model, such as "gpt-demo". */
  extraModels?: string[];
  /** The cloud proves by this to later starts that it is the user's own. */
  secret?: string | undefined;
}

export interface Cloud {
  origin: string;
  state: CloudState;
  /** The value of the `X-Control-Key` header that the control routes ask for. */
  controlKey: string;
  /** Tests disturb by this the next request to a path, or for one action of an area. */
  disturbNext(target: string | { area: string; action: string }, disturbance: Disturbance): void;
  stop(): Promise<void>;
}

interface Disturbance {
  /** Called when the request has arrived, which then waits for it. */
  meanwhile?: () => Promise<unknown>;
  /** Given instead of doing the work. */
  answer?: { status: number; text: string | Buffer };
  /** Called when the work is done; its answer waits for it. */
  beforeAnswer?: () => Promise<unknown>;
  /** The work is done, and the connection breaks instead of bringing the answer. */
  loseAnswer?: boolean;
}

/** A small stand-in for the cloud service: sign-in, catalogues and a chat model on this machine. */
export async function startCloud(options: CloudOptions = {}): Promise<Cloud> {
  const now = options.now ?? Date.now;
  const state = new CloudState(options.dataFile ?? null, () => now() / 1_000);
  const controlKey = randomBytes(24).toString('base64url');
  const service: Service = {
    state,
    files: new FileStore(options.dataFile ? join(dirname(options.dataFile), 'files') : null),
    origin: () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    now,
    playPhone: options.playPhone ?? true,
    wechatPay: options.wechatPay ?? true,
    automaticNotice: options.automaticNotice ?? true,
    upstream: options.upstream ?? null,
    extraModels: options.extraModels ?? [],
    uploads: new Map(),
    officeLinks: new Map(),
    scans: new Map(),
    phoneRuns: new Map(),
  };
  const disturbances = new Map<string, Disturbance>();
  const routes = routeTables.flatMap((routesOf) => routesOf(service));
  if (options.secret) routes.push(proofRoute(service, options.secret));
  // Callers close a connection that rests: ended from here, it could take their next request with it.
  const server = createServer({ keepAliveTimeout: 0 }, (request, response) => {
    void handle(request, response).catch((error: unknown) => {
      if (response.headersSent) return response.destroy();
      const refusal = error instanceof Refusal ? error : new Refusal(500, '服务内部错误。');
      if (!(error instanceof Refusal)) console.error('Request failed:', error);
      send(response, refusal.status, failureBody(request.url ?? '', refusal));
    });
  });

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { origin } = new URL(service.origin());
    // Any web page in the user's browser can reach this address.
    if (request.headers.host !== new URL(origin).host) throw new Refusal(403, '请求来源无效。');
    if (request.headers.origin && request.headers.origin !== origin) {
      throw new Refusal(403, '请求来源无效。');
    }
    const url = new URL(request.url ?? '/', origin);
    const route = routes.find(
      ({ method, path }) => method === request.method && path.test(url.pathname),
    );
    if (!route) throw new Refusal(404, '没有这个接口。');
    const bytes = await readBytes(request);
    const body = route.method === 'PUT' ? {} : parseBody(bytes);
    const disturbance =
      takeDisturbance(`${url.pathname} ${textOf(body['action'])}`) ?? takeDisturbance(url.pathname);
    await disturbance?.meanwhile?.();
    if (disturbance?.answer) {
      const { status, text } = disturbance.answer;
      const type = String(text).startsWith('{') ? { 'Content-Type': 'application/json' } : {};
      response.writeHead(status, type).end(text);
      return;
    }
    const bearer = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? '';
    const caller = identify(route, bearer, request);
    const gone = new AbortController();
    response.on('close', () => gone.abort());
    settleOrders(service);
    const answer = await route.answer({
      path: url.pathname,
      query: url.searchParams,
      headers: request.headers,
      body,
      size: bytes.length,
      bearer,
      ...caller,
      signal: gone.signal,
    });
    await disturbance?.beforeAnswer?.();
    if (disturbance?.loseAnswer) return void response.destroy();
    if ('stream' in answer) return answer.stream(response);
    if ('bytes' in answer) {
      const headers = { 'Content-Type': answer.type, 'Content-Length': answer.bytes.length };
      response.writeHead(200, headers).end(answer.bytes);
      return;
    }
    send(response, answer.status ?? 200, answer.json, answer.headers);
  }

  function takeDisturbance(key: string): Disturbance | undefined {
    const disturbance = disturbances.get(key);
    disturbances.delete(key);
    return disturbance;
  }

  function identify(route: Route, bearer: string, request: IncomingMessage) {
    const nobody = { account: undefined as unknown as Account, token: null };
    if (route.credential === 'none') return nobody;
    if (route.credential === 'control') {
      const given = Buffer.from(String(request.headers['x-control-key'] ?? ''));
      const expected = Buffer.from(controlKey);
      if (given.length === expected.length && timingSafeEqual(given, expected)) return nobody;
      throw new Refusal(403, '控制接口需要本次运行的密钥。');
    }
    if (route.credential === 'access') {
      const account = state.accountOfAccessToken(bearer);
      if (account) return { account, token: null };
      throw new Refusal(401, '登录已失效，请重新登录。');
    }
    const known = state.tokenOfKey(bearer);
    if (known) return known;
    throw new Refusal(401, '密钥无效。', 'invalid_api_key');
  }

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(options.port ?? 0, '127.0.0.1', resolve);
  });
  return {
    origin: service.origin(),
    state,
    controlKey,
    disturbNext: (target, disturbance) => {
      const key = typeof target === 'string' ? target : `/orvane/${target.area} ${target.action}`;
      disturbances.set(key, disturbance);
    },
    stop: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

/** Model clients look for `error`, everybody else for `message`. */
function failureBody(path: string, refusal: Refusal): unknown {
  const { message, code } = refusal;
  if (path.startsWith('/v1/')) return { error: { message, code: code ?? 'request_failed' } };
  return { success: false, message };
}

function send(
  response: ServerResponse,
  status: number,
  json: unknown,
  headers: { [name: string]: string } = {},
): void {
  response.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8', ...headers });
  response.end(JSON.stringify(json));
}

async function readBytes(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size <= BODY_LIMIT) chunks.push(chunk);
  }
  // Refused only now: a caller that is still sending would see a broken connection instead.
  if (size > BODY_LIMIT) throw new Refusal(413, '提交内容过长。');
  return Buffer.concat(chunks);
}

function parseBody(bytes: Buffer): { [key: string]: unknown } {
  // Calls without parameters name JSON as their type and send nothing.
  if (bytes.length === 0) return {};
  try {
    const body: unknown = JSON.parse(bytes.toString('utf8'));
    if (typeof body === 'object' && body !== null && !Array.isArray(body)) {
      return body as { [key: string]: unknown };
    }
  } catch {
    // Answered below like every other text that is no record.
  }
  throw new Refusal(400, '请求内容不是有效的 JSON。');
}
