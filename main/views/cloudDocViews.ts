/** Each chat window shows one cloud document at most. */
import type { BrowserWindow } from 'electron';
import { classifyCloudDocLink, isCloudDocProvider } from '../../shared/cloudDocs.ts';
import type { CloudDocRequest } from '../../shared/embeddedViews.ts';
import { onPageReset } from '../app/chatWindowRegistry.ts';
import { onAccountSwitch } from '../cloud/accountSwitch.ts';
import { serviceOrigin } from '../cloud/serviceOrigin.ts';
import { closeTencentAuthWindows } from '../connectors/tencentDocs/authWindow.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { clearPartition, cloudDocPartition } from './cloudDocPartitions.ts';
import { type CloudDocTarget, type CloudDocView, createCloudDocView } from './cloudDocView.ts';

const LONGEST_ID = 64;
const OFFICE_PAGES = `${serviceOrigin}/orvane/office/open/`;

type ResolveOwner = (username: string | undefined) => Promise<string>;

/** The id of each window's newest opening, while its owner is not known yet. */
const pendingCloudDocOpens = new Map<number, string>();
/**
 * A view takes itself out through `forget` when it is disposed, so callers only dispose.
 */
const viewsByWindow = new Map<number, CloudDocView>();

onPageReset((windowId) => {
  // An opening that still waits for its owner then finds its id gone and creates no view.
  pendingCloudDocOpens.delete(windowId);
  viewsByWindow.get(windowId)?.dispose();
});
onAccountSwitch(function disposeCloudDocViews() {
  pendingCloudDocOpens.clear();
  // Each disposal deletes its entry during the loop, which a Map allows.
  for (const view of viewsByWindow.values()) view.dispose();
  closeTencentAuthWindows();
});

function isOfficeUrl(url: unknown): url is string {
  if (typeof url !== 'string' || !url.startsWith(OFFICE_PAGES)) return false;
  // Exactly 43 letters, digits, `_` or `-` may follow, so a query or a further path is refused.
  return /^[\w-]{43}$/.test(url.slice(OFFICE_PAGES.length));
}

function readTarget({ action, provider, url }: CloudDocRequest): CloudDocTarget {
  if (action === 'office') {
    if (!isOfficeUrl(url)) throw new Error('在线编辑链接无效');
    return { kind: 'office', url };
  }
  if (!isCloudDocProvider(provider)) throw new Error('平台无效');
  const doc = classifyCloudDocLink(url);
  // A request without an address passes; a given one must belong to the service that was asked
  // for.
  if (url !== undefined && doc?.provider !== provider) throw new Error('文档链接与平台不匹配');
  return { kind: provider, url: doc?.url };
}

function forgetPending(windowId: number, id: string): void {
  if (pendingCloudDocOpens.get(windowId) === id) pendingCloudDocOpens.delete(windowId);
}

async function open(window: BrowserWindow, request: CloudDocRequest, resolveOwner: ResolveOwner) {
  const { id: windowId } = window;
  const { id } = request;
  // Throws before anything changes, so a bad request leaves the present view open.
  const target = readTarget(request);
  pendingCloudDocOpens.set(windowId, id);
  viewsByWindow.get(windowId)?.dispose();
  try {
    const owner = await resolveOwner(request.username);
    // While the owner was looked up, the window may have gone, or a newer opening, a close, a page
    // reset or an account switch may have taken the id away.
    if (window.isDestroyed() || pendingCloudDocOpens.get(windowId) !== id) return;
    const partition = cloudDocPartition(owner, target.kind);
    const forget = () => viewsByWindow.delete(windowId);
    viewsByWindow.set(windowId, createCloudDocView(window, { id, partition, target }, forget));
  } finally {
    forgetPending(windowId, id);
  }
}

async function disconnect(partition: string): Promise<void> {
  // The pages go first, so that they do not write to the partition while it is wiped; until that
  // ends `cloudDocPartition` refuses the name.
  for (const view of viewsByWindow.values()) if (view.partition === partition) view.dispose();
  closeTencentAuthWindows(partition);
  await clearPartition(partition);
}

export async function handleCloudDocAction(
  window: BrowserWindow,
  request: CloudDocRequest,
  resolveOwner: ResolveOwner,
): Promise<void> {
  // The declared type is not enforced at run time, so the id is checked here.
  const id: unknown = isObject(request) && request.id;
  if (typeof id !== 'string' || !id || id.length > LONGEST_ID) throw new Error('页面无效');
  const { action } = request;
  if (action === 'open' || action === 'office') return open(window, request, resolveOwner);
  // A close may come before the view exists; dropping the pending id then cancels the opening.
  if (action === 'close') forgetPending(window.id, id);
  const view = viewsByWindow.get(window.id);
  // A late request for a replaced view is ignored without an error.
  if (view?.id !== id) return;
  if (action === 'close') view.dispose();
  else if (action === 'disconnect') await disconnect(view.partition);
  else view.act(request);
}
