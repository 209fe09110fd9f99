import { SORVEL_SITE } from '../../../shared/sorvel.ts';

const innerDomains = ['localhost', 'local', 'internal', 'lan', 'home'];
const withoutWww = (host: string) => host.replace(/^www\./, '');

/** The origin of a partner's site as the user has typed it; nothing when it cannot be one. */
export function sorvelProxyOrigin(typed: string): string | undefined {
  const url = URL.parse(typed.trim());
  if (!url || url.protocol !== 'https:' || url.username || url.password || url.port) {
    return undefined;
  }
  const { hostname: host, pathname, search, hash } = url;
  // An address that ends in "?" or "#" has an empty query.
  if (pathname !== '/' || search || hash || /[?#]/.test(typed)) return undefined;
  const isName = host.includes('.') && !host.endsWith('.') && !/^\[|^[\d.]+$/.test(host);
  const isMain = withoutWww(host) === withoutWww(new URL(SORVEL_SITE).hostname);
  const isInner = innerDomains.includes(host.split('.').at(-1) ?? '');
  return isName && !isMain && !isInner ? url.origin : undefined;
}
