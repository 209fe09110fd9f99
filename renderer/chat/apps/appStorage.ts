import { changeAppStorage } from '../../agent/extensions/apps.ts';
import { showErrorToast, toast } from '../../shell/toasts/toasts.ts';
import { type LeftPage, playBrowser } from './appBrowser.ts';

const RETRY_MS = 1_000;

/**
 * Runs in an app's page, whose frame without an origin has no storage, and must not use anything
 * around it. Each change of the `localStorage` is told to the window; while one is being kept, the
 * next ones wait together.
 */
function playStorage(name: 'localStorage' | 'sessionStorage', kept: [string, string][]): void {
  // Browsers let a page store so many characters.
  const limit = 5 * 1024 * 1024;
  const texts = new Map(kept);
  let size = 0;
  for (const [key, text] of texts) size += key.length + text.length;
  const changes = new Map<string, string | null>();
  let isKeeping = false;

  function tell(): void {
    // `document.write` takes the listeners away, so each time they are added again.
    addEventListener('message', hear);
    addEventListener('beforeunload', leave);
    if (changes.size === 0 || isKeeping) return;
    isKeeping = true;
    const params = { changes: [...changes] };
    changes.clear();
    parent.postMessage({ jsonrpc: '2.0', method: 'orvane/keep', params }, '*');
  }
  function goOn(): void {
    isKeeping = false;
    tell();
  }
  function hear(event: MessageEvent<{ method?: unknown } | null>): void {
    if (event.data?.method !== 'orvane/kept') return;
    event.stopImmediatePropagation();
    goOn();
  }
  function leave(): void {
    goOn();
    // The page may still store something in a listener of its own.
    isKeeping = false;
  }
  if (name === 'localStorage') tell();

  function change(key: string, text: string | null): void {
    const old = texts.get(key) ?? null;
    if (text === old) return;
    const sizeOf = (value: string | null) => (value === null ? 0 : key.length + value.length);
    const added = sizeOf(text) - sizeOf(old);
    if (added > 0 && size + added > limit) {
      const message = `Setting the value of '${key}' exceeded the quota.`;
      throw new DOMException(message, 'QuotaExceededError');
    }
    size += added;
    if (text === null) texts.delete(key);
    else texts.set(key, text);
    if (name === 'sessionStorage') return;
    changes.set(key, text);
    queueMicrotask(tell);
  }
  const methods = {
    getItem: (key: unknown) => texts.get(String(key)) ?? null,
    setItem: (key: unknown, text: unknown) => change(String(key), String(text)),
    removeItem: (key: unknown) => change(String(key), null),
    clear: () => [...texts.keys()].forEach((key) => change(key, null)),
    key: (index: number) => [...texts.keys()][index] ?? null,
    get length() {
      return texts.size;
    },
  };
  // Pages also write `localStorage.items = …` and list the keys with `Object.keys`.
  const value = new Proxy<object>(Object.create(methods), {
    get: (target, key) => (key in target ? Reflect.get(target, key) : texts.get(String(key))),
    has: (target, key) => key in target || texts.has(String(key)),
    set: (_target, key, text) => {
      change(String(key), String(text));
      return true;
    },
    deleteProperty: (_target, key) => {
      change(String(key), null);
      return true;
    },
    ownKeys: () => [...texts.keys()],
    getOwnPropertyDescriptor: (_target, key) => {
      const text = texts.get(String(key));
      if (text === undefined) return undefined;
      return { value: text, writable: true, enumerable: true, configurable: true };
    },
  });
  Object.defineProperty(window, name, { value });
}

const START = /^(?:\s|<!--[^]*?-->)*(?:<!doctype[^>]*>)?/i;

/**
 * The page of an app with what a browser would give it, there before its first script runs: what it
 * has stored (as JSON), and what it had when it loaded itself anew.
 */
export function withStorage(html: string, kept: string, left: LeftPage = {}): string {
  const asData = (json: string) => json.replaceAll('<', String.raw`\u003c`);
  const { hash = '', session = [] } = left;
  // Without a base, links to places in the page would lead to the address of the page around it.
  const start = `<base href="about:srcdoc"><script>{
    // The page may give these names to something of its own.
    const { parent, Event } = window;
    (${playBrowser.toString()})(${asData(JSON.stringify(hash))});
    (${playStorage.toString()})('sessionStorage', ${asData(JSON.stringify(session))});
    (${playStorage.toString()})('localStorage', ${asData(kept)});
  }</script>`;
  return html.replace(START, (before) => before + start);
}

/** Tries until the agent has kept the changes; the user reads `notKeptText` as long as it fails. */
export async function keepStorage(uri: string, changes: unknown, notKeptText: string) {
  let notice: string | undefined;
  for (;;) {
    try {
      await changeAppStorage(uri, changes);
      return toast.dismiss(notice);
    } catch (error) {
      console.error('Failed to keep what an app has stored:', error);
      notice ??= showErrorToast({ title: notKeptText }, { autoClose: false });
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    }
  }
}
