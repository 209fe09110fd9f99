/*
 * Runs the search over drawn pages in a browser. The tests open the bar by the menu's commands,
 * type into it, and read the outcome from its figures and from the browser's highlight registry,
 * where `ov-find` holds the matches and `ov-find-current` the one stepped to. One test drives the
 * highlighter without a bar, to compare exact matches in formatted text. Another turns the marking
 * off and watches the callbacks instead.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { bridge, notify, renderScreen } from '../../../tests/screen.tsx';
import { MarkdownContent } from '../../chat/markdown/MarkdownContent.tsx';
import { ChatFileContext } from '../files/chatFiles.ts';
import { FilePath } from '../files/FilePath.tsx';
import { SearchHighlighter } from './searchHighlighter.ts';
import { SearchView } from './SearchView.tsx';

const field = page.getByRole('textbox');
/**
 * A highlight holds abstract ranges, which need not be able to give their text; a live range with
 * the same ends can.
 */
function textOf({ startContainer, startOffset, endContainer, endOffset }: AbstractRange): string {
  const range = new Range();
  range.setStart(startContainer, startOffset);
  range.setEnd(endContainer, endOffset);
  return range.toString();
}
/**
 * Without a registered highlight this is an empty list, the same as no matches.
 */
const marked = () => [...(CSS.highlights.get('ov-find') ?? [])].map(textOf);
const current = () => [...(CSS.highlights.get('ov-find-current') ?? [])][0];

/**
 * The tall gaps keep the second match out of the 200-pixel window until it is stepped to. The
 * hidden paragraph has the same words and must not count. The button adds text after a search has
 * begun.
 */
function Conversation() {
  const [more, setMore] = useState('');
  return (
    <div style={{ height: 200, overflowY: 'auto' }}>
      <SearchView>
        <p>Price (net) of the first shop</p>
        <p hidden>Price (net) folded away</p>
        <div style={{ height: 2000 }} />
        <p>price (net) of the second</p>
        <div style={{ height: 2000 }} />
        <p>{more}</p>
      </SearchView>
      <button onClick={() => setMore('net of tax')}>Go on</button>
    </div>
  );
}

async function find(text: string) {
  notify('find-command');
  await userEvent.fill(field, text);
}

test('a text is found as it is written, counted, stepped through and forgotten', async () => {
  await renderScreen(<Conversation />);
  await find('Price (net)');
  await expect.element(page.getByText('1/2')).toBeVisible();
  expect(marked()).toEqual(['Price (net)', 'price (net)']);

  // The steps go round: Enter leads from 1 to 2, ArrowDown from the last back to 1, and ArrowUp
  // from the first to 2.
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('2/2')).toBeVisible();
  await expect.element(page.getByText('of the second')).toBeInViewport();
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(page.getByText('1/2')).toBeVisible();
  await userEvent.keyboard('{ArrowUp}');
  await expect.element(page.getByText('2/2')).toBeVisible();

  // With case respected, `price (net)` drops out and only the first shop's match is left.
  await page.getByRole('button', { name: 'Case Sensitive' }).click();
  await expect.element(page.getByText('1/1')).toBeVisible();

  await userEvent.keyboard('{Escape}');
  await expect.element(field).not.toBeInTheDocument();
  expect(marked()).toEqual([]);
});

test('text that arrives is searched too, and one letter searches nothing', async () => {
  await renderScreen(<Conversation />);
  await find('net');
  await expect.element(page.getByText('1/2')).toBeVisible();
  // Adds `net of tax`, so the count grows from 2 to 3 without a new search, while the current
  // match stays the first.
  await page.getByText('Go on').click();
  await expect.element(page.getByText('1/3')).toBeVisible();
  // One letter is below the bar's shortest term, so it clears the marks.
  await userEvent.fill(field, 'n');
  await expect.poll(marked).toEqual([]);
});

/**
 * Bold, code, a link, a table, a line break, a formula and coloured code each split the text into
 * several elements.
 */
const formatted = `The **net** price of \`20 pears\`, [half](https://a.example) a year

See [the list](list.md) below

| all | net |
| --- | --- |
| 1 | 23 |

First line\\
second $$\\frac{7}{8}$$

~~~ts
const net = 1;
~~~`;

