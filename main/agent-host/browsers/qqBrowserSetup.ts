/*
 * Downloads the setup program of QQ Browser and checks who signed it. The address comes from a
 * JSON document whose own location is set in the environment, and `fetchWithin` holds both
 * requests to HTTPS and one host. The two exported functions are separate steps: the download does
 * not look at the signature, so the caller must check it before running the file.
 */
import { writeFile } from 'node:fs/promises';
import { isObject } from '../../../shared/jsonObject.ts';
import { runProcess } from '../../lib/childProcesses.ts';

const PACKAGE_HOST = 'dldir1.qq.com';
const CONFIGURATION_LIMIT_MS = 15_000;
const DOWNLOAD_LIMIT_MS = 600_000;
const MOST_REDIRECTS = 5;

const NO_ADDRESS = '无法获取 QQ 浏览器官方下载地址';
const BAD_ADDRESS = 'QQ 浏览器官方下载地址无效';
const DOWNLOAD_FAILED = 'QQ 浏览器安装包下载失败';

/** Follows redirects only while they stay on `host`, over HTTPS. */
async function fetchWithin(host: string, address: URL, limitMs: number): Promise<Response> {
  // One signal spans all redirects and the reading of the body, so the limit holds for the whole
  // transfer.
  const signal = AbortSignal.timeout(limitMs);
  let url = address;
  // Counting from 0 to 5 allows six requests, the first and five redirects. The check below runs
  // before each, so a foreign address is never contacted.
  for (let count = 0; count <= MOST_REDIRECTS; count += 1) {
    if (url.protocol !== 'https:' || url.host !== host) break;
    const reply = await fetch(url, { redirect: 'manual', signal });
    const next = reply.headers.get('location');
    if (reply.ok || !next) return reply;
    await reply.body?.cancel();
    url = new URL(next, url);
  }
  throw new Error(BAD_ADDRESS);
}

/** The vendor names its current installer in a JSON document; the distribution says where. */
async function fetchSetupAddress(): Promise<URL> {
  const source = URL.parse(process.env['ORVANE_QQ_BROWSER_CONFIG_URL'] ?? '');
  const reply = source && (await fetchWithin(source.host, source, CONFIGURATION_LIMIT_MS));
  if (!reply?.ok) throw new Error(NO_ADDRESS);
  const document: unknown = await reply.json();
  // A missing field becomes the text `undefined`, which does not parse as a URL and ends as an
  // invalid address.
  const address = isObject(document) && URL.parse(String(document['package_url_64']));
  if (!address || !address.pathname.endsWith('.exe')) throw new Error(BAD_ADDRESS);
  return address;
}

export async function downloadQqBrowserSetup(target: string): Promise<void> {
  const reply = await fetchWithin(PACKAGE_HOST, await fetchSetupAddress(), DOWNLOAD_LIMIT_MS);
  if (!reply.ok || !reply.body) throw new Error(DOWNLOAD_FAILED);
  await writeFile(target, reply.body);
}

/**
 * The path travels in an environment variable, so no character in it can be read as PowerShell
 * code. Nothing is printed unless the signature is valid.
 */
const printSigner =
  '$s = Get-AuthenticodeSignature -LiteralPath $env:ORVANE_SIGNED_FILE; ' +
  "if ($s.Status -eq 'Valid') { $s.SignerCertificate.GetNameInfo('SimpleName', $false) }";

const vendor = /^Tencent Technology ?\(Shenzhen\) Company Limited$/i;

export async function requireVendorSignature(file: string): Promise<void> {
  const args = ['-NoProfile', '-NonInteractive', '-Command', printSigner];
  const env = { ...process.env, ORVANE_SIGNED_FILE: file };
  // If PowerShell cannot run, the signer is empty and the file is refused.
  const answer = await runProcess('powershell.exe', args, { env }).catch(() => undefined);
  if (!vendor.test(answer?.stdout.trim() ?? '')) {
    throw new Error('QQ 浏览器安装包的签名无效，已停止安装');
  }
}
