/*
 * Shows a cloud document or the office editor over a chat window, and reports its state to the
 * window's own page. `createCloudDocView` joins an `EmbeddedView`, which owns the page, with
 * `confinePage`, which keeps it on addresses that `allowedHost` accepts. Page events go through
 * `tell` as `cloud-doc-state` messages, and requests come in through `act`. On disposal a last
 * message has `closed` set, and `onDisposed` lets the creator forget the view.
 */
import { type BrowserWindow, Menu, type WebContents } from 'electron';
import {
  cloudDocAllowedHost,
  cloudDocServices,
  tencentDocumentUrl,
} from '../../shared/cloudDocs.ts';
import { cutText } from '../../shared/cutText.ts';
import type {
  CloudDocProvider,
  CloudDocRequest,
  CloudDocState,
} from '../../shared/embeddedViews.ts';
import { sendEvent } from '../bridge/events.ts';
import { EmbeddedView } from './embeddedView.ts';
import { confinePage } from './foreignPages.ts';

const LONGEST_SELECTION = 32_000;
/** The services' pages are made for this width; a narrower view shows them smaller. */
const FULL_WIDTH = 1_000;
const SMALLEST_ZOOM = 0.55;

/** A page of a service, or the one address of the online office editor. */
export type CloudDocTarget =
  | { kind: CloudDocProvider; url: string | undefined }
  | { kind: 'office'; url: string };

export interface CloudDocView {
  readonly id: string;
  readonly partition: string;
  dispose: () => void;
  act: (request: CloudDocRequest) => void;
}

/**
 * An empty answer means that the address is not allowed. The office editor may show exactly its
 * one address, so even an added query is refused.
 */
function allowedHost({ kind, url }: CloudDocTarget, address: string): string {
  if (kind !== 'office') return cloudDocAllowedHost(kind, address);
  return address === url ? new URL(address).hostname : '';
}

function showQuoteMenu(window: BrowserWindow, page: WebContents, quote: () => void): void {
  Menu.buildFromTemplate([
    { label: '复制', click: () => page.isDestroyed() || page.copy() },
    { label: '引用到 Orvane', click: quote },
  ]).popup({ window });
}

export function createCloudDocView(
  window: BrowserWindow,
  { id, partition, target }: { id: string; partition: string; target: CloudDocTarget },
  onDisposed: () => void,
): CloudDocView {
  const { webContents: host } = window;
  const isOffice = target.kind === 'office';
  const home = target.kind === 'office' ? target.url : cloudDocServices[target.kind].home;
  // `news` is sent once and not kept: a later message has no `blocked` or `selection` unless it
  // happens again.
  const tell = (news?: Partial<CloudDocState>) => {
    if (view.isDisposed) return;
    const documentUrl = target.kind === 'tencent' && tencentDocumentUrl(page.getURL());
    sendEvent(host, 'cloud-doc-state', {
      id,
      host: allowedHost(target, page.getURL()),
      ...(documentUrl && { documentUrl }),
      loading: page.isLoadingMainFrame(),
      ...view.status,
      ...news,
    });
  };
  const view = new EmbeddedView(window, {
    partition,
    failsByStatus: isOffice,
    onChange: tell,
    // `tell` is silent by now, so the closing state is sent from here.
    onDisposed: () => {
      const idle = { host: '', loading: false, back: false, forward: false, error: false };
      sendEvent(host, 'cloud-doc-state', { id, ...idle, closed: true });
      onDisposed();
    },
  });
  const { page } = view;
  const isAllowed = (url: string) => allowedHost(target, url) !== '';
  const onBlocked = () => tell({ blocked: true });
  const load = confinePage(page, { isAllowed, onBlocked, ignoresNewWindows: isOffice });

  page.on('context-menu', (_event, { selectionText, isEditable }) => {
    if (isOffice || !selectionText || isEditable || !isAllowed(page.getURL())) return;
    showQuoteMenu(window, page, () =>
      tell({ selection: cutText(selectionText, LONGEST_SELECTION) }),
    );
  });

  let zoom = 1;
  // The zoom belongs to a host, so the next page may come with another.
  page.on('did-navigate', () => page.setZoomFactor(zoom));
  function place(bounds: unknown) {
    const area = view.place(bounds);
    if (!area) return;
    // A width of 800 gives 0.8; 400 would give 0.4 and is raised to 0.55; 1400 is held at 1.
    zoom = Math.min(Math.max(area.width / FULL_WIDTH, SMALLEST_ZOOM), 1);
    page.setZoomFactor(zoom);
  }

  function act({ action, bounds }: CloudDocRequest) {
    if (action === 'bounds') return place(bounds);
    // The office editor can only be placed: it has one address and nothing to navigate.
    if (isOffice) return;
    if (action === 'home') load(home);
    else view.navigate(action);
  }

  // Comes last, when the listeners and the address rule are in place; a refused address is
  // reported as blocked.
  load(target.url ?? home);
  return { id, partition, dispose: () => view.dispose(), act };
}
