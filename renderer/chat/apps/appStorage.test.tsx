import { expect, onTestFinished, test, vi } from 'vitest';
import { withStorage } from './appStorage.ts';

/** What pages do with their storage; each line's answer is compared with the browser's own. */
const uses = [
  `localStorage.items = JSON.stringify(['\\x3c/script>', '\\u2028', '账'])`,
  `localStorage['count'] = 5, localStorage.count + 1`,
  `localStorage.setItem('__proto__', null), localStorage.getItem('__proto__')`,
  `localStorage.setItem('gone', 1), delete localStorage.gone, localStorage.gone`,
  `[localStorage.getItem('none'), localStorage.none, localStorage.key(9)]`,
  `['items' in localStorage, 'none' in localStorage, localStorage.hasOwnProperty('items')]`,
  `Object.keys(localStorage).sort()`,
  `Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index)).sort()`,
  `(() => { const names = []; for (const name in localStorage) names.push(name); return names.sort() })()`,
  `(() => { try { localStorage.big = 'x'.repeat(6e6) } catch ({ name, code }) { return [name, code] } })()`,
  `localStorage.setItem('full', 'x'.repeat(5e6)), localStorage.full.length`,
  `localStorage.removeItem('full'), localStorage.clear(), localStorage.length`,
];
const script = `[${uses.map((use) => `() => (${use})`).join()}].map((use) => JSON.stringify(use()))`;

/** Shows the page as those of apps are shown, and hears it. */
function showApp(html: string, kept: unknown[] = []) {
  const frame = document.createElement('iframe');
  frame.sandbox = 'allow-scripts';
  frame.srcdoc = withStorage(html, JSON.stringify(kept));
  const heard: { said?: unknown; params?: unknown }[] = [];
  const hear = ({ source, data }: MessageEvent) => {
    if (source === frame.contentWindow) heard.push(data);
  };
  addEventListener('message', hear);
  onTestFinished(() => {
    removeEventListener('message', hear);
    frame.remove();
  });
  document.body.append(frame);
  const said = () => vi.waitUntil(() => heard.find((message) => 'said' in message)?.said);
  return { heard, said, tell: (data: unknown) => frame.contentWindow?.postMessage(data, '*') };
}

test('the storage of an app answers like that of a browser', async () => {
  localStorage.clear();
  // oxlint-disable-next-line no-eval -- the same script runs in both
  const expected: unknown = globalThis.eval(script);
  const { said } = showApp(`<script>parent.postMessage({ said: ${script} }, '*')</script>`);
  expect(await said()).toEqual(expected);
});

test('a page finds what is kept at its first script, and keeps its type', async () => {
  // Packed data has halves of characters.
  const text = '<!--<script>\u2029\ud800\0</script>';
  const html = `<!-- made --> <!DOCTYPE html><html><head>
    <script>const read = localStorage.getItem('__proto__')</script>
    <script>parent.postMessage({ said: [read, document.compatMode] }, '*')</script>`;
  const { said } = showApp(html, [['__proto__', text]]);
  expect(await said()).toEqual([text, 'CSS1Compat']);
});

test('a page tells what it stores at once, and what came meanwhile when that is kept', async () => {
  const { heard, tell } = showApp(
    `<script>
      localStorage.a = 1, delete localStorage.old;
      setTimeout(() => {
        for (let count = 0; count < 5_000; count += 1) localStorage.a = count;
        parent.postMessage({ said: 'all' }, '*');
      });
    </script>`,
    [['old', '0']],
  );
  const first = {
    changes: [
      ['a', '1'],
      ['old', null],
    ],
  };
  const told = () => heard.map(({ said, params }) => said ?? params);
  await expect.poll(told).toEqual([first, 'all']);
  tell({ method: 'orvane/kept' });
  await expect.poll(told).toEqual([first, 'all', { changes: [['a', '4999']] }]);
});
