/*
 * Draws Markdown in a real browser and looks at the resulting page: which elements there are, what
 * text they hold, and what a click or a copy does. Most tests draw a finished text through `draw`;
 * those for streaming draw a growing text again and again and compare the end with the same text
 * drawn at once. Formulas and checks of files finish after the first drawing, so what depends on
 * them is polled. The tests about files replace functions of the bridge and put a ChatFileContext
 * around the text.
 */
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import type { ReactNode } from 'react';
import { IntlProvider } from 'react-intl';
import { expect, test, vi } from 'vitest';
import { ChatFileContext } from '../../shell/files/chatFiles.ts';
import { readMessageText } from '../../shell/files/messageText.ts';
import { markupToCopy } from '../messages/copyMarkup.ts';
import { MarkdownContent } from './MarkdownContent.tsx';
import { PlainOnFailure } from './PlainOnFailure.tsx';

/**
 * Views given to `rerender` are wrapped in this, so the provider is part of the tree that replaces
 * the one before.
 */
const inEnglish = (view: ReactNode) => (
  <IntlProvider locale="en" defaultLocale="en">
    {view}
  </IntlProvider>
);

/**
 * Draws a text that is complete, without `growing`.
 */
const draw = async (content: string) => {
  const { container } = await renderScreen(<MarkdownContent content={content} />);
  return container;
};

test('the boxes of a list of tasks are named by their entries', async () => {
  const { getByRole } = await renderScreen(<MarkdownContent content={'- [x] Milk\n- [ ] Tea'} />);
  await expect.element(getByRole('checkbox', { name: 'Milk' })).toBeChecked();
  await expect.element(getByRole('checkbox', { name: 'Tea' })).not.toBeChecked();
});

test('outside text never becomes markup', async () => {
  const container = await draw(
    [
      '<script>window.attacked = 1</script>',
      'before <img src=x onerror="window.attacked = 2"> after',
      'an inline <svg onload="window.attacked = 3"> tag',
      '<svg',
      'onload="window.attacked = 4">',
      '<math><mtext><iframe srcdoc="<script>parent.attacked = 5</script>">',
      '',
      '[click](javascript:window.attacked=6) [tab](java&#9;script:window.attacked=7)',
      '![picture](data:image/svg+xml,<svg/onload=alert(1)>)',
      String.raw`![share](//evil.example/a.png) ![share](\\\\evil.example\\a.png) ![file](../a.png)`,
      '$$\\href{javascript:window.attacked=8}{x}$$',
    ].join('\n'),
  );
  // The formula is typeset after the first drawing; without this wait its link would not have been
  // tested.
  await expect.poll(() => container.querySelector('.katex')).toBeTruthy();
  // An address with a script would run only on a click, so all links are clicked before the window
  // is looked at.
  for (const link of container.querySelectorAll('a')) link.click();
  // `attacked` is looked for by name, whatever its number. The links `click` and `tab` remain as
  // elements, but with an empty address; a picture may remain only without a source.
  expect({
    attacked: 'attacked' in window,
    elements: container.querySelectorAll('script, iframe, img[src], svg[onload], [onerror]').length,
    targets: [...container.querySelectorAll('a')].map((link) => link.getAttribute('href')),
  }).toEqual({ attacked: false, elements: 0, targets: ['', ''] });
});

