/*
 * Checks which variables name the proxy and how the bypass list is built: empty values are passed
 * over, HTTPS comes before HTTP, hosts are trimmed, and `localhost` appears once.
 */
import { expect, test } from 'vitest';
import { proxyFromEnvironment } from './proxy.ts';

test.each([
  [{ NO_PROXY: 'one' }, null],
  [
    { HTTPS_PROXY: '', http_proxy: 'http://p:1', NO_PROXY: 'one;;two,localhost' },
    { proxyRules: 'http://p:1', proxyBypassRules: 'one,two,localhost,127.0.0.1' },
  ],
  [
    { HTTPS_PROXY: 'http://s:1', HTTP_PROXY: 'http://p:1', no_proxy: ' a , b ' },
    { proxyRules: 'http://s:1', proxyBypassRules: 'a,b,localhost,127.0.0.1' },
  ],
])('the proxy that %o asks for', (environment, proxy) => {
  expect(proxyFromEnvironment(environment)).toEqual(proxy);
});
