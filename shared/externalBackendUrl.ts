/** An address that can be read, but not used for an agent server. */
export class BackendUrlError extends Error {
  readonly part: 'protocol' | 'base';

  constructor(part: BackendUrlError['part'], rule: string) {
    super(`External ACP backend URL ${rule}`);
    this.part = part;
  }
}

export function isHttp(protocol: string): boolean {
  return protocol === 'http:' || protocol === 'https:';
}

/** The base address of an agent server, without a closing slash. Throws when the text is none. */
export function normalizeExternalBackendUrl(text: string): string {
  const trimmed = text.trim();
  if (!trimmed) throw new Error('External ACP backend URL is required');
  const { protocol, origin, pathname, search, hash } = new URL(trimmed);
  if (!isHttp(protocol)) {
    throw new BackendUrlError('protocol', `must use http: or https:, got ${protocol}`);
  }
  if (search || hash) {
    throw new BackendUrlError('base', 'must not include query parameters or fragments');
  }
  const path = pathname.replace(/\/+$/, '');
  if (path.endsWith('/acp')) throw new BackendUrlError('base', 'must be the base URL before /acp');
  return origin + path;
}
