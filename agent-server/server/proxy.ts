import http from 'node:http';

/**
 * Sends this process's own requests through the proxy of the usual variables, as those of the windows
 * go: one proxy for both schemes, never for this computer itself.
 */
export function followProxyVariables(): void {
  const { HTTPS_PROXY, https_proxy, HTTP_PROXY, http_proxy, NO_PROXY, no_proxy } = process.env;
  const given = HTTPS_PROXY || https_proxy || HTTP_PROXY || http_proxy;
  if (!given) return;
  const proxy = given.includes('://') ? given : `http://${given}`;
  const direct = [...(NO_PROXY || no_proxy || '').split(/[,;]/), 'localhost', '127.0.0.1', '[::1]'];
  try {
    http.setGlobalProxyFromEnv({ HTTP_PROXY: proxy, HTTPS_PROXY: proxy, NO_PROXY: direct.join() });
  } catch {
    // The error would quote the address with its password.
    process.stderr.write('The proxy of the environment cannot be used; requests go directly.\n');
  }
}
