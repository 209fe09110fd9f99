/** What a page that loads itself anew finds again. */
export interface LeftPage {
  readonly hash?: string;
  readonly session?: readonly [key: string, text: string][];
}

/**
 * Runs in an app's page before anything else, and must not use anything around it. What the page's
 * sandbox refuses is asked of the window, which does it after a click or key in the app.
 */
export function playBrowser(hash: string): void {
  // A page may call a variable of its own `parent`.
  const host = parent;
  const tell = (method: string, params: object) =>
    host.postMessage({ jsonrpc: '2.0', method, params }, '*');
  // The proxy page names each frame that it makes. One that loads itself again still has the entries
  // of its start: the window shows it with the present ones.
  if (window.name !== 'orvane-new') {
    tell('orvane/anew', {});
    return window.stop();
  }
  window.name = '';
  if (hash) location.hash = hash;
  addEventListener('beforeunload', () =>
    tell('orvane/leave', { hash: location.hash, session: Object.entries(sessionStorage) }),
  );

  async function save(url: string, name: string): Promise<void> {
    tell('orvane/save', { file: await (await fetch(url)).blob(), name });
  }
  function follow(url: string, name = ''): void {
    if (/^(?:blob|data):/i.test(url)) void save(url, name);
    else
      host.postMessage({ jsonrpc: '2.0', id: url, method: 'ui/open-link', params: { url } }, '*');
  }
  // Its address cannot change, which is no reason to end a page's step.
  for (const method of ['pushState', 'replaceState'] as const) {
    const change = history[method].bind(history);
    history[method] = (state, title, url) => {
      try {
        change(state, title, url);
      } catch {
        change(state, title);
      }
    };
  }
  // Where a browser lacks these, pages hand out a file by a link.
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker']) {
    Reflect.deleteProperty(window, name);
  }
  window.open = (url = '') => {
    follow(String(url));
    return null;
  };
  function followLink(this: HTMLAnchorElement, event: Event): void {
    // Links within the page are left to the browser.
    if (event.defaultPrevented || /^(?:about|javascript):/i.test(this.href)) return;
    event.preventDefault();
    // In a text that is being written, a click only places the cursor.
    if (!this.isContentEditable) follow(this.href, this.download);
  }
  // The link itself hears it: dialogs often keep clicks from the page around them.
  const hear = ({ target }: Event) => {
    const link = (target as Element).closest?.<HTMLAnchorElement>('a[href]');
    link?.addEventListener('click', followLink, { once: true });
  };
  addEventListener('click', hear, true);
  // Only a link that is in the page tells the window that it was clicked.
  HTMLAnchorElement.prototype.click = function clickInPage() {
    const isOutside = !this.isConnected;
    if (isOutside) document.documentElement.append(this);
    HTMLElement.prototype.click.call(this);
    if (isOutside) this.remove();
  };
  // A search on a website is a link to its results.
  addEventListener('submit', (event) => {
    const { target, submitter, defaultPrevented } = event;
    const form = target as HTMLFormElement;
    const action = form.getAttribute('action') ?? '';
    if (defaultPrevented || !action || /^(?:#|javascript:)/i.test(action)) return;
    event.preventDefault();
    const url = URL.parse(action);
    if (!url || form.method !== 'get') return;
    for (const [name, value] of new FormData(form, submitter)) {
      if (typeof value === 'string') url.searchParams.append(name, value);
    }
    follow(url.href);
  });

  window.print = () => {
    dispatchEvent(new Event('beforeprint'));
    const page = document.documentElement.cloneNode(true) as HTMLElement;
    const fields = 'input, textarea, option, canvas, img[src^="blob:"]';
    const copies = page.querySelectorAll(fields);
    // A copy has neither what was entered nor what was drawn, and `blob:` leads nowhere outside.
    for (const [index, field] of document.querySelectorAll(fields).entries()) {
      const copy = copies[index]!;
      if (field instanceof HTMLCanvasElement) {
        const picture = new Image();
        picture.src = field.toDataURL();
        for (const { name, value } of field.attributes) picture.setAttribute(name, value);
        copy.replaceWith(picture);
      } else if (field instanceof HTMLImageElement) {
        const drawn = document.createElement('canvas');
        [drawn.width, drawn.height] = [field.naturalWidth, field.naturalHeight];
        if (field.naturalWidth > 0) drawn.getContext('2d')!.drawImage(field, 0, 0);
        copy.setAttribute('src', drawn.toDataURL('image/webp'));
      } else if (field instanceof HTMLOptionElement) {
        copy.toggleAttribute('selected', field.selected);
      } else if (field instanceof HTMLTextAreaElement) copy.textContent = field.value;
      else if (field instanceof HTMLInputElement) {
        copy.setAttribute('value', field.value);
        copy.toggleAttribute('checked', field.checked);
      }
    }
    tell('orvane/print', { html: page.outerHTML });
    dispatchEvent(new Event('afterprint'));
  };

  navigator.clipboard.writeText = async (text) => {
    const copy = (event: ClipboardEvent) => {
      event.preventDefault();
      event.stopImmediatePropagation();
      event.clipboardData?.setData('text/plain', text);
    };
    addEventListener('copy', copy, true);
    const isCopied = document.execCommand('copy');
    removeEventListener('copy', copy, true);
    if (!isCopied) throw new DOMException('Write permission denied.', 'NotAllowedError');
  };

  function Notification(title: string, { body = '' } = {}): EventTarget {
    tell('orvane/notify', { title, body });
    return Object.assign(new EventTarget(), { close: () => undefined });
  }
  const requestPermission = async () => 'granted';
  Object.assign(window, {
    Notification: Object.assign(Notification, { permission: 'granted', requestPermission }),
  });

  // A frame gets the keyboard only when it asks for it.
  addEventListener('load', () =>
    (document.querySelector<HTMLElement>('[autofocus]') ?? window).focus(),
  );
}