// Each row holds a name, the Markdown, a selector and a text that the first match must contain. An
// empty text asks only that the element exists. `:not(:has(*))` stands for a formula left as plain
// text, because typesetting would put elements into it. The macro rows are short to write but
// large when expanded: 900 calls of 1,000 letters make 900,000. The `$$x$$` beside them must still
// be typeset, so one bad formula may not spoil its neighbours.
test.each([
  ['a line of HTML is shown as code', '<div>box</div>', '.ov-code code', '<div>box</div>'],
  ['HTML in a longer fence stays there', '````\n```\n<b>x</b>\n```\n````', '.ov-code', '<b>x</b>'],
  ['a line break in a table cell', '| a |\n|---|\n| 1<br>2 |', 'td br', ''],
  ['one dollar is money', 'It costs $5 or $6', 'p', 'It costs $5 or $6'],
  ['a formula between text', 'so $$x^2$$ it is', 'p .katex', 'x'],
  ['a formula of several lines', 'so:\n$$\na\n- b\n$$\nend', '.ov-formula .katex-display', 'b'],
  ['TeX with a fault shows in the error colour', '$$\\frac{$$', '.katex-error', '\\frac{'],
  [
    'a link defined further down',
    '[site][1]\n\n[1]: https://a.example/',
    'a[href="https://a.example/"]',
    'site',
  ],
  ['character references', '&copy; A&amp;B &#8212; `&amp;`', 'p', '© A&B — &amp;'],
  ['each break of a line counts', 'one\ntwo', 'p br', ''],
  ['right to left', 'مرحبا بالعالم hello', 'p[dir=rtl]', 'hello'],
  ['code has a language name', '```yml\na: 1\n```', '.ov-code-bar', 'YAML'],
  ['a language may have any name', '```__proto__\na\n```', '.ov-code-bar', '__proto__'],
  ['brackets may hold any word', 'a[constructor] [b][__proto__]', 'p', 'a[constructor] [b]'],
  ['so too beside a link', '[constructor]\n\n[1]: https://a.example/', 'p', '[constructor]'],
  ['a formula too deep to typeset', `$$x$$ $$${'{'.repeat(9_000)}$$`, 'p:has(.katex)', '{{{'],
  [
    'a formula too deep to lay out',
    `$$${'\\frac{1}{'.repeat(120)}x${'}'.repeat(120)}$$`,
    '.ov-formula:not(:has(*))',
    '\\frac{1}{\\frac',
  ],
  [
    'a formula with macros of its own',
    '$$\\newcommand{\\norm}[1]{\\lVert #1 \\rVert}\\norm{x}$$',
    '.ov-formula .katex-html',
    '∥x∥',
  ],
  [
    'a formula whose macros make too much',
    `$$\\def\\a{${'x'.repeat(1_000)}}${'\\a'.repeat(900)}$$ $$x$$`,
    'p:has(.katex) > :first-child:not(:has(*))',
    '\\def\\a{xxx',
  ],
  [
    'a formula whose macros pass on too much',
    `$$\\def\\a#1{\\b{${'#1'.repeat(300)}}}\\def\\b#1{\\b{#1}}\\a{${'x'.repeat(300)}}$$ $$x$$`,
    'p:has(.katex) > :first-child:not(:has(*))',
    '\\def\\a#1',
  ],
  ['bold that ends in Chinese punctuation', '**注意：**这是**重点**', 'strong', '注意：'],
  ['bold that begins with it', '叫作**“毛利”**的数', 'strong', '“毛利”'],
  ['an address ends there', '见 https://a.example/x，再看', 'a[href="https://a.example/x"]', 'x'],
  ['a product is no emphasis', '3*4*5 = 60，*即* 2**3**1', 'p:has(em)', '3*4*5 = 60，即 2**3**1'],
  ['nor is a name of Python', '改 __init__.py 和 __main__', 'p', '改 __init__.py 和 __main__'],
  ['one tilde is a range', '3~5 天，7~9 天，~~无~~', 'p:has(del)', '3~5 天，7~9 天，无'],
  ['a footnote stays readable', '毛利[^1]\n\n[^1]: 不含税', 'p + p', '不含税'],
])('%s', async (_name, content, selector, text) => {
  const container = await draw(content);
  // The selector is run anew with each try, since elements may be replaced while a formula is
  // being typeset.
  await expect.poll(() => container.querySelector(selector)?.textContent).toContain(text);
});

// The second column is the complete list of bold pieces in order, so one too many fails as well as
// one too few. An empty list means that the asterisks stay text, as in powers and path patterns.
test.each([
  ['使用**`npm`**安装', ['npm']],
  ['这是**"引号"**和**50%**的增长', ['"引号"', '50%']],
  ['**步骤(1)**说明', ['步骤(1)']],
  ['**运行 `npm i`：**然后', ['运行 npm i：']],
  ['先**甲**再**`a*b`**后**乙**', ['甲', 'a*b', '乙']],
  ['2**(n)和3**(m)', []],
  ['在**/a和**/b', []],
])('what is bold in %s', async (content, bold) => {
  const container = await draw(content);
  expect([...container.querySelectorAll('strong')].map((one) => one.textContent)).toEqual(bold);
});