test('text in several pieces is found as it is read', async () => {
  await renderScreen(
    <main>
      <div className="flex">
        <FilePath path="reports/summary of net.xlsx" />
        <span>+3</span>
        <span>+33</span>
      </div>
      <ChatFileContext value={{ root: '/project', open: () => {}, browse: () => {} }}>
        <MarkdownContent content={formatted} />
      </ChatFileContext>
    </main>,
  );
  // The search waits until the code is coloured and the formula drawn, so that it runs over the
  // finished pieces.
  await expect.poll(() => document.querySelector('.hljs-keyword')).toBeTruthy();
  await expect.poll(() => document.querySelector('.katex')).toBeTruthy();
  const highlighter = new SearchHighlighter(document.querySelector('main')!, () => undefined);
  const find = (term: string) => {
    highlighter.highlight(term, false);
    return marked();
  };
  const whole = [
    'reports/summary of net.xlsx',
    'The net price of 20 pears, half a',
    'See the list below',
    'const net = 1',
  ];
  // Each term must be found exactly once and in full, though it runs across several elements.
  expect(whole.flatMap(find)).toEqual(whole);
  // These letters stand side by side, in cells, on two lines and in a fraction.
  expect(['.xlsx+3', '123', 'linesecond', '78'].flatMap(find)).toEqual([]);
  // The beginning of this match stands twice before it.
  expect(find('+33')).toEqual(['+33']);
  // This highlighter has no view around it that would clean up, so the test ends it itself.
  highlighter.destroy();
});

test('a formula is searched as it is seen', async () => {
  await renderScreen(
    <SearchView>
      <MarkdownContent content={'A fraction: $$\\frac{1}{2}$$'} />
    </SearchView>,
  );
  await expect.poll(() => document.querySelector('.katex')).toBeTruthy();
  // The formula's source also holds `frac`, as a command. Only the word `fraction` shows it on
  // screen, hence a single match.
  await find('frac');
  await expect.element(page.getByText('1/1')).toBeVisible();
});

test('a match at the end of a long line of code comes into sight', async () => {
  await renderScreen(
    <SearchView>
      <MarkdownContent content={`~~~\n${'long '.repeat(200)}end\n~~~`} />
    </SearchView>,
  );
  // 200 times five letters stand before `end`, so the code block itself has to scroll sideways to
  // show it.
  await find('end');
  await expect.poll(() => document.querySelector('pre')?.scrollLeft).toBeGreaterThan(1_000);
});

test('the keys are the menu’s, where another action may have them', async () => {
  await renderScreen(<Conversation />);
  // The view does not take Control+F by itself: only the menu's command opens the bar.
  await userEvent.keyboard('{Control>}f{/Control}');
  expect(field.elements()).toEqual([]);
});

test('only the view on screen answers the commands of the menu', async () => {
  bridge.platform = 'darwin';
  await renderScreen(
    <>
      <div hidden>
        <SearchView>hidden chat</SearchView>
      </div>
      <SearchView>
        <p>shown chat</p>
      </SearchView>
    </>,
  );
  // The selection has to be there before the command, which takes its text as the term. The plain
  // find command after it must keep that term, and the hidden view must open no second field.
  getSelection()?.selectAllChildren(page.getByText('shown chat').element());
  notify('use-selection-find');
  notify('find-command');
  await expect.element(field).toHaveValue('shown chat');
  await expect.element(page.getByText('1/1')).toBeVisible();
  // The bridge is shared, so the tests that follow need the former platform back.
  bridge.platform = 'linux';
});

test('a screen with a list of its own only hears what is looked for', async () => {
  const onSearch = vi.fn();
  const onNavigate = vi.fn();
  await renderScreen(
    <SearchView
      highlightMatches={false}
      onSearch={onSearch}
      onNavigate={onNavigate}
      searchResults={{ currentIndex: 2, count: 5 }}
    >
      a list
    </SearchView>,
  );
  await find('list');
  await expect.poll(() => onSearch.mock.lastCall).toEqual(['list', false]);
  await expect.element(page.getByText('2/5')).toBeVisible();
  await userEvent.keyboard('{Enter}');
  // Enter only passes the direction on; the figures 2/5 are the screen's own and nothing is
  // marked.
  expect(onNavigate.mock.calls).toEqual([['next']]);
  expect(current()).toBeUndefined();
  // Closing sends an empty term, which tells the screen that the search is over.
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => onSearch.mock.lastCall).toEqual(['', false]);
});
