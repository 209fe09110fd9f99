/** Tencent Docs and WPS 365 offer their documents as tools of the Model Context Protocol. */
import type { Client, Transport } from '@modelcontextprotocol/client';
import { tencentDocsOrigin } from '../../../../shared/cloudDocs.ts';
import { mappedAddress } from '../../../cloud/serviceOrigin.ts';
import { isObject } from '../../../../shared/jsonObject.ts';
import { officeConnectorNames } from '../officeConnectors.ts';

const HANDSHAKE_LIMIT_MS = 12_000;
const TOKEN_CHECK_LIMIT_MS = 12_000;

export type OfficeMcpSettings =
  | { connector: 'tencent-docs'; token: string }
  | { connector: 'wps365'; program: string; env: NodeJS.ProcessEnv };

async function openTransport(settings: OfficeMcpSettings): Promise<Transport> {
  if (settings.connector === 'wps365') {
    const { ProgramTransport } = await import('./programTransport.ts');
    return new ProgramTransport(settings.program, ['mcp', 'serve'], settings.env);
  }
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client');
  const address = mappedAddress(new URL('/openapi/mcp', tencentDocsOrigin));
  return new StreamableHTTPClientTransport(address, {
    requestInit: {
      headers: { Authorization: settings.token },
      // The token must not follow to another address.
      redirect: 'error',
      cache: 'no-store',
      credentials: 'omit',
    },
  });
}

/** Puts a failure in words of our own: the library quotes the answer, which may be a whole page. */
export async function answered<Answer>(
  connector: OfficeMcpSettings['connector'],
  work: Promise<Answer>,
): Promise<Answer> {
  try {
    return await work;
  } catch (error) {
    if (isTokenRefusal(error)) throw error;
    const { name } = officeConnectorNames[connector];
    throw new Error(`${name}没有正常应答，请检查网络后重试。`);
  }
}

/** Opens a session for one piece of work and closes it however that ends. */
export async function openOfficeMcpClient<Result>(
  settings: OfficeMcpSettings,
  work: (client: Client) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  const { Client } = await import('@modelcontextprotocol/client');
  const client = new Client({ name: 'Orvane', version: '1.0.0' }, { logger: {} });
  const transport = await openTransport(settings);
  try {
    const options = { timeout: HANDSHAKE_LIMIT_MS, ...(signal && { signal }) };
    await answered(settings.connector, client.connect(transport, options));
    return await work(client);
  } finally {
    await client.close().catch(() => undefined);
    await transport.close().catch(() => undefined);
  }
}

export function isTokenRefusal(error: unknown): boolean {
  const data = error instanceof Error && 'data' in error ? error.data : undefined;
  return isObject(data) && data['status'] === 401;
}

/** Whether a token opens the service's tools. Its failure says nothing of the token. */
export async function verifyTencentDocsToken(token: string, signal: AbortSignal): Promise<void> {
  try {
    await openOfficeMcpClient(
      { connector: 'tencent-docs', token },
      (client) =>
        client.request({ method: 'tools/list' }, { timeout: TOKEN_CHECK_LIMIT_MS, signal }),
      signal,
    );
  } catch {
    throw new Error('腾讯文档连接验证失败，请核对授权或检查网络。');
  }
}