// With `plain`, links keep their words but lose their address, pictures and blocks of HTML vanish,
// and formulas stay as typed. `<character>` is dropped as a tag, while `<角色名>` stays, because the
// name of an HTML tag begins with a Latin letter.
test('a plain text has nothing to follow, to load or to interpret', async () => {
  const content = [
    '[first](a.md) https://a.example/ [next][1] ![picture](b.png)',
    'and <b>bold</b> of <character> and <角色名>',
    '',
    '<div>gone</div>',
    '',
    '$$x$$ `data/table.xlsx`',
    '',
    '```ts',
    'const a = "<b>";',
    '```',
    '',
    '[1]: https://b.example/',
  ].join('\n');
  const { container } = await renderScreen(
    <ChatFileContext value={{ root: '/project', open: () => {}, browse: () => {} }}>
      <MarkdownContent content={content} plain />
    </ChatFileContext>,
  );
  // Everything that could be clicked, loaded, typeset or coloured; the count must be 0 although a
  // project is open around the text.
  const active = container.querySelectorAll('a, button, img, br, .katex, [class^=hljs]');
  // `innerText` puts line breaks between blocks, so the split gives one entry for each block that
  // can be seen.
  expect([container.innerText.split(/\n+/), active.length]).toEqual([
    [
      'first https://a.example/ next and bold of and <角色名>',
      '$$x$$ data/table.xlsx',
      'const a = "<b>";',
    ],
    0,
  ]);
});

test('a link that one message leaves open does not reach into the next', async () => {
  // This message ends with an `a` that is never closed. If reading it left a mark that outlives
  // the message, the address in the next one would not become a link.
  await draw('| a |\n|---|\n| <a href="x"> |');
  const container = await draw('see https://example.com');
  // The `href` property gives the resolved address, hence the slash at the end that the text does
  // not have.
  expect(container.querySelector('a')?.href).toBe('https://example.com/');
});

test('dates in a list keep their numbers, and entries that begin with one stay whole', async () => {
  const container = await draw(
    '9. January\n20. March\n21. March\n1. May\n\n---\n\n- 15. May\n- > 90 %',
  );
  // `value` of an entry is 0 where none is set. 20 does not follow 9 and so carries its number; 21
  // follows 20 and needs none; the step back to 1 carries one again. In the second list `15.` and
  // `>` at the start of an entry must stay text and not begin a list or a quote.
  const entries = [...container.querySelectorAll('li')];
  expect(container.querySelector('ol')?.start).toBe(9);
  expect(entries.map(({ value, textContent }) => [value, textContent])).toEqual([
    [0, 'January'],
    [20, 'March'],
    [0, 'March'],
    [1, 'May'],
    [0, '15. May'],
    [0, '> 90 %'],
  ]);
});

// On the way to `* **b**` the text passes through `* **`, which Markdown by itself reads as a
// horizontal rule. `- --force` passes through `- --` in the same way.
test.each(['* a\n* **b**\n* c', '- a\n- --force\n- c', '1. a\n   * **b**\n   * *c*\n2. d'])(
  'a list that streams in letter by letter stays one: %j',
  async (text) => {
    const whole = await draw(text);
    const { container, rerender } = await renderScreen(<MarkdownContent content="" growing />);
    // One letter at a time, so that every such state in between is really drawn and checked for a
    // rule.
    for (let end = 1; end <= text.length; end += 1) {
      await rerender(inEnglish(<MarkdownContent content={text.slice(0, end)} growing />));
      expect(container.querySelector('hr')).toBeNull();
    }
    await rerender(inEnglish(<MarkdownContent content={text} />));
    // Once the text is complete, nothing of the way there may be left in the markup.
    expect(container.innerHTML).toBe(whole.innerHTML);
  },
);

// Each opening mark is repeated 3,000 times, once behind a word and once at the start of a block,
// there with its closing marks. The row of 100 blanks makes 300,000 of them. Nesting this deep
// could exhaust the stack or take far too long.
test.each([
  ['>', ''],
  ['1. ', ''],
  ['* > ', ''],
  ['*', '*'],
  ['~~a ', ' a~~'],
  [' '.repeat(100), ''],
])('thousands of "%s" do no harm to the chat', async (open, close) => {
  const container = await draw(
    `Well ${open.repeat(3_000)}\n\n${open.repeat(3_000)}deep${close.repeat(3_000)}\n\nbehind it`,
  );
  // Both the innermost text and the paragraph after it must have survived; the `s` flag lets the
  // dot run across line breaks.
  expect(container.textContent).toMatch(/deep.*behind it/s);
});

