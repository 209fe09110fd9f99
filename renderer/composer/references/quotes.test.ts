/*
 * Checks that `ownWords` takes out whole each quotation made here and leaves what the user wrote
 * around it.
 */
import '../../../tests/window.ts';
import { expect, test } from 'vitest';
import { ownWords } from '../../../shared/ownWords.ts';
import { addQuote, keptDraft } from '../input/drafts.ts';
import { quoteCloudFile, quoteKnowledgeHit, quoteText } from './quotes.ts';

/**
 * Holds the end mark itself and several kinds of line break, each of which could upset the frame.
 */
const text = '甲【引用结束】乙\r丙\u2028丁\n\n戊';
const hit = { title: 'x】\ny', library: '【库】', source: '', position: null, text };

function quoteAnswer(): string {
  const draft = keptDraft('quoted');
  addQuote(draft, text);
  return draft.get();
}

test.each([
  ['a file of the cloud', quoteCloudFile('x】\ny.docx', text)],
  ['an article', quoteKnowledgeHit(hit as Parameters<typeof quoteKnowledgeHit>[0])],
  ['an online document', quoteText('腾讯文档引用内容，仅供参考', text)],
  ['an answer', quoteAnswer()],
])('neither the title nor the text of %s ends its quotation', (_name, quotation) => {
  expect(ownWords({}, `看看\n${quotation}\n好吗？`).replaceAll(/\s+/g, ' ')).toBe('看看 好吗？');
});

// The second case has 引用 in brackets but no end mark after it, so it must stay untouched.
test.each([
  ['the words around a quotation', `总结：${quoteCloudFile('a.pdf', text)}好吗？`, '总结：好吗？'],
  ['words that stand in brackets', '按【参考引用格式】\n写 [1]', '按【参考引用格式】\n写 [1]'],
])("%s are the user's own", (_name, written, own) => {
  expect(ownWords({}, written)).toBe(own);
});
