/** The browser of a chat window's workspace. It keeps nothing once it is closed. */
import { randomUUID } from 'node:crypto';
import type { BrowserWindow } from 'electron';
import type { PreviewBrowserRequest } from '../../shared/embeddedViews.ts';
import { onPageReset } from '../app/chatWindowRegistry.ts';
import { sendEvent } from '../bridge/events.ts';
import { EmbeddedView } from './embeddedView.ts';
import { confinePage } from './foreignPages.ts';

interface PreviewView {
  view: EmbeddedView;
  load: (url: string) => void;
}

const viewsByWindow = new Map<number, PreviewView>();
onPageReset((windowId) => viewsByWindow.get(windowId)?.view.dispose());

/**
 * `URL.parse` answers null for a malformed address instead of throwing. An address that carries a
 * user name or password is refused too.
 */
function isPreviewUrlAllowed(address: unknown): boolean {
  const url = typeof address === 'string' ? URL.parse(address) : null;
  return !!url && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password;
}

function createPreviewBrowserView(window: BrowserWindow): PreviewView {
  const { id: windowId, webContents: host } = window;
  /** What is being loaded or could not be: until it arrives the page names its former address. */
  let wanted: string | undefined;
  const tell = () => {
    if (view.isDisposed) return;
    const shown = { url: wanted ?? page.getURL(), title: page.getTitle() };
    sendEvent(host, 'preview-browser-state', {
      ...shown,
      loading: page.isLoading(),
      ...view.status,
    });
  };
  const view = new EmbeddedView(window, {
    partition: `orvane-preview-${randomUUID()}`,
    // The listeners below come first.
    onChange: () => queueMicrotask(tell),
    onDisposed: () => {
      viewsByWindow.delete(windowId);
      // A partition lives as long as the program; this frees what it holds.
      session.clearStorageData().catch(() => undefined);
    },
  });
  const { page } = view;
  const { session } = page;
  const open = confinePage(page, { isAllowed: isPreviewUrlAllowed });
  page.on('page-title-updated', tell);
  page.on('did-navigate', () => (wanted = undefined));
  // A jump within the page, say from /a to /a#b, fires no `did-navigate`, so the arrival is
  // noticed here.
  page.on('did-navigate-in-page', (_event, url) => url === wanted && (wanted = undefined));
  page.on('did-fail-load', (_event, _code, _name, url, isMainFrame) => {
    if (!isMainFrame) return;
    // `EmbeddedView` registered its own listener earlier, in its constructor, so `error` already
    // tells of this failure. An aborted load sets no error: it clears `wanted` only if the
    // addresses match, since a load that replaced it may have set another.
    if (view.status.error) wanted = url;
    else if (url === wanted) wanted = undefined;
    tell();
  });
  const load = (url: string) => {
    // Set before the load starts, so that the next state already names the new address.
    wanted = url;
    open(url);
  };
  viewsByWindow.set(windowId, { view, load });
  return { view, load };
}

export function handlePreviewBrowser(window: BrowserWindow, request: PreviewBrowserRequest): void {
  // Undefined until the first load and after a close; actions other than `load` then do nothing.
  const known = viewsByWindow.get(window.id);
  if (request.action === 'load') {
    // Checked before a view is made, so a bad address creates nothing.
    if (!isPreviewUrlAllowed(request.url)) throw new Error('请输入 HTTP 或 HTTPS 网址');
    // `href` is the normal form, with the host in lower case, which makes `wanted` comparable with
    // the addresses that events report.
    (known ?? createPreviewBrowserView(window)).load(new URL(request.url).href);
  } else if (request.action === 'close') known?.view.dispose();
  else if (request.action === 'bounds') known?.view.place(request.bounds);
  else known?.view.navigate(request.action);
}
