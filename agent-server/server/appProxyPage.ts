/**
 * An app that sends without pause would leave the window no time for anything else: only so many of
 * its requests are under way, and as many other messages within `MESSAGE_MS`.
 */
const MOST_OPEN = 16;
const MESSAGE_MS = 100;
const MOST_WAITING = 1_000;
/** How long a request counts that was taken back: it gets no answer. */
const CANCELLED_MS = 1_000;

/**
 * The page around an extension's own page: a window embeds it, hands it the HTML, and both talk
 * through it. The HTML runs in a frame without an origin, so it reaches neither this address with
 * its secret nor anything that other pages store.
 */
const page = `<!doctype html>
<html>
  <head>
    <meta charset="utf-8" />
    <style>
      html, body, iframe { margin: 0; width: 100%; height: 100%; border: 0; display: block; }
      html { color-scheme: light dark; }
      body { overflow: hidden; background: transparent; }
    </style>
  </head>
  <body>
    <script>
      history.replaceState(null, '', location.pathname);
      const host = window.parent;
      let inner;
      // Passes on as long as not too much is open: each message is until its end is told, or so long.
      function makeGate(lastsMs) {
        const open = new Set();
        const waiting = new Map();
        function end(id) {
          open.delete(id);
          passOn();
        }
        function passOn() {
          for (const [id, message] of waiting) {
            if (open.size >= ${MOST_OPEN}) return;
            if (open.has(id)) continue;
            waiting.delete(id);
            open.add(id);
            host.postMessage(message, '*');
            if (lastsMs) setTimeout(end, lastsMs, id);
          }
        }
        function take(id, message) {
          if (waiting.size >= ${MOST_WAITING}) return false;
          waiting.set(id, message);
          passOn();
          return true;
        }
        return { take, end, takeBack: (id) => waiting.delete(id) };
      }
      let requests, others;
      function hear(data) {
        const { id, method, params } = data || {};
        if (method && id !== undefined) {
          if (requests.take(id, data)) return;
          const error = { code: -32000, message: 'Too many requests are waiting' };
          return inner.contentWindow.postMessage({ jsonrpc: '2.0', id, error }, '*');
        }
        const cancelled = method === 'notifications/cancelled' && params ? params.requestId : undefined;
        if (requests.takeBack(cancelled) || !others.take({}, data)) return;
        if (cancelled !== undefined) setTimeout(requests.end, ${CANCELLED_MS}, cancelled);
      }
      addEventListener('message', ({ source, data, ports }) => {
        if (source === host) {
          // The answer takes a way that the app does not know.
          if (ports[0]) ports[0].postMessage(navigator.userActivation.isActive);
          else if (data && data.method === 'orvane/print') printPage(data.params);
          else if (data && data.method === 'ui/notifications/sandbox-resource-ready') show(data.params);
          else if (inner) {
            inner.contentWindow.postMessage(data, '*');
            if (data && !data.method) requests.end(data.id);
          }
        } else if (inner && source === inner.contentWindow) {
          hear(data);
        }
      });
      // An app that its script sends elsewhere has given way to an error page.
      document.addEventListener('securitypolicyviolation', () =>
        hear({ jsonrpc: '2.0', method: 'orvane/anew' }));
      let paper;
      // In a frame of its own it breaks into pages. No script runs there, and nothing loads it again.
      function printPage({ html, files = [] }) {
        for (const [url, file] of files) html = html.replaceAll(url, URL.createObjectURL(file));
        if (paper) paper.remove();
        paper = document.createElement('iframe');
        paper.sandbox = 'allow-same-origin allow-modals';
        paper.style.position = 'fixed';
        paper.style.visibility = 'hidden';
        paper.srcdoc = '<!doctype html><style>noscript { display: none !important; }</style>' + html;
        paper.onload = () => paper.contentWindow.print();
        document.body.append(paper);
      }
      function passOnEscape() {
        addEventListener('keydown', (event) => setTimeout(() => {
          if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return;
          parent.postMessage({ jsonrpc: '2.0', method: 'orvane/escape' }, '*');
        }));
      }
      function show(resource) {
        if (inner) inner.remove();
        requests = makeGate();
        others = makeGate(${MESSAGE_MS});
        inner = document.createElement('iframe');
        inner.name = 'orvane-new';
        inner.sandbox = 'allow-scripts allow-forms';
        document.body.append(inner);
        // Else its first script may find a window without a size.
        inner.getBoundingClientRect();
        inner.srcdoc = resource.html + '<script>(' + passOnEscape + ')()</' + 'script>';
      }
      host.postMessage(
        { jsonrpc: '2.0', method: 'ui/notifications/sandbox-proxy-ready', params: {} }, '*');
    </script>
  </body>
</html>
`;

/** Anything else in a list could add rules of its own to the policy. */
const source = /^(?:(?:https?|wss?):\/\/)?(?:\*\.)?[a-z0-9.-]+(?::(?:\d+|\*))?(?:\/[\w./~%-]*)?$/i;

function domains(query: URLSearchParams, name: string): string {
  const listed = (query.get(name) ?? '').split(',').map((entry) => entry.trim());
  return listed.filter((entry) => source.test(entry)).join(' ');
}

/** The extension's frame inherits this policy. */
function contentPolicy(query: URLSearchParams): string {
  const resources = domains(query, 'resource_domains');
  const rules: [string, string][] = [
    ['default-src', "'none'"],
    ['script-src', `'unsafe-inline' 'unsafe-eval' blob: ${resources}`],
    ['style-src', `'unsafe-inline' ${resources}`],
    ['img-src', `data: blob: ${resources}`],
    ['font-src', `data: ${resources}`],
    ['media-src', `data: blob: ${resources}`],
    ['worker-src', 'blob:'],
    ['connect-src', `${domains(query, 'connect_domains')} data: blob:`],
    ['frame-src', domains(query, 'frame_domains') || "'none'"],
    ['base-uri', domains(query, 'base_uri_domains') || 'about:'],
    ['form-action', "'none'"],
  ];
  return rules.map(([name, value]) => `${name} ${value.trim()}`).join('; ');
}

/** The policy above leaves out WebRTC and the look-up of addresses; this list covers every way out. */
function connectionLimit(query: URLSearchParams): Record<string, string> {
  const lists = ['connect_domains', 'resource_domains', 'frame_domains', 'base_uri_domains'];
  return lists.some((name) => domains(query, name)) ? {} : { 'Connection-Allowlist': '()' };
}

export function appProxyPage(query: URLSearchParams) {
  return {
    headers: {
      ...connectionLimit(query),
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': contentPolicy(query),
      'Referrer-Policy': 'no-referrer',
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
    },
    body: page,
  };
}
