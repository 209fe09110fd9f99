import { dirname, normalize, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { session, systemPreferences } from 'electron';
import { installCertificateVerifier } from '../agent-host/certificatePins.ts';
import { externalBackendForCsp } from '../agent-host/chatWindowBackends.ts';
import { serveMedia } from '../files/project/mediaPreviews.ts';
import { readSettings } from '../settings/settings.ts';
import { windowPartition } from './bridgeWindow.ts';
import { isSamePage, rendererIndexUrl } from './chatWindowRegistry.ts';
import { contentSecurityPolicy } from './contentSecurityPolicy.ts';
import { translateMenuLabel } from './menuLabels.ts';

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

const pageFolder = dirname(fileURLToPath(rendererIndexUrl)) + sep;

function isFileOfPage(url: string): boolean {
  try {
    return normalize(fileURLToPath(url)).startsWith(pageFolder);
  } catch {
    // The address names another computer, or hides a separator.
    return false;
  }
}

/** macOS first asks its user; a microphone that is opened before the answer hears nothing. */
function answerOwnPage(permission: string, answer: (isGranted: boolean) => void): void {
  if (permission !== 'media' || process.platform !== 'darwin') return answer(true);
  systemPreferences.askForMediaAccess('microphone').then(answer, () => answer(false));
}

/** What the partitions let pages do. Only once the platform is ready. */
export function secureSessions(): void {
  const [standard, windows] = appSessions();
  windows.protocol.handle('ov-media', serveMedia);
  for (const partition of appSessions()) {
    partition.setPermissionRequestHandler((_page, permission, answer, { requestingUrl }) => {
      console.log('Permission requested:', permission);
      if (isSamePage(requestingUrl)) answerOwnPage(permission, answer);
      else answer(false);
    });
  }
  // A page that is a file could otherwise read every file of the user.
  windows.webRequest.onBeforeRequest({ urls: ['file://*'] }, ({ url }, answer) => {
    answer({ cancel: !isFileOfPage(url) });
  });
  // Without a title the dialog shows the address of the data.
  windows.on('will-download', (_event, item) => {
    item.setSaveDialogOptions({ title: translateMenuLabel('Save File') });
  });
  // Services that answer only to pages of a known origin see the same one from every build.
  standard.webRequest.onBeforeSendHeaders(({ requestHeaders }, answer) => {
    answer({ requestHeaders: { ...requestHeaders, Origin: 'http://localhost:5173' } });
  });
  installCertificateVerifier(appSessions());
  addContentSecurityPolicy();
}
