import { desktopBridge } from '../../agent/bridge.ts';
import type { AppPage } from './appResource.ts';

const domainLists = [
  ['connect_domains', 'connectDomains'],
  ['resource_domains', 'resourceDomains'],
  ['frame_domains', 'frameDomains'],
  ['base_uri_domains', 'baseUriDomains'],
] as const;

/** The parser has checked the numbers of an address that ends in one. */
const LOOPBACK = /^(?:localhost|\[::1\]|127(?:\.\d+){3})$/;

/** The agent server's page around an app. The address holds the secret: it must not be logged. */
export async function buildSandboxProxyUrl(csp: AppPage['csp']): Promise<string | null> {
  const [acpUrl, secret] = await Promise.all([
    desktopBridge.getAcpUrl(),
    desktopBridge.getSecretKey(),
  ]).catch((error: unknown) => {
    console.error('[McpAppRenderer] Error fetching MCP App Proxy URL:', error);
    return [];
  });
  const url = URL.parse(acpUrl ?? '');
  if (!url || !/^wss?:$/.test(url.protocol) || !secret) {
    console.error('[McpAppRenderer] Failed to get ACP URL or secret key');
    return null;
  }
  if (!LOOPBACK.test(url.hostname)) {
    console.error('[McpAppRenderer] MCP app proxy is only supported for loopback ACP backends');
    return null;
  }
  const query = new URLSearchParams({ secret });
  for (const [name, list] of domainLists) {
    if (csp?.[list]?.length) query.set(name, csp[list].join(','));
  }
  const base = url.origin.replace(/^ws/, 'http') + url.pathname.replace(/(?:\/acp)?\/*$/, '');
  return `${base}/mcp-app-proxy?${query}`;
}
