import { session } from 'electron';
import { installCertificateVerifier } from '../agent-host/certificatePins.ts';
import { externalBackendForCsp } from '../agent-host/chatWindowBackends.ts';
import { readSettings } from '../settings/settings.ts';
import { windowPartition } from './bridgeWindow.ts';
import { isSamePage } from './chatWindowRegistry.ts';
import { contentSecurityPolicy } from './contentSecurityPolicy.ts';

/** The default partition, and the one that the windows live in. */
export const appSessions = () =>
  [session.defaultSession, session.fromPartition(windowPartition)] as const;

/** Every page of the windows gets the policy as the settings have it at that moment. */
function addContentSecurityPolicy(): void {
  const [, windows] = appSessions();
  windows.webRequest.onHeadersReceived(({ resourceType, responseHeaders }, answer) => {
    if (resourceType === 'subFrame') return answer({});
    const policy = contentSecurityPolicy(externalBackendForCsp(readSettings().externalNimbreld));
    answer({ responseHeaders: { ...responseHeaders, 'Content-Security-Policy': [policy] } });
  });
}

/** What the partitions let pages do. Only once the platform is ready. */
export function secureSessions(): void {
  const [standard] = appSessions();
  standard.setPermissionRequestHandler((_page, permission, answer, { requestingUrl }) => {
    console.log('Permission requested:', permission);
    answer(isSamePage(requestingUrl));
  });
  // Services that answer only to pages of a known origin see the same one from every build.
  standard.webRequest.onBeforeSendHeaders(({ requestHeaders }, answer) => {
    answer({ requestHeaders: { ...requestHeaders, Origin: 'http://localhost:5173' } });
  });
  installCertificateVerifier(appSessions());
  addContentSecurityPolicy();
}