test('a text that streams in ends up like the same text drawn at once, and keeps its elements', async () => {
  // One of each kind of block. The definition of `[1]` stands last, so the link near the top can
  // be resolved only when the text is nearly complete.
  const text = [
    '# Title\n\nA [link][1] and **bold** text:\n- one\n- two\n\n  more\n',
    '| a | b |\n|---|--:|\n| 1 | `2` |\n| 3 | 4 |\n\n<div>html</div>\nnext\n',
    '```ts\nconst a = 1;\n\n<b>code</b>\n```\n\n$$\nx + y\n\n$$\n',
    '> quote\n> more\n\n1. first\n2. second\n\n---\n\n[1]: https://a.example/\n',
  ].join('\n');
  const whole = await draw(text);
  const { container, rerender } = await renderScreen(<MarkdownContent content="" growing />);
  let title: Element | null = null;
  // Steps of three letters cut the text in the middle of marks, and may end short of its length.
  // The drawing after the loop brings the whole.
  for (let end = 1; end <= text.length; end += 3) {
    await rerender(inEnglish(<MarkdownContent content={text.slice(0, end)} growing />));
    // Keeps the first heading that appears, for the comparison of identity at the end.
    title ??= container.querySelector('h1');
  }
  await rerender(inEnglish(<MarkdownContent content={text} />));
  // Gives the markup only once a formula has been typeset in it, as markup from before that would
  // differ.
  const settled = (element: Element) => element.querySelector('.katex') && element.innerHTML;
  await expect.poll(() => settled(container)).toBe(settled(whole));
  // `toBe` asks for the very same element: the heading was kept through all drawings and not made
  // anew, which would lose a selection in it.
  expect(container.querySelector('h1')).toBe(title);
});

const numbered = (line: (number: number) => string) =>
  Array.from({ length: 1_000 }, (_, index) => line(index + 1)).join('\n');

test.each([
  ['code', `\`\`\`\n${numbered((n) => `row ${n}.`)}\n\`\`\``],
  ['table', `| a |\n|---|\n${numbered((n) => `| row ${n}. |`)}`],
  ['list', numbered((n) => `${n}. row ${n}.`)],
  ['paragraph', numbered((n) => `row ${n}.`)],
])('a long %s is all there, but laid out only where it is seen', async (_name, content) => {
  const container = await draw(content);
  // Tells whether the browser lays out the place where a text stands. The full stop in `row 1.`
  // keeps it from matching `row 10.`.
  const isLaidOut = (text: string) => {
    const found = document.evaluate(`.//text()[contains(., '${text}')]`, container).iterateNext();
    // An empty element is put beside the text and asked instead of the parent: an element that has
    // `content-visibility: auto` counts as visible itself even when its content is skipped. It
    // adds no text, so the comparison below is not disturbed.
    const probe = found?.parentElement?.appendChild(document.createElement('i'));
    return probe?.checkVisibility({ contentVisibilityAuto: true });
  };
  await expect.poll(() => ['row 1.', 'row 800.'].map(isLaidOut)).toEqual([true, false]);
  // `textContent` also holds what is not laid out, so all 1,000 rows must be found, in their
  // order.
  expect(container.textContent.match(/row \d+\./g)).toEqual(content.match(/row \d+\./g));
  // A long list may be divided into several `ol`. Each must start with the number of its first
  // entry: one that starts at 101 has to begin with `row 101.`.
  const starts = [...container.querySelectorAll('ol')].map((list) => [list.start, list.firstChild]);
  for (const [start, entry] of starts) expect(entry).toHaveTextContent(`row ${Number(start)}.`);
});

test('a line that begins with a formula does not hold up what streams in behind it', async () => {
  // `$$a$$` opens and closes in its first line. Taken for the start of a formula of several lines,
  // it would swallow the title. The last formula is still open and is shown as typed, with its
  // dollars.
  const content = '$$a$$ is known.\n\n# Title\n\n$$\nb +';
  const { container } = await renderScreen(<MarkdownContent content={content} growing />);
  const textOf = (selector: string) => container.querySelector(selector)?.textContent;
  expect([textOf('h1'), textOf('.ov-formula')]).toEqual(['Title', '$$\nb +']);
});

// The asterisks in the result show that the fallback is the bare text and not a second try at
// Markdown.
test('a text that fails to be drawn is shown as it is written', async () => {
  const Failing = () => {
    throw new Error('Too much');
  };
  const { container } = await renderScreen(
    <PlainOnFailure text="**still here**">
      <Failing />
    </PlainOnFailure>,
  );
  expect(container.textContent).toBe('**still here**');
});

