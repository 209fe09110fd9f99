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
  const tell = (method: string, params: object) =>
    parent.postMessage({ jsonrpc: '2.0', method, params }, '*');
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
      parent.postMessage({ jsonrpc: '2.0', id: url, method: 'ui/open-link', params: { url } }, '*');
  }
  // Such a page cannot change its address, but its script must not end when it tries.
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
  // The sandbox refuses these. Pages that do not find them use links and file fields.
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker']) {
    Reflect.deleteProperty(window, name);
  }
  window.open = (url = '') => {
    follow(String(url));
    return null;
  };
  function followLink(event: Event): void {
    const { currentTarget, cancelBubble, defaultPrevented } = event;
    // Listeners further out may still refuse the click, but dialogs often keep it from them.
    if (currentTarget !== event.composedPath().at(-1) && !cancelBubble) return;
    // A box or summary within a link takes the click itself, also by its label.
    const takers = 'a[*|href], area[href], summary, [type=checkbox], [type=radio]';
    const takesClick = (place: EventTarget) =>
      ((place as HTMLLabelElement).control ?? (place as Element)).matches?.(takers);
    const link = event.composedPath().find(takesClick) as HTMLAnchorElement | undefined;
    if (!link?.href || defaultPrevented) return;
    // Links in drawings have their address as it is written.
    const url = (link.href as unknown as SVGAnimatedString).baseVal ?? link.href;
    // Links within the page are left to the browser.
    if (/^(?:#|about:|javascript:)/i.test(url)) return;
    event.preventDefault();
    // In a text that is being written, a click only places the cursor.
    if (!link.isContentEditable) follow(url, link.download);
  }
  const hearAfterPage = (event: Event) => {
    for (const place of event.composedPath()) {
      // Behind listeners that the page has added since the last click.
      place.removeEventListener('click', followLink);
      place.addEventListener('click', followLink);
    }
  };
  addEventListener('click', hearAfterPage, true);
  // The window hears no click on a link that is not in the page yet.
  HTMLAnchorElement.prototype.click = function clickAnywhere() {
    this.addEventListener('click', hearAfterPage, true);
    HTMLElement.prototype.click.call(this);
  };
  // Pages that save a file often send such a link a click that stays there, or that cannot be refused.
  HTMLAnchorElement.prototype.dispatchEvent = function dispatchAnywhere(event) {
    const isHeard = event.bubbles && event.cancelable && this.getRootNode() === document;
    if (event.type !== 'click' || event instanceof CustomEvent || isHeard) {
      return HTMLElement.prototype.dispatchEvent.call(this, event);
    }
    this.click();
    return true;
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

  // Paper needs the files of chosen photos: their addresses lead nowhere outside the page, and many
  // pages give them up as soon as the photos are shown.
  const files = new Map<string, Blob>();
  const createAddress = URL.createObjectURL.bind(URL);
  URL.createObjectURL = (file) => {
    const url = createAddress(file);
    if (file instanceof Blob) files.set(url, file);
    if (files.size > 100) files.delete(files.keys().next().value!);
    return url;
  };
  window.print = () => {
    dispatchEvent(new Event('beforeprint'));
    const page = document.documentElement.cloneNode(true) as HTMLElement;
    const fields = 'input, textarea, option, canvas';
    const copies = page.querySelectorAll(fields);
    // A copy has neither what was entered nor what was drawn.
    for (const [index, field] of document.querySelectorAll(fields).entries()) {
      const copy = copies[index]!;
      if (field instanceof HTMLCanvasElement) {
        const picture = new Image();
        picture.src = field.toDataURL();
        for (const { name, value } of field.attributes) picture.setAttribute(name, value);
        copy.replaceWith(picture);
      } else if (field instanceof HTMLOptionElement) {
        copy.toggleAttribute('selected', field.selected);
      } else if (field instanceof HTMLTextAreaElement) copy.textContent = field.value;
      else if (field instanceof HTMLInputElement) {
        copy.setAttribute('value', field.value);
        copy.toggleAttribute('checked', field.checked);
      }
    }
    tell('orvane/print', { html: page.outerHTML, files });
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
