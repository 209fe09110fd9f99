/*
 * Builds the Content-Security-Policy text for the pages. Its connect-src joins fixed local and
 * release addresses, the origins of currently registered connections, and the external backend
 * from the settings. Registering or releasing an origin affects only policies built afterwards.
 */
import type { ExternalBackendSetting } from '../../shared/settings.ts';

/**
 * Two hosts times four schemes give eight local sources, each open on any port.
 */
const baseConnectSources = [
  "'self'",
  ...['127.0.0.1', 'localhost'].flatMap((host) =>
    ['http', 'https', 'ws', 'wss'].map((scheme) => `${scheme}://${host}:*`),
  ),
  // Where released versions are announced and downloaded.
  'https://api.github.com',
  'https://github.com',
  'https://objects.githubusercontent.com',
];

interface ExternalAcpOrigin {
  origin: string;
  insecure: boolean;
}

/** One entry for each connection, so that the last one to end withdraws the origin. */
const externalAcpOrigins = new Set<ExternalAcpOrigin>();

export function registerExternalAcpOrigin(acpUrl: string): { release: () => void } {
  const { origin, protocol } = new URL(acpUrl);
  const entry = { origin, insecure: protocol === 'ws:' };
  externalAcpOrigins.add(entry);
  return { release: () => void externalAcpOrigins.delete(entry) };
}

/**
 * Gives undefined for a backend that is off, has no address or cannot be parsed, so a mistyped
 * address costs only its own entry and not the policy.
 */
function findBackendUrl({ enabled, url }: ExternalBackendSetting): URL | undefined {
  if (!enabled || !url) return undefined;
  const parsed = URL.parse(url);
  if (!parsed) console.warn('Invalid external backend URL in settings, skipping CSP entry');
  return parsed ?? undefined;
}

export function contentSecurityPolicy(setting: ExternalBackendSetting): string {
  const backend = findBackendUrl(setting);
  const connections = [...externalAcpOrigins];
  const connectSources = [
    ...baseConnectSources,
    ...connections.map(({ origin }) => origin),
    ...(backend
      ? [
          backend.origin,
          backend.origin.replace(/^\w+:/, backend.protocol === 'https:' ? 'wss:' : 'ws:'),
        ]
      : []),
  ];
  // One unencrypted connection is enough to leave out upgrade-insecure-requests, which would make
  // the browser turn http and ws into https and wss.
  const isInsecure = connections.some(({ insecure }) => insecure) || backend?.protocol === 'http:';
  return [
    "default-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "script-src 'self' 'unsafe-inline'",
    "img-src 'self' data: https: blob:",
    `connect-src ${connectSources.join(' ')}`,
    "object-src 'none'",
    "frame-src 'self' https: http:",
    "font-src 'self' data: https:",
    "media-src 'self' mediastream: blob: ov-media:",
    "form-action 'none'",
    "base-uri 'self'",
    "manifest-src 'self'",
    "worker-src 'self'",
    ...(isInsecure ? [] : ['upgrade-insecure-requests']),
  ]
    .map((directive) => `${directive};`)
    .join('');
}
