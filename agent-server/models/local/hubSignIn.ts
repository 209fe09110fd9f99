import { spawn } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { z } from 'zod';
import type { WritableConfigStore } from '../../config/store.ts';
import { hubOrigin } from '../../engines/hub.ts';

/** The hub also answers questions itself. */
export const HUB_PROVIDER = 'huggingface';
/** The user's access token for the model hub, under the name that its own tools use. */
export const HUB_TOKEN = 'HF_TOKEN';
/** When the token of a sign-in ends, in milliseconds since the epoch. */
const TOKEN_END = 'HF_TOKEN_ENDS_AT';
/** The hub signs in only users of programs that it knows; this is what it calls the program. */
const CLIENT_ID = 'HF_OAUTH_CLIENT_ID';
const NO_CLIENT_ID =
  'Orvane 还没有在 Hugging Face 登记，暂时不能从这里登录。请到“设置 → 模型 → 配置服务商”，在 Hugging Face 中填写访问令牌（HF_TOKEN）。';

const SIGN_IN_LIMIT_MS = 180_000;
const REQUEST_LIMIT_MS = 20_000;

type HubConfig = Pick<WritableConfigStore, 'read' | 'secret' | 'change' | 'changeSecrets'>;

/** A token that has ended is left out: the hub refuses it even for open models. */
export async function hubToken(config: Pick<HubConfig, 'read' | 'secret'>) {
  const end = await config.read(TOKEN_END);
  return typeof end === 'number' && end < Date.now() ? undefined : config.secret(HUB_TOKEN);
}

export async function signOutOfHub(config: HubConfig): Promise<void> {
  await config.changeSecrets({ [HUB_TOKEN]: undefined });
  await forgetTokenEnd(config);
}

/** A token that the user types ends whenever the hub says so. */
export async function forgetTokenEnd(config: Pick<HubConfig, 'change'>): Promise<void> {
  await config.change({ [TOKEN_END]: undefined });
}

/** The user signs in on the hub's page, which sends their browser back to this computer. */
export async function signInToHub(config: HubConfig, openPage = openInBrowser): Promise<void> {
  const clientId = (await config.read(CLIENT_ID)) || process.env[CLIENT_ID];
  if (typeof clientId !== 'string' || !clientId) throw new Error(NO_CLIENT_ID);
  const server = createServer();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  try {
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
    const [state, verifier] = [randomBytes(16), randomBytes(32)].map((b) =>
      b.toString('base64url'),
    );
    const asked = new URLSearchParams({
      response_type: 'code',
      client_id: clientId,
      redirect_uri: address,
      scope: 'openid read-repos gated-repos inference-api',
      state: state!,
      code_challenge: createHash('sha256').update(verifier!).digest('base64url'),
      code_challenge_method: 'S256',
    });
    const answered = awaitCode(server, state!);
    const opened = openPage(`${hubOrigin()}/oauth/authorize?${asked}`);
    // Some browsers stay with whoever opened them.
    const code = await Promise.race([answered, opened.then(() => answered)]);
    const { access_token: token, expires_in: seconds } = await fetchToken({
      grant_type: 'authorization_code',
      client_id: clientId,
      code,
      redirect_uri: address,
      code_verifier: verifier!,
    });
    await config.changeSecrets({ [HUB_TOKEN]: token });
    await config.change({ [TOKEN_END]: seconds && Date.now() + seconds * 1_000 });
  } finally {
    server.close();
    server.closeAllConnections();
  }
}

/** Only the answer to this very sign-in counts. */
function awaitCode(server: Server, state: string): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const timer = setTimeout(() => reject(new Error('没有等到登录结果，请重试。')), SIGN_IN_LIMIT_MS);
  server.on('request', ({ url = '' }, response) => {
    const query = new URL(url, 'http://127.0.0.1').searchParams;
    if (query.get('state') !== state) return void response.writeHead(404).end();
    const code = query.get('code');
    response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8', connection: 'close' });
    response.end(code ? '登录完成，可以关闭这个页面，回到 Orvane。' : '登录没有完成。', () =>
      code ? resolve(code) : reject(new Error('登录被取消了。')),
    );
  });
  promise.catch(() => undefined).finally(() => clearTimeout(timer));
  return promise;
}

async function fetchToken(fields: Record<string, string>) {
  const response = await fetch(`${hubOrigin()}/oauth/token`, {
    method: 'POST',
    body: new URLSearchParams(fields),
    signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
  });
  if (!response.ok) throw new Error(`模型库拒绝了登录（${response.status}）。`);
  const answer = z.object({ access_token: z.string().min(1), expires_in: z.number().optional() });
  return answer.parse(await response.json());
}

const openers: Partial<Record<NodeJS.Platform, readonly [string, ...string[]]>> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

async function openInBrowser(address: string): Promise<void> {
  const [program, ...args] = openers[process.platform] ?? ['xdg-open'];
  const child = spawn(program, [...args, address], { stdio: 'ignore', detached: true });
  child.unref();
  const [exitCode] = await once(child, 'exit').catch(() => [1]);
  if (exitCode !== 0) throw new Error('无法打开浏览器。');
}