test('code stands there word for word, and opens a file only when all of it names one', async () => {
  const there = new Set(['old.txt', '季度 报告.xlsx']);
  // Answers with a size for the names in `there` and rejects the others with ENOENT, the code for
  // a missing file.
  bridge.previewSize = async (_root, _folders, name) =>
    there.has(name) ? 1 : Promise.reject(new Error('ENOENT'));
  const open = vi.fn();
  // Stands for a file that the turn wrote outside the project: the text gives its bare name, the
  // lookup its full path.
  const findWritten = (path: string) => (path === '通知.docx' ? '/out/通知.docx' : undefined);
  const files = { root: '/project', open, findWritten, browse: () => {} };
  const content =
    '先 `git checkout -- src/App.tsx`，`Node.js` 再 `python old.py`：`季度 报告.xlsx`、`通知.docx`。';
  const { container } = await renderScreen(
    <ChatFileContext value={files}>
      <MarkdownContent content={content} />
    </ChatFileContext>,
  );
  const buttons = () => [...container.querySelectorAll('button')];
  // Five pieces of code are in the text, but only two become buttons: commands and `Node.js` name
  // no file that is found. The wait is for the answers about the files.
  await expect.poll(() => buttons().map(({ textContent }) => textContent)).toHaveLength(2);
  buttons().forEach((button) => button.click());
  // The file in the project opens by the name in the text, the written one by the path that
  // `findWritten` gave.
  expect(open.mock.calls.flat()).toEqual(['季度 报告.xlsx', '/out/通知.docx']);

  // Selecting and copying must both give the sentence without its backticks. The copied markup
  // still has all five `code` elements, the two that are buttons on the page included.
  const text = content.replaceAll('`', '');
  getSelection()?.selectAllChildren(container);
  expect(getSelection()?.toString().trim()).toBe(text);
  const copied = document.createElement('div');
  copied.innerHTML = markupToCopy(container);
  expect([copied.textContent, copied.querySelectorAll('code').length]).toEqual([text, 5]);
});

test('a linked file and a picture stay within their line, selected or copied whole', async () => {
  const { container } = await renderScreen(
    <ChatFileContext value={{ root: '/project', open: () => {}, browse: () => {} }}>
      <MarkdownContent content="See [plan](a.docx), [costs](b.xlsx) and ![shop](https://a.example/s.png) first." />
    </ChatFileContext>,
  );
  // The picture is represented by its description, `shop`. A button or picture that counted as a
  // block would bring line breaks into this sentence.
  const line = 'See plan, costs and shop first.';
  const paragraph = container.querySelector('p')!;
  getSelection()?.selectAllChildren(paragraph);
  // The selection of the browser and the reader of message texts are separate ways to the same
  // line, so both are checked.
  expect([getSelection()?.toString(), readMessageText(paragraph)]).toEqual([line, line]);
});

test('links and files open in the workspace when there is one, else outside', async () => {
  // Collects every opening in order, with a word for the way it took, so that one comparison
  // covers both rounds.
  const opened: string[] = [];
  // Every file that is asked about exists, with a size of 1.
  bridge.previewSize = async () => 1;
  bridge.openExternal = async (url) => {
    opened.push(`outside ${url}`);
    return 'opened';
  };
  const content =
    '[page](https://a.example/) [report](./out/report.docx) `data/table.xlsx` [mail](mailto:a@b.example)';
  const files = {
    root: '/project',
    open: (path: string) => void opened.push(`file ${path}`),
    browse: (url: string) => void opened.push(`browse ${url}`),
  };
  // The first round has no ChatFileContext: the page and the mail address go outside, and the two
  // files open nothing.
  const { container, rerender } = await renderScreen(<MarkdownContent content={content} />);
  const clickAll = () => {
    for (const element of container.querySelectorAll<HTMLElement>('a, button')) element.click();
  };
  clickAll();
  await expect.poll(() => opened).toHaveLength(2);
  await rerender(
    inEnglish(
      <ChatFileContext value={files}>
        <MarkdownContent content={content} />
      </ChatFileContext>,
    ),
  );
  // Files become buttons only after their sizes have been answered; clicking earlier would miss
  // them.
  await expect.poll(() => container.querySelectorAll('button').length).toBe(2);
  clickAll();
  // The first two entries come from the round without a workspace. With one, the page is browsed
  // inside and `./out/report.docx` opens as `out/report.docx`, while the mail address still goes
  // outside.
  expect(opened).toEqual([
    'outside https://a.example/',
    'outside mailto:a@b.example',
    'browse https://a.example/',
    'file out/report.docx',
    'file data/table.xlsx',
    'outside mailto:a@b.example',
  ]);
});
