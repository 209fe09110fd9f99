import type { Token, Tokens } from 'marked';
import { createElement, Fragment, memo, type ReactNode } from 'react';
import { FencedCode } from './FencedCode.tsx';
import { Formula } from './Formula.tsx';
import { drawInline, drawPart, drawText, readableText } from './markdownInline.tsx';
import { MarkdownTable } from './MarkdownTable.tsx';
import { GROUP_SIZE, inGroups, known, type Reading, splitInline } from './markdownText.ts';
import { numbersOf } from '../../../shared/markdownRules.ts';
import { detectTextDirection, type TextDirection } from '../../shell/texts/textDirection.ts';

/** The direction of a list entry or a quotation: that of its own paragraphs. */
function directionOf(blocks: readonly Token[], reading: Reading): TextDirection | undefined {
  const texts = blocks.map(known).map((token) => {
    const isOwn = token?.type === 'paragraph' || token?.type === 'text';
    return isOwn ? readableText(splitInline(token.text, reading)) : '';
  });
  return detectTextDirection(texts.join(''));
}

interface BlockProps {
  token: Token;
  reading: Reading;
  /** Only an entry whose number does not follow the one above it has one. */
  number?: number | undefined;
}

/** A blank line further down makes paragraphs of the entries above it. */
function isLoose(token: Token): boolean {
  const entry = known(token);
  return entry?.type === 'list_item' && entry.loose;
}

/** The lexer makes new tokens for the block that grows; what reads the same is not drawn again. */
function readsTheSame({ token, reading, number }: BlockProps, after: BlockProps): boolean {
  if (reading !== after.reading || number !== after.number) return false;
  if (token === after.token) return true;
  const { type, raw } = after.token;
  return token.type === type && token.raw === raw && isLoose(token) === isLoose(after.token);
}

const ListEntry = memo(function ListEntry({ token: given, reading, number }: BlockProps) {
  const token = known(given);
  if (token?.type !== 'list_item') return null;
  const dir = directionOf(token.tokens, reading);
  const props = { dir, value: number, 'data-task': token.task || undefined };
  return createElement('li', props, ...drawBlocks(token.tokens, reading));
}, readsTheSame);

export const Block = memo(
  ({ token, reading }: BlockProps) => drawBlock(token, reading),
  readsTheSame,
);

const drawBlocks = (tokens: readonly Token[], reading: Reading): ReactNode[] =>
  tokens.map((token) => drawBlock(token, reading));

function drawList(list: Tokens.List, reading: Reading): ReactNode {
  const numbers = numbersOf(list);
  const entries = list.items.map((token, at) => {
    const follows = at === 0 || numbers[at] === numbers[at - 1]! + 1;
    return (
      <ListEntry
        key={at}
        token={token}
        reading={reading}
        number={follows ? undefined : numbers[at]}
      />
    );
  });
  const groups = inGroups(entries);
  const lists = groups.map((group, at) =>
    createElement(list.ordered ? 'ol' : 'ul', { key: at, start: numbers[at * GROUP_SIZE] }, group),
  );
  return groups.length > 1 ? <div className="ov-groups">{lists}</div> : lists[0];
}

const Lines = memo(({ text, reading }: { text: string; reading: Reading }) =>
  drawText('p', text, reading),
);

/** Whoever prints a log or a column of values writes thousands of lines without a blank one. */
function drawParagraph(text: string, reading: Reading): ReactNode {
  const groups = inGroups(text.split('\n'));
  if (groups.length <= 1) return drawText('p', text, reading);
  return (
    <div className="ov-groups">
      {groups.map((lines, at) => (
        <Lines key={at} text={lines.join('\n')} reading={reading} />
      ))}
    </div>
  );
}

function drawBlock(given: Token, reading: Reading): ReactNode {
  const token = known(given);
  switch (token?.type) {
    case 'paragraph':
      return drawParagraph(token.text, reading);
    case 'text':
      return createElement(Fragment, null, ...drawInline(splitInline(token.text, reading)));
    case 'heading':
      return drawText(headings[token.depth - 1] ?? 'h6', token.text, reading);
    case 'code':
      if (reading.isPlain) return <PlainCode>{token.text}</PlainCode>;
      return <FencedCode language={languageOf(token)}>{token.text}</FencedCode>;
    case 'math':
      return <Formula tex={token.tex} display={token.display} isOpen={token.isOpen} />;
    case 'blockquote': {
      const props = { dir: directionOf(token.tokens, reading) };
      return createElement('blockquote', props, ...drawBlocks(token.tokens, reading));
    }
    case 'list':
      return drawList(token, reading);
    case 'table':
      return <MarkdownTable table={token} reading={reading} />;
    case 'hr':
      return <hr />;
    case 'checkbox':
      return drawPart(token);
    case 'space':
    case 'def':
      return null;
    default:
      return reading.isPlain ? null : <p>{given.raw}</p>;
  }
}

function PlainCode({ children: code }: { children: string }) {
  return (
    <div className="ov-code" dir="ltr">
      <pre data-wrapped>
        <code>{code}</code>
      </pre>
    </div>
  );
}

const headings = ['h1', 'h2', 'h3', 'h4', 'h5', 'h6'] as const;

/** The first word behind the fence. */
const languageOf = ({ lang }: Tokens.Code) => /^[\w+#.-]+/.exec(lang ?? '')?.[0] ?? 'text';
