/** Pages from the web: they get no bridge, no permission, no download and no file. */
import { type Session, session, type WebContents, type WebPreferences } from 'electron';

const lockedDown = new WeakSet<Session>();

function lockDown(partition: Session): void {
  if (lockedDown.has(partition)) return;
  lockedDown.add(partition);
  partition.setPermissionRequestHandler((_page, _permission, answer) => answer(false));
  partition.setPermissionCheckHandler(() => false);
  partition.on('will-download', (event) => event.preventDefault());
  partition.webRequest.onBeforeRequest({ urls: ['file://*'] }, (_request, answer) => {
    answer({ cancel: true });
  });
}

/** Locks the partition down, and answers what a page in it is to be created with. */
export function foreignPagePreferences(partition: string): WebPreferences {
  lockDown(session.fromPartition(partition));
  return {
    partition,
    sandbox: true,
    contextIsolation: true,
    nodeIntegration: false,
    webSecurity: true,
    allowRunningInsecureContent: false,
    navigateOnDragDrop: false,
    webviewTag: false,
    devTools: false,
  };
}

export interface AddressRule {
  isAllowed: (url: string) => boolean;
  onBlocked?: () => void;
  /** A link to a new window leads nowhere, instead of opening in the same page. */
  ignoresNewWindows?: boolean;
}

/** Keeps a page on the allowed addresses. Answers the function that loads one by the same rule. */
export function confinePage(page: WebContents, rule: AddressRule): (url: string) => void {
  const { isAllowed, onBlocked, ignoresNewWindows } = rule;
  const load = (url: string) => {
    // A failure is told by the page's events.
    if (isAllowed(url)) page.loadURL(url).catch(() => undefined);
    else onBlocked?.();
  };
  const check = (event: { url: string; isMainFrame: boolean; preventDefault: () => void }) => {
    if (!event.isMainFrame || isAllowed(event.url)) return;
    event.preventDefault();
    onBlocked?.();
  };
  page.on('will-navigate', check);
  page.on('will-redirect', check);
  page.setWindowOpenHandler(({ url }) => {
    if (!ignoresNewWindows) load(url);
    return { action: 'deny' };
  });
  return load;
}
