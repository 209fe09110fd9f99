import { expect, onTestFinished, test } from 'vitest';
import type { LeftPage } from './appBrowser.ts';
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
function showApp(html: string, kept: unknown[] = [], left?: LeftPage) {
  const frame = document.createElement('iframe');
  frame.name = 'orvane-new';
  frame.sandbox = 'allow-scripts allow-forms';
  frame.srcdoc = withStorage(html, JSON.stringify(kept), left);
  const heard: { said?: unknown; method?: unknown; params?: unknown }[] = [];
  const hear = ({ source, data }: MessageEvent) => {
    if (source === frame.contentWindow) heard.push(data);
  };
  addEventListener('message', hear);
  onTestFinished(() => {
    removeEventListener('message', hear);
    frame.remove();
  });
  document.body.append(frame);
  const said = async () => {
    const find = () => heard.find((message) => 'said' in message)?.said;
    await expect.poll(find).toBeDefined();
    return find();
  };
  return { heard, said, tell: (data: unknown) => frame.contentWindow?.postMessage(data, '*') };
}

test('the storage of an app answers like that of a browser', async () => {
  localStorage.clear();
  // oxlint-disable-next-line no-eval -- the same script runs in both
  const expected: unknown = globalThis.eval(script);
  const { said } = showApp(`<script>parent.postMessage({ said: ${script} }, '*')</script>`);
  expect(await said()).toEqual(expected);
});

