/*
 * Opens the Tencent Docs authorisation page in a child window and keeps at most one on record per
 * parent window. A request for the same partition and address brings the open window forward; a
 * different one closes it and creates another. Each window takes itself off the shared map when it
 * closes, however that comes about.
 */
import { BrowserWindow } from 'electron';
import { cloudDocAllowedHost, tencentDocsOrigin } from '../../../shared/cloudDocs.ts';
import { cloudDocPartition } from '../../views/cloudDocPartitions.ts';
import { confinePage, foreignPagePreferences } from '../../views/foreignPages.ts';
import { INVALID_AUTH_LINK, isTencentAuthPageUrl } from './authorization.ts';

interface AuthWindow {
  window: BrowserWindow;
  partition: string;
  url: string;
  close: () => void;
}

const authWindowsByParent = new Map<number, AuthWindow>();

const isAllowed = (url: string) => cloudDocAllowedHost('tencent', url) !== '';

function createAuthWindow(parent: BrowserWindow, partition: string, url: string): AuthWindow {
  // Read now, because the parent may already be destroyed when the handler below needs its id.
  const { id: parentId } = parent;
  const window = new BrowserWindow({
    parent,
    title: '腾讯文档 · Agent 授权',
    width: 1_040,
    height: 740,
    autoHideMenuBar: true,
    webPreferences: foreignPagePreferences(partition),
  });
  const close = () => {
    // `destroy` does not let the page hold the window open by its unload handler, and `closed` is
    // still emitted, so the clean-up below runs.
    if (!window.isDestroyed()) window.destroy();
  };
  const created = { window, partition, url, close };
  authWindowsByParent.set(parentId, created);
  parent.once('closed', close);
  window.once('closed', () => {
    parent.off('closed', close);
    // A replaced window must not remove its successor's entry, so the entry goes only if it is
    // still this one.
    if (authWindowsByParent.get(parentId) === created) authWindowsByParent.delete(parentId);
  });
  confinePage(window.webContents, { isAllowed })(url);
  return created;
}

/** The window shares the sign-in of the owner's view. Answers the function that closes it. */
export function openTencentDocsAuthWindow(
  parent: BrowserWindow,
  owner: string,
  page?: string,
): () => void {
  if (page !== undefined && !isTencentAuthPageUrl(page)) throw new Error(INVALID_AUTH_LINK);
  const url = page ?? `${tencentDocsOrigin}/open/auth/mcp.html`;
  const partition = cloudDocPartition(owner, 'tencent');
  const known = authWindowsByParent.get(parent.id);
  if (known?.partition === partition && known.url === url && !known.window.isDestroyed()) {
    known.window.show();
    known.window.focus();
    return known.close;
  }
  known?.close();
  return createAuthWindow(parent, partition, url).close;
}

/**
 * Without a partition this closes the windows of every parent. Entries may leave the map during
 * the loop, which a Map's iterator allows.
 */
export function closeTencentAuthWindows(partition?: string): void {
  for (const known of authWindowsByParent.values()) {
    if (partition === undefined || known.partition === partition) known.close();
  }
}
