/*
 * Pauses the requests for documents, files and mapped origins in Chromium and lets the session's
 * hooks and permission handler change or refuse them. A paused request goes to decide, which
 * answers null to refuse it, an empty object to let it pass, or the changes to make; the listener
 * in answerDocumentRequests turns that into a Fetch command. A document can pause twice, before it
 * is sent and when its response headers arrive, and each stage has its own hooks. The owner of a
 * frame is found in one map, which ownFrame must have filled before the frame's first document is
 * asked for.
 */
import type {
  BeforeSendResponse,
  CallbackResponse,
  HeadersReceivedResponse,
  OnBeforeSendHeadersListenerDetails,
  OnHeadersReceivedListenerDetails,
  WebRequestFilter,
} from 'electron';
import type { Chromium, ProtocolEvent } from '../chromium/chromium-process.ts';
import { askDouble, isMapped, mappedOrigins } from './origin-map.ts';
import { type PermissionHandler, settlePermissions } from './permissions.ts';
import { allowSchemeAddresses } from './schemes.ts';

type PausedRequest = ProtocolEvent<'Fetch.requestPaused'>;
type HeaderList = { name: string; value: string }[];

interface Hook<Details, Answer> {
  filter: WebRequestFilter | undefined;
  listener: (details: Details, callback: (answer: Answer) => void) => void;
}

/** A page in a window, as far as its documents' requests are concerned. */
export interface DocumentOwner {
  readonly id: number;
  readonly session: {
    readonly webRequest: WebRequest;
    /** Undefined where no permission is ever given. */
    readonly permissionHandler: PermissionHandler | null | undefined;
  };
  /** Asks the core's listeners about a document that the page itself wants to show. */
  allowsDocument(url: string, isMainFrame: boolean, isRedirect: boolean): boolean;
  noteResponse(statusCode: number, statusText: string): void;
}

interface OwnedFrame {
  owner: DocumentOwner;
  isMainFrame: boolean;
}

/**
 * Keyed by Chromium's frame id and shared by all browsers whose requests are answered here.
 */
const frames = new Map<string, OwnedFrame>();

/** Returns the function that forgets the frame. */
export function ownFrame(frameId: string, frame: OwnedFrame): () => void {
  frames.set(frameId, frame);
  return () => frames.delete(frameId);
}

/** Electron takes a filter and a listener, a listener alone, or null to end it. */
function toHook([first, second]: any[]): Hook<any, any> | undefined {
  // A lone null leaves no second argument, so the result is undefined and the earlier hook ends.
  if (typeof first === 'function') return { filter: undefined, listener: first };
  return second ? { filter: first, listener: second } : undefined;
}

/** The hooks see the documents of windows and frames, not what these load; the first also sees files. */
export class WebRequest {
  /**
   * One hook of each kind is held: a later registration replaces the earlier one.
   */
  beforeRequest: Hook<{ url: string }, CallbackResponse> | undefined;
  headersReceived: Hook<OnHeadersReceivedListenerDetails, HeadersReceivedResponse> | undefined;
  beforeSendHeaders: Hook<OnBeforeSendHeadersListenerDetails, BeforeSendResponse> | undefined;

  onBeforeRequest(...args: unknown[]): void {
    this.beforeRequest = toHook(args);
  }

  onHeadersReceived(...args: unknown[]): void {
    this.headersReceived = toHook(args);
  }

  onBeforeSendHeaders(...args: unknown[]): void {
    this.beforeSendHeaders = toHook(args);
  }
}

/** Patterns like `<all_urls>` and `https://*.example.com/*`. */
function isWanted(url: string, filter: WebRequestFilter | undefined): boolean {
  const fits = (pattern: string) => {
    // Every star matches any run of characters, slashes included, and the rest is escaped to stand
    // for itself: .example.com becomes \.example\.com. The whole address must fit, not a part of
    // it.
    const parts = pattern.split('*').map((part) => part.replaceAll(/[^\w]/g, String.raw`\$&`));
    return pattern === '<all_urls>' || new RegExp(`^${parts.join('.*')}$`).test(url);
  };
  // Without a filter every address is wanted. An exclusion wins over a match, and an empty list of
  // urls wants nothing.
  return !filter || (filter.urls.some(fits) && !filter.excludeUrls?.some(fits));
}