test('a page finds what is kept and what it had left at its first script, and keeps its type', async () => {
  // Packed data has halves of characters.
  const text = '<!--<script>\u2029\ud800\0</script>';
  const html = `<!-- made --> <!DOCTYPE html><html><head>
    <script>const read = localStorage.getItem('__proto__')</script>
    <script>
      const said = [read, location.hash, sessionStorage.tab, document.compatMode];
      parent.postMessage({ said }, '*');
    </script>`;
  const left: LeftPage = { hash: '#list', session: [['tab', text]] };
  const { said } = showApp(html, [['__proto__', text]], left);
  expect(await said()).toEqual([text, '#list', text, 'CSS1Compat']);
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

test('a page that loads itself again first tells the rest, and asks for its new entries instead of starting', async () => {
  const { heard } = showApp(
    `<form></form><script>
      localStorage.count = Number(localStorage.count) + 1;
      addEventListener('beforeunload', () => (localStorage.last = 2));
      setTimeout(() => {
        localStorage.first = 1;
        sessionStorage.tab = 'all';
        location.href = '#list';
        document.forms[0].submit();
      });
    </script>`,
    [['count', '0']],
  );
  await expect.poll(() => heard.at(-1)?.method).toBe('orvane/anew');
  expect(heard.map(({ params }) => params)).toEqual([
    { changes: [['count', '1']] },
    { hash: '#list', session: [['tab', 'all']] },
    { changes: [['first', '1']] },
    { changes: [['last', '2']] },
    {},
  ]);
});

test('a page that writes itself anew goes on telling what it stores', async () => {
  const { heard, tell } = showApp(
    `<script>
      setTimeout(() => {
        document.write('<p>printed');
        localStorage.a = 1;
        setTimeout(() => (localStorage.b = 2));
      });
    </script>`,
  );
  const told = () => heard.map(({ params }) => params);
  await expect.poll(told).toEqual([{ changes: [['a', '1']] }]);
  tell({ method: 'orvane/kept' });
  await expect.poll(told).toEqual([{ changes: [['a', '1']] }, { changes: [['b', '2']] }]);
});

test('a page hands its window files, links, searches and its printed form, and stays', async () => {
  const { heard, said } = showApp(
    `<a href="#end">End</a><p id="end"><input id="who">
    <select><option>Cash<option selected>Card</select><a id="mail" href="mailto:a@b.example">Mail</a>
    <p contenteditable><a id="written" href="https://a.example/">Written</a></p>
    <form action="https://a.example/s?l=zh"><input name="q" value="1 + 1"><button>Go</button></form>
    <script>
      const link = document.createElement('a');
      link.href = URL.createObjectURL(new Blob(['a,b']));
      link.download = 'list.csv';
      link.click();
      URL.revokeObjectURL(link.href);
      document.querySelector('a').click();
      mail.click();
      written.click();
      document.querySelector('button').click();
      who.value = '"Zhang"';
      document.querySelector('select').value = 'Cash';
      print();
      new Notification('Done').close();
      setTimeout(() => parent.postMessage({ said: location.hash }, '*'), 100);
    </script>`,
  );
  expect(await said()).toBe('#end');
  const sent = Object.fromEntries(heard.map(({ method, params }) => [method, params]));
  const links = heard.filter(({ method }) => method === 'ui/open-link');
  expect(links.map(({ params }) => params)).toEqual([
    { url: 'mailto:a@b.example' },
    { url: 'https://a.example/s?l=zh&q=1+%2B+1' },
  ]);
  const { file, name } = sent['orvane/save'] as { file: Blob; name: string };
  expect([name, await file.text()]).toEqual(['list.csv', 'a,b']);
  expect(sent['orvane/print']).toMatchObject({
    html: expect.stringMatching(
      /value="&quot;Zhang&quot;"[^]+<option selected="">Cash<.+<option>Card/,
    ),
  });
  expect(sent['orvane/notify']).toEqual({ title: 'Done', body: '' });
});

test('a click on a link counts wherever the page stops it, unless the page refuses it', async () => {
  const { heard, said } = showApp(
    `<body onclick="if (event.target.id === 'remove') event.preventDefault()">
    <a href="https://a.example/card"><b id="remove">Remove</b></a>
    <div id="dialog">
      <a id="help" href="https://a.example/help">Help</a>
      <a id="close" href="https://a.example/close">Close</a>
    </div>
    <script>
      const stop = (event) => {
        event.stopPropagation();
        if (event.target.id === 'close') event.preventDefault();
      };
      for (const id of ['remove', 'help', 'close', 'help']) {
        // The dialog listens anew each time that it opens.
        dialog.addEventListener('click', (event) => stop(event), { once: true });
        document.getElementById(id).click();
      }
      setTimeout(() => parent.postMessage({ said: 'stayed' }, '*'), 100);
    </script>`,
  );
  expect(await said()).toBe('stayed');
  const help = { method: 'ui/open-link', params: { url: 'https://a.example/help' } };
  expect(heard.slice(0, -1)).toMatchObject([help, help]);
});

test('a box in a link is ticked, and links in pictures or sent a click by the page open', async () => {
  const { heard, said } = showApp(
    `<a href="https://a.example/card">
      <label id="done"><input id="box" type="checkbox"> Done</label> <label id="title">Title</label>
    </a>
    <svg><a xlink:href="https://a.example/map"><text id="town">Town</text></a></svg>
    <map><area id="hall" href="https://a.example/hall"></map>
    <a id="save" href="https://a.example/save">Save</a>
    <script>
      done.click();
      title.click();
      town.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
      hall.click();
      save.dispatchEvent(new MouseEvent('click'));
      setTimeout(() => parent.postMessage({ said: box.checked }, '*'), 100);
    </script>`,
  );
  expect(await said()).toBe(true);
  const urls = heard.slice(0, -1).map(({ params }) => params);
  expect(urls).toEqual(
    ['card', 'map', 'hall', 'save'].map((page) => ({ url: `https://a.example/${page}` })),
  );
});

test('a link that is clicked before it is in the page stays where the page has put it', async () => {
  const { heard, said } = showApp(
    `<nav id="nav"></nav>
    <script>
      const tabs = document.createElement('p');
      tabs.innerHTML = '<a href="#">One</a> <a href="https://a.example/two">Two</a>';
      tabs.firstChild.onclick = (event) => (nav.lang = event.detail.first ?? nav.lang);
      tabs.firstChild.dispatchEvent(new CustomEvent('click', { detail: { first: 'en' } }));
      for (const tab of tabs.children) tab.click();
      nav.append(tabs);
      tabs.lastChild.dispatchEvent(new MouseEvent('click', { bubbles: true }));
      nav.onclick = (event) => (nav.title = event.clientX);
      const tap = { bubbles: true, cancelable: true, clientX: 7 };
      tabs.firstChild.dispatchEvent(new MouseEvent('click', tap));
      setTimeout(() => parent.postMessage({ said: [nav.innerText, nav.lang, nav.title] }, '*'), 100);
    </script>`,
  );
  expect(await said()).toEqual(['One Two', 'en', '7']);
  const two = { method: 'ui/open-link', params: { url: 'https://a.example/two' } };
  expect(heard.slice(0, -1)).toMatchObject([two, two]);
});

test('a page with names and addresses of its own keeps its entries and prints its photos', async () => {
  const { heard } = showApp(
    `<img id="photo"><script>
      const parent = document.body;
      class Event {}
      history.replaceState(null, '', '/invoice');
      photo.src = URL.createObjectURL(new Blob(['<svg/>'], { type: 'image/svg+xml' }));
      URL.revokeObjectURL(photo.src);
      onafterprint = () => (localStorage.canPickFiles = 'showSaveFilePicker' in window);
      print();
    </script>`,
  );
  const found = () => heard.map(({ params }) => params);
  await expect.poll(found).toHaveLength(2);
  const [printed, kept] = found() as [{ html: string; files: Map<string, Blob> }, object];
  expect(kept).toEqual({ changes: [['canPickFiles', 'false']] });
  const [[url, photo]] = [...printed.files] as [[string, Blob]];
  expect(printed.html).toContain(`src="${url}"`);
  expect(await photo.text()).toBe('<svg/>');
});
