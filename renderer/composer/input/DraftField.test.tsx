/*
 * Drives DraftField in a real browser with made-up paste events and real key strokes, and looks
 * for the outcome mostly in the kept draft. Each test opens a draft under a name of its own, while
 * the onEnter mock is shared by them all.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { DraftField } from './DraftField.tsx';
import { keptDraft } from './drafts.ts';

const onEnter = vi.fn();
const box = page.getByRole('textbox', { name: '消息' });
const field = () => box.element() as HTMLTextAreaElement;

async function open(name: string, text: string) {
  const draft = keptDraft(name);
  draft.set(text);
  const props = { onTyping: vi.fn(), onFiles: vi.fn(), answerKey: () => false };
  await renderScreen(<DraftField draft={draft} onEnter={onEnter} {...props} />);
  return draft;
}

/** Answers whether the text box took it over from the browser. */
function paste(html: string): boolean {
  // A cancelable event makes dispatchEvent answer false once preventDefault was called, hence the
  // negation. A scripted paste has no effect of its own in the browser, so a paste that the field
  // declines leaves the text as it was.
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/html', html);
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  return !field().dispatchEvent(event);
}

test('a pasted page keeps its links, goes in at once however long, and can be undone', async () => {
  const draft = await open('pasted', '前后');
  // With the caret between the two characters, the first must end up before the pasted text and
  // the second after it.
  field().setSelectionRange(1, 1);
  expect(paste('<p>No link</p>')).toBe(false);
  const paragraphs = Array.from(
    { length: 2_000 },
    (_, index) => `<p>${index} &lt;b&gt; &amp;amp;</p>`,
  );
  const onInput = vi.fn();
  field().addEventListener('input', onInput);
  expect(paste(`<a href="https://example.com/?a&b">two\n lines</a>${paragraphs.join('')}`)).toBe(
    true,
  );
  // One input event for 2,000 paragraphs means one draft.edit, and a single undo takes it all
  // back.
  expect(onInput).toHaveBeenCalledOnce();
  const lines = draft.get().split('\n');
  expect(lines.slice(0, 3)).toEqual(['前[two lines](https://example.com/?a&b)', '', '0 <b> &amp;']);
  expect(lines.at(-1)).toBe('1999 <b> &amp;后');
  document.execCommand('undo');
  expect(draft.get()).toBe('前后');
});

test('a pasted address is itself', async () => {
  // A link whose text equals its target stays plain. Neither the mailto: in front nor the slash at
  // the end counts as a difference.
  const draft = await open('address', '');
  const address = '<a href="mailto:li_na@example.com">li_na@example.com</a>';
  expect(paste(`${address} <a href="https://example.com/">https://example.com</a>`)).toBe(true);
  expect(draft.get()).toBe('li_na@example.com https://example.com');
});

test('pasted rows keep their columns, and a text its underscores', async () => {
  const draft = await open('table', '');
  const row = '<tr><td>报表_4月</td><td><a href="https://example.com/a_b">明细</a></td></tr>';
  const rows = `<table><tbody>${row}${row}</tbody></table>`;
  // The browser then pastes the plain text, which has the tabs.
  expect(paste(`<style>td {}</style>${rows}`)).toBe(false);
  // Once a link outside the table makes the field take over, the cells are parted by tabs and the
  // link inside them gives only its text.
  expect(paste(`<p>见 <a href="https://example.com">order_id</a>：</p>${rows}`)).toBe(true);
  expect(draft.get()).toBe(
    '见 [order_id](https://example.com)：\n\n报表_4月\t明细\n报表_4月\t明细',
  );
});

test('a text of somebody else counts as such until it is emptied, typed over or sent', async () => {
  // A textarea reports \r\n and a lone \r as \n, so the text read back differs from this one
  // before anybody has changed a word.
  const draft = await open('foreign', '\r\n看看 https://a.com/b\r');
  draft.isForeign.set(true);
  const all = '{Control>}a{/Control}';
  // Each step goes on from the text that the last one left, so their order matters. Undoing brings
  // the foreign text back and its mark with it.
  const steps = [
    ['{End}，谢谢', true],
    [`${all}看看别的`, false],
    ['{Control>}zz{/Control}', true],
    [`${all}{Backspace}看看别的`, false],
  ] as const;
  field().focus();
  for (const [keys, isForeign] of steps) {
    await userEvent.keyboard(keys);
    expect([draft.get(), draft.isForeign.get()]).toEqual([expect.any(String), isForeign]);
  }
  draft.isForeign.set(true);
  // Emptied from outside, as after sending, the draft must not get its old text or mark back
  // through undo.
  draft.set('');
  await userEvent.keyboard('{Control>}z{/Control}');
  expect([draft.get(), draft.isForeign.get()]).toEqual(['', false]);
  await userEvent.keyboard('我自己的话{Control>}z{/Control}');
  expect(draft.isForeign.get()).toBe(false);
});

test('Enter sends; with Shift it breaks the line, with Alt at the end of the text', async () => {
  const draft = await open('keys', 'ab');
  field().focus();
  field().setSelectionRange(1, 1);
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}');
  expect(draft.get()).toBe('a\nb');
  // From position 0, Alt+Enter first moves the caret to the end, so the c lands after the new
  // line: a\nb becomes a\nb\nc.
  field().setSelectionRange(0, 0);
  await userEvent.keyboard('{Alt>}{Enter}{/Alt}c');
  expect(draft.get()).toBe('a\nb\nc');
  expect(onEnter).not.toHaveBeenCalled();
  await userEvent.keyboard('{Enter}');
  expect(onEnter).toHaveBeenCalledOnce();
});