function ask<Details extends { url: string }, Answer>(
  hook: Hook<Details, Answer> | undefined,
  details: Details,
): Promise<Answer> | null {
  // Null means that nobody is asked, and callers read it like an answer without changes. Otherwise
  // the request stays paused until the listener calls back; a listener that throws rejects the
  // promise.
  if (!hook || !isWanted(details.url, hook.filter)) return null;
  return new Promise((resolve) => hook.listener(details, resolve));
}

function toRecord(headers: HeaderList): Record<string, string[]> {
  const record: Record<string, string[]> = {};
  // A header that comes twice under one name becomes one entry with two values. Names that differ
  // in case stay apart.
  for (const { name, value } of headers) (record[name] ??= []).push(value);
  return record;
}

function toList(headers: Record<string, string | string[]>): HeaderList {
  // The way back from toRecord: each value becomes a header of its own, and a hook may give a
  // single string in place of a list.
  return Object.entries(headers).flatMap(([name, values]) =>
    [values].flat().map((value) => ({ name, value })),
  );
}

function describeRequest({ networkId, request, resourceType }: PausedRequest, frame: OwnedFrame) {
  const documentType = frame.isMainFrame ? ('mainFrame' as const) : ('subFrame' as const);
  return {
    id: Number.parseInt(networkId ?? '0', 16) || 0,
    url: request.url,
    method: request.method,
    webContentsId: frame.owner.id,
    resourceType: resourceType === 'Document' ? documentType : ('other' as const),
    referrer: request.headers['Referer'] ?? '',
    timestamp: Date.now(),
  };
}

function adaptPolicy({ name, value }: { name: string; value: string }) {
  const isPolicy = name.toLowerCase() === 'content-security-policy';
  return { name, value: isPolicy ? allowSchemeAddresses(value) : value };
}

async function changeResponse(
  chromium: Chromium,
  paused: PausedRequest,
  frame: OwnedFrame,
): Promise<object | null> {
  const statusCode = paused.responseStatusCode ?? 200;
  const statusText = paused.responseStatusText || 'OK';
  // Noted before the hook is asked, so the owner learns the status even of a response that is then
  // refused.
  if (frame.isMainFrame) frame.owner.noteResponse(statusCode, statusText);
  const answer = await ask(frame.owner.session.webRequest.headersReceived, {
    ...describeRequest(paused, frame),
    statusCode,
    statusLine: `HTTP/1.1 ${statusCode} ${statusText}`,
    responseHeaders: toRecord(paused.responseHeaders ?? []),
  });
  // A cancelled document ends here, before the permission handler is asked about it.
  if (answer?.cancel) return null;
  const { permissionHandler } = frame.owner.session;
  const asking = { contents: frame.owner, url: paused.request.url, isMainFrame: frame.isMainFrame };
  // Undefined skips the question altogether, while null still goes to settlePermissions, which
  // then grants everything.
  const limits =
    permissionHandler === undefined
      ? []
      : await settlePermissions(chromium, permissionHandler, asking);
  // Without a responseCode the listener lets the response go on untouched.
  if (!answer?.responseHeaders && limits.length === 0) return {};
  const headers = answer?.responseHeaders
    ? toList(answer.responseHeaders).map(adaptPolicy)
    : (paused.responseHeaders ?? []);
  // Chromium wants code and headers together once either is changed, so the original status and
  // the full list of headers go along with the limits.
  return {
    responseCode: statusCode,
    responsePhrase: statusText,
    responseHeaders: [...headers, ...limits],
  };
}

async function isCancelled(paused: PausedRequest, frame: OwnedFrame): Promise<boolean> {
  const details = describeRequest(paused, frame);
  return (await ask(frame.owner.session.webRequest.beforeRequest, details))?.cancel === true;
}

