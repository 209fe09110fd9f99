import { session } from 'electron';

const HOST = /^(?=.{1,253}$)(?:[a-z\d-]+\.)+[a-z]{2,63}$/i;
const LOCAL_PROXY = /^PROXY (127\.0\.0\.1|localhost|\[::1\]):(\d{1,5})$/i;

/** The proxy on this computer through which the system reaches a web host, if there is one. */
export async function findSearchProxy(host: unknown): Promise<{ host?: string; port?: number }> {
  if (typeof host !== 'string' || !HOST.test(host)) throw new Error('无效搜索域名');
  const answer = await session.defaultSession.resolveProxy(`https://${host}`);
  const [, name, digits] = LOCAL_PROXY.exec(answer.split(';')[0]!.trim()) ?? [];
  const port = Number(digits);
  if (!name || port < 1 || port > 65_535) return {};
  return { host: name === '[::1]' ? '::1' : '127.0.0.1', port };
}
