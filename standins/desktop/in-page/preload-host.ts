import type {
  createInbox as CreateInbox,
  createMessageFormat as CreateMessageFormat,
} from '../windows/message-format.ts';
import type { createEmbeddedViews as CreateEmbeddedViews } from './embedded-views.ts';
import type { reportPageEvents as ReportPageEvents } from './page-events.ts';
import type { linkWorlds as LinkWorlds } from './world-link.ts';

export interface PreloadOptions {
  linkName: string;
  /** The function that hands a text to the core; only the preload's world has it. */
  binding: string;
  /**
   * Where this window's long and synchronous messages go. Empty for a page from the web, whose
   * content-security policy would report the address to it.
   */
  address: string;
  platform: string;
  arch: string;
  argv: readonly string[];
}

type Preload = (require: unknown, process: unknown, module: unknown, exports: unknown) => void;

/** What the core's side calls in this world. */
export interface PreloadReceiver {
  receive(number: number, text: string): void;
  receiveLong(number: number, id: string): void;
}

/**
 * Runs a window's preload in a world of its own and serves it the module `electron`. It runs from
 * its source text: it must not use anything from outside its own body.
 */
export function preloadHost(
  linkWorlds: typeof LinkWorlds,
  createMessageFormat: typeof CreateMessageFormat,
  createInbox: typeof CreateInbox,
  reportPageEvents: typeof ReportPageEvents,
  createEmbeddedViews: typeof CreateEmbeddedViews,
  options: PreloadOptions,
  preload?: Preload,
): void {
  if (window !== window.top) return;
  type Listener = (...args: any[]) => void;

  const format = createMessageFormat();
  const sendText: (text: string) => void = Reflect.get(globalThis, options.binding);
  const pageId = String(Math.random()).slice(2);
  const answers = new Map<number, PromiseWithResolvers<unknown>>();
  let sentCount = 0;
  let invokeCount = 0;
  let isPaused = false;

  function send(message: object): void {
    const packed = format[options.address ? 'pack' : 'packAsText']({
      ...message,
      number: sentCount,
      pageId,
    });
    const number = sentCount++;
    if (typeof packed === 'string') return sendText(packed);
    // The page goes on while a blob is copied; it would wait for bytes.
    const body = new Blob([packed]);
    fetch(`${options.address}message`, { method: 'POST', body }).catch(() => {
      sendText(format.packAsText({ kind: 'lost', number, pageId }));
    });
  }

  function sendSync(message: object): unknown {
    const request = new XMLHttpRequest();
    request.open('POST', `${options.address}sync`, false);
    request.send(format.packAsText(message));
    return format.unpack(request.responseText);
  }

  function receive(message: any): void {
    if (message.kind === 'event') {
      ipcRenderer.emit(message.channel, { sender: ipcRenderer, ports: [] }, ...message.args);
    }
    if (message.kind !== 'answer') return;
    const answer = answers.get(message.id);
    answers.delete(message.id);
    if (message.error === undefined) answer?.resolve(message.value);
    else answer?.reject(new Error(message.error));
  }

  class IpcRenderer {
    readonly #listeners = new Map<string, { listener: Listener; once: boolean }[]>();

    send(channel: string, ...args: unknown[]): void {
      send({ kind: 'send', channel, args });
    }

    async invoke(channel: string, ...args: unknown[]): Promise<unknown> {
      const id = ++invokeCount;
      send({ kind: 'invoke', id, channel, args });
      const answer = Promise.withResolvers<unknown>();
      answers.set(id, answer);
      return answer.promise;
    }

    sendSync(channel: string, ...args: unknown[]): unknown {
      return sendSync({ channel, args });
    }

    on(channel: string, listener: Listener): this {
      return this.#add(channel, listener, false);
    }

    addListener(channel: string, listener: Listener): this {
      return this.on(channel, listener);
    }

    once(channel: string, listener: Listener): this {
      return this.#add(channel, listener, true);
    }

    off(channel: string, listener: Listener): this {
      const listeners = this.#listeners.get(channel) ?? [];
      const index = listeners.findLastIndex((known) => known.listener === listener);
      if (index >= 0) this.#listeners.set(channel, listeners.toSpliced(index, 1));
      return this;
    }

    removeListener(channel: string, listener: Listener): this {
      return this.off(channel, listener);
    }

    removeAllListeners(channel?: string): this {
      if (channel === undefined) this.#listeners.clear();
      else this.#listeners.delete(channel);
      return this;
    }

    emit(channel: string, ...args: unknown[]): boolean {
      const listeners = this.#listeners.get(channel) ?? [];
      for (const { listener, once } of listeners) {
        if (once) this.off(channel, listener);
        try {
          listener(...args);
        } catch (error) {
          reportError(error);
        }
      }
      return listeners.length > 0;
    }

    #add(channel: string, listener: Listener, once: boolean): this {
      this.#listeners.set(channel, [...(this.#listeners.get(channel) ?? []), { listener, once }]);
      return this;
    }
  }

  /** Only the browser knows the paths: the core is called by the pause, and fills them in. */
  function findPaths(_files: readonly unknown[]): string[] {
    let paths: string[] = [];
    isPaused = true;
    // oxlint-disable-next-line no-debugger
    debugger;
    isPaused = false;
    return paths;
  }

  function runPreload(run: Preload): void {
    const page = linkWorlds(`${options.linkName}-preload`, `${options.linkName}-page`);
    let known = new Map<unknown, string>();

    /** Asks for all files of the page's call at once: a pause takes far longer than a path. */
    function pathOfFile(file: File): string {
      if (!known.has(file)) {
        const together = page.givenArguments().find(Array.isArray) ?? [];
        const files = together.includes(file) ? together : [file];
        const paths = findPaths(files);
        known = new Map(files.map((each, index) => [each, paths[index] ?? '']));
      }
      return known.get(file) ?? '';
    }

    const electron = {
      contextBridge: {
        exposeInMainWorld: (name: string, api: unknown) => void page.remoteFunction(0)(name, api),
      },
      ipcRenderer,
      webUtils: { getPathForFile: pathOfFile },
    };
    const require = (name: string) => {
      if (name === 'electron') return electron;
      throw new Error(`module not found: ${name}`);
    };
    const { platform, arch, argv } = options;
    const module = { exports: {} };
    run(require, { platform, arch, argv }, module, module.exports);
  }

  const ipcRenderer = new IpcRenderer();
  const accept = createInbox(receive);
  const receiver: PreloadReceiver = {
    receive: (number, text) => {
      // The core gets through during a pause, but nothing gets from here to the page's world.
      if (isPaused) setTimeout(() => receiver.receive(number, text));
      else accept(number, format.unpack(text));
    },
    receiveLong: (number, id) => {
      fetch(`${options.address}long/${id}`)
        .then(async (response) => accept(number, format.unpack(await response.bytes())))
        .catch(() => accept(number, { kind: 'lost' }));
    },
  };
  const report = (name: string, detail?: unknown) => {
    send({ kind: 'notice', notice: { name, detail } });
  };
  Object.assign(globalThis, {
    desktopReceiver: receiver,
    desktopViews: createEmbeddedViews(report),
  });
  send({ kind: 'hello' });
  reportPageEvents(report, (name, detail) => {
    if (!options.address) {
      report(name, detail);
      return false;
    }
    try {
      return sendSync({ notice: { name, detail } });
    } catch {
      // The page's content-security policy may keep it from reaching the core.
      return false;
    }
  });
  if (preload) runPreload(preload);
}