async function changeRequest(paused: PausedRequest, frame: OwnedFrame): Promise<object | null> {
  const { url, headers } = paused.request;
  // Each step of a redirect pauses anew and names the request it came from, so the owner judges
  // every address on the way.
  const isRedirect = paused.redirectedRequestId !== undefined;
  if (!frame.owner.allowsDocument(url, frame.isMainFrame, isRedirect)) return null;
  // The order matters: the owner is asked first, then beforeRequest, then beforeSendHeaders, and a
  // refusal spares the later ones the question.
  if (await isCancelled(paused, frame)) return null;
  const answer = await ask(frame.owner.session.webRequest.beforeSendHeaders, {
    ...describeRequest(paused, frame),
    requestHeaders: headers,
  });
  if (answer?.cancel) return null;
  return answer?.requestHeaders ? { headers: toList(answer.requestHeaders) } : {};
}

/** The headers of a request that the core itself sends, or null when its hook refuses it. */
export async function changeRequestHeaders(
  { beforeSendHeaders }: WebRequest,
  url: string,
  method: string,
  headers: Record<string, string | string[]>,
): Promise<Record<string, string | string[]> | null> {
  // The hook sees one string for each name: a list of a and b is shown as "a, b". If it changes
  // nothing, the caller gets its own headers back with the lists intact.
  const requestHeaders = Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name, [value].flat().join(', ')]),
  );
  const details = { id: 0, url, method, referrer: '', timestamp: Date.now(), requestHeaders };
  const answer = await ask(beforeSendHeaders, { ...details, resourceType: 'other' });
  return answer?.cancel ? null : (answer?.requestHeaders ?? headers);
}

/** What to change before the request or its response goes on, or null to refuse it. */
async function decide(chromium: Chromium, paused: PausedRequest): Promise<object | null> {
  const frame = frames.get(paused.frameId);
  if (paused.resourceType !== 'Document') {
    // Only files and mapped origins are paused for other resources. Where no owner is known, a
    // mapped address may go on to its double and a file is refused.
    if (!frame) return isMapped(paused.request.url) ? {} : null;
    return (await isCancelled(paused, frame)) ? null : {};
  }
  // A page that no window opened is about to be closed: it must not reach the network.
  if (!frame) return (await chromium.isPage(paused.frameId)) ? null : {};
  // A failed request also pauses at the response stage, but without a status. The test below would
  // take it for one not yet sent and ask the request hooks again.
  if (paused.responseErrorReason) return {};
  return paused.responseStatusCode === undefined
    ? changeRequest(paused, frame)
    : changeResponse(chromium, paused, frame);
}

async function answerByDouble({ browser }: Chromium, paused: PausedRequest): Promise<void> {
  const { requestId, request, frameId, resourceType } = paused;
  // A double that fails looks to the page like a server that nobody runs.
  const answer = await askDouble(request).catch(() => null);
  if (!answer)
    return browser.tell('Fetch.failRequest', { requestId, errorReason: 'ConnectionRefused' });
  const frame = frames.get(frameId);
  // The status is noted here because a document answered by its double does not go through
  // changeResponse.
  if (frame?.isMainFrame && resourceType === 'Document')
    frame.owner.noteResponse(answer.responseCode, '');
  browser.tell('Fetch.fulfillRequest', { requestId, ...answer });
}

export async function answerDocumentRequests(chromium: Chromium): Promise<void> {
  const { browser } = chromium;
  browser.on('Fetch.requestPaused', async (paused) => {
    const { requestId } = paused;
    // The page hangs until its request is answered, whatever went wrong here.
    const changes = await decide(chromium, paused).catch((error: unknown) => {
      console.error('A request hook failed:', error);
      // Null makes the listener refuse the request, so a failing hook blocks and does not let
      // through.
      return null;
    });
    // Refusal comes first, so a hook can also stop a request to a mapped origin; only then is the
    // double asked.
    if (!changes) browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    else if (isMapped(paused.request.url)) await answerByDouble(chromium, paused);
    else if ('responseCode' in changes)
      browser.tell('Fetch.continueResponse', { requestId, ...changes });
    else browser.tell('Fetch.continueRequest', { requestId, ...changes });
  });
  // Sent after the listener is in place: a request paused with nobody listening would hang.
  await browser.send('Fetch.enable', {
    patterns: [
      { resourceType: 'Document', requestStage: 'Request' },
      { resourceType: 'Document', requestStage: 'Response' },
      { urlPattern: 'file:*', requestStage: 'Request' },
      ...mappedOrigins.map((origin) => ({ urlPattern: `${origin}/*` })),
    ],
  });
}
