/**
 * Runs in an app's page before anything else, and must not use anything around it. What its sandbox
 * refuses is asked of the window, which does it after a click or key in the app.
 */
export function playBrowser(): void {
  const tell = (method: string, params: object) =>
    parent.postMessage({ jsonrpc: '2.0', method, params }, '*');
  // The text of a page that loads itself again has old entries: the window shows it with the present ones.
  if (window.name !== 'orvane-new') {
    tell('orvane/anew', {});
    return window.stop();
  }
  window.name = '';

  const openLink = (url: string) =>
    parent.postMessage({ jsonrpc: '2.0', id: url, method: 'ui/open-link', params: { url } }, '*');
  window.open = (url = '') => {
    openLink(String(url));
    return null;
  };
  window.print = () => {
    // About as wide as on paper.
    const { style, scrollHeight } = document.documentElement;
    style.width = '18cm';
    const height = Math.max(scrollHeight, document.documentElement.scrollHeight);
    style.width = '';
    tell('orvane/print', { height });
  };
  navigator.clipboard.writeText = async (text) => {
    const copy = (event: ClipboardEvent) => {
      event.preventDefault();
      event.clipboardData?.setData('text/plain', text);
    };
    document.addEventListener('copy', copy, { once: true });
    document.execCommand('copy');
  };

  const grant = async () => 'granted';
  const Notification = function show(title: string, { body = '' } = {}) {
    tell('orvane/notify', { title, body });
  };
  Object.assign(window, {
    Notification: Object.assign(Notification, { permission: 'granted', requestPermission: grant }),
  });

  async function save({ href, download: name }: HTMLAnchorElement): Promise<void> {
    tell('orvane/save', { file: await (await fetch(href)).blob(), name });
  }
  // Only a link that is in the page tells the window that it was clicked.
  HTMLAnchorElement.prototype.click = function click() {
    const isOutside = !this.isConnected;
    if (isOutside) document.documentElement.append(this);
    HTMLElement.prototype.click.call(this);
    if (isOutside) this.remove();
  };
  addEventListener('click', (event) => {
    const { target, defaultPrevented } = event;
    const link = target instanceof Element ? target.closest<HTMLAnchorElement>('a[href]') : null;
    const url = link?.getAttribute('href') ?? '';
    if (!link || defaultPrevented || /^javascript:/i.test(url)) return;
    event.preventDefault();
    if (/^(?:blob|data):/i.test(link.href)) void save(link);
    else if (!url || url.startsWith('#')) location.href = `about:srcdoc${url || '#'}`;
    else openLink(link.href);
  });
  addEventListener('load', () =>
    (document.querySelector<HTMLElement>('[autofocus]') ?? window).focus(),
  );
}
