import type { CallInspection, JsonObject } from '../../contracts.ts';
import { inspectPath, reachesKeysIn, resolvePath } from '../developer/places.ts';
import { isLocalAddress } from '../localAddresses.ts';

/** A name with a port, such as "localhost:3000", has no scheme either. */
const SCHEME = /^[a-z][a-z\d+.-]*:(?!\d+(?:[/?#]|$))/i;

const SIGN_IN = { warning: '请求中可能有网站的登录信息，会发送给模型。', isSensitive: true };

/** Other schemes lead to this computer's files and to the browser's own pages. */
function inspectAddress(address: string): CallInspection {
  const trimmed = address.trim();
  if (trimmed === 'about:blank') return {};
  const url = URL.parse(SCHEME.test(trimmed) ? trimmed : `https://${trimmed}`);
  if (!url || !/^https?:$/.test(url.protocol)) {
    throw new Error('浏览器只能打开以 https:// 或 http:// 开头的网址。');
  }
  return isLocalAddress(url) ? { warning: `这个网址在本机或内网：${url.host}` } : {};
}

/** Also tools that count as reading write a file when they are given a name for it. */
async function inspectOutput(filename: string, workingDir: string): Promise<CallInspection> {
  const written = `结果会写入文件，同名文件将被覆盖：${resolvePath(filename, workingDir)}`;
  const place = await inspectPath(filename, workingDir);
  return { warning: written, ...place, isSensitive: true };
}

/**
 * The browser's tools call the same things by the same names. They pass over an argument that they
 * do not know, so the warning about one must not take the place of another.
 */
export async function inspectBrowserCall(
  name: string,
  { url, filename, paths }: JsonObject,
  workingDir: string,
): Promise<CallInspection> {
  const uploads: unknown[] = Array.isArray(paths) ? paths : [];
  const found: CallInspection[] = [
    name.endsWith('__browser_network_request') ? SIGN_IN : {},
    typeof url === 'string' && url ? inspectAddress(url) : {},
    ...(await Promise.all(uploads.map((path) => inspectPath(String(path), workingDir)))),
    typeof filename === 'string' && filename ? await inspectOutput(filename, workingDir) : {},
  ];
  const warning = found.flatMap((one) => one.warning ?? []).join('\n');
  const isSensitive = found.some((one) => one.isSensitive);
  return warning ? { warning, isSensitive, ...reachesKeysIn(found) } : {};
}
