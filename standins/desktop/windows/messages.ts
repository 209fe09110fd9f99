/*
 * Carries messages between the core's `ipcMain` and the pages in the windows, partly over a
 * loopback server. What a page sends is unpacked, put in order by an inbox and then handled as a
 * notice, an event or a call that expects an answer. In the other direction short messages are
 * passed to the page directly, while of a long one it gets only an id, with which it fetches the
 * bytes. Each new document announces itself with a hello, which starts both the numbering and the
 * inbox afresh.
 */
import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { createEvent } from '../events.ts';
import type { PreloadReceiver } from '../in-page/preload-host.ts';
import { loopbackAddress, serveLoopback } from '../chromium/loopback-server.ts';
import { createInbox, createMessageFormat } from './message-format.ts';

type Handler = (event: object, ...args: any[]) => unknown;

/** The page that a message comes from, as the core's handlers see it. */
export interface MessageSource {
  sender: object;
  senderFrame: object;
}

/** What the page tells the layer itself: its focus, its title, a key, a wish for a menu. */
export type PageNotice = { name: string; detail: any };

const format = createMessageFormat();

/**
 * Events go to any number of listeners through the emitter; calls that expect an answer go to the
 * one handler of their channel.
 */
class IpcMain extends EventEmitter {
  readonly #handlers = new Map<string, Handler>();

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    this.#handlers.set(channel, handler);
  }

  /** Beside Electron's API: the answer of the channel's handler. */
  async answer(channel: string, event: object, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    try {
      // Awaited inside the `try`, so a rejected promise is logged just like a direct throw.
      return await handler(event, ...args);
    } catch (error) {
      console.error(`Error occurred in handler for '${channel}':`, error);
      throw error;
    }
  }
}

export const ipcMain = new IpcMain();

/** The messages between the core and the document that one window shows at a time. */
export class PageMessages {
  readonly address: string;
  readonly #id = randomUUID();
  readonly #source: MessageSource;
  /**
   * The text is the packed message for `receive`, but only the id of a stored one for
   * `receiveLong`.
   */
  readonly #callPage: (method: keyof PreloadReceiver, number: number, text: string) => void;
  readonly #onNotice: (notice: PageNotice) => unknown;
  readonly #longMessages = new Map<string, Uint8Array<ArrayBuffer>>();
  /**
   * Drops everything until a hello puts a real inbox in its place.
   */
  #accept = createInbox<any>(() => {});
  #pageId = '';
  #sentCount = 0;

  constructor(
    source: MessageSource,
    callPage: (method: keyof PreloadReceiver, number: number, text: string) => void,
    onNotice: (notice: PageNotice) => unknown,
  ) {
    this.#source = source;
    this.#callPage = callPage;
    this.#onNotice = onNotice;
    this.address = `${loopbackAddress('window')}${this.#id}/`;
    // Makes the page reachable for the server below; `close` must be called to release it.
    pages.set(this.#id, this);
  }

  send(channel: string, args: unknown[]): void {
    this.#send({ kind: 'event', channel, args });
  }

  close(): void {
    pages.delete(this.#id);
  }

  /** Called for each message of the page, long or short, in whatever order they arrive. */
  receive(packed: string | Uint8Array): void {
    const message: any = format.unpack(packed);
    // Comes before the check, so that the hello passes it too. Messages of the previous document
    // that arrive late carry the old id and are dropped.
    if (message.kind === 'hello') this.#startDocument(message.pageId);
    if (message.pageId === this.#pageId) this.#accept(message.number, message);
  }

  answerSync(packed: string): string {
    const { channel, args, notice }: any = format.unpack(packed);
    if (notice) return format.packAsText(this.#onNotice(notice));
    // Null is the answer if no listener sets another. A listener must set `returnValue` before it
    // returns, because it is packed right after `emit`.
    const event = createEvent({ ...this.#source, returnValue: null });
    ipcMain.emit(channel, event, ...args);
    return format.packAsText(event.returnValue);
  }

  takeLongMessage(id: string): Uint8Array<ArrayBuffer> | undefined {
    const message = this.#longMessages.get(id);
    // Each long message can be fetched once; a second request finds nothing.
    this.#longMessages.delete(id);
    return message;
  }

  #startDocument(pageId: string): void {
    this.#pageId = pageId;
    this.#sentCount = 0;
    this.#longMessages.clear();
    // A listener that throws must not stop the messages behind it.
    this.#accept = createInbox((message) => queueMicrotask(() => this.#handle(message)));
  }

  #handle({ kind, channel, args, id, notice }: any): void {
    if (kind === 'notice') this.#onNotice(notice);
    if (kind === 'invoke') void this.#invoke(id, channel, args);
    if (kind !== 'send') return;
    const reply = (answerChannel: string, ...answer: unknown[]) => this.send(answerChannel, answer);
    ipcMain.emit(channel, createEvent({ ...this.#source, reply }), ...args);
  }

  async #invoke(id: number, channel: string, args: unknown[]): Promise<void> {
    // The document may change while the handler works. Its answer is then dropped, as the new
    // document never made that call.
    const pageId = this.#pageId;
    const answer = (outcome: object) => {
      if (pageId === this.#pageId) this.#send({ kind: 'answer', id, ...outcome });
    };
    try {
      // The answer is sent inside the `try` as well: a value that cannot be cloned throws in
      // `pack`, and the page gets an error instead of waiting for ever.
      answer({ value: await ipcMain.answer(channel, createEvent(this.#source), args) });
    } catch (error) {
      answer({ error: `Error invoking remote method '${channel}': ${String(error)}` });
    }
  }

  #send(message: object): void {
    // Packed before a number is taken. If this throws, no number is lost, and the receiver's order
    // has no gap.
    const packed = format.pack(message);
    // Before the first document with a preload nobody listens.
    if (!this.#pageId) return;
    const number = this.#sentCount++;
    if (typeof packed === 'string') return this.#callPage('receive', number, packed);
    const id = randomUUID();
    // Stored before the page is told, since it may ask for the bytes at once.
    this.#longMessages.set(id, packed);
    this.#callPage('receiveLong', number, id);
  }
}

const pages = new Map<string, PageMessages>();

// The path is the window's id, then `sync`, `message` or `long`, the last followed by the id of
// the stored message. Anything unknown or already fetched gets a 404.
serveLoopback('window', async (request, path) => {
  const [pageId = '', kind, messageId = ''] = path.split('/');
  const page = pages.get(pageId);
  if (page && kind === 'sync') return new Response(page.answerSync(await request.text()));
  if (page && kind === 'message') {
    page.receive(await request.bytes());
    return new Response();
  }
  const message = kind === 'long' && page?.takeLongMessage(messageId);
  return message ? new Response(message) : new Response(null, { status: 404 });
});
