import type { Token, Tokens } from 'marked';
import { createElement, Fragment, memo, type ReactNode } from 'react';
import { FencedCode } from './FencedCode.tsx';
import { Formula } from './Formula.tsx';
import { drawInline, drawPart, drawText, readableText } from './markdownInline.tsx';
import { MarkdownTable } from './MarkdownTable.tsx';
import { GROUP_SIZE, inGroups, known, type Links, splitInline } from './markdownText.ts';
import { detectTextDirection, type TextDirection } from '../../shell/texts/textDirection.ts';

/** The direction of a list entry or a quotation: that of its own paragraphs. */
function directionOf(blocks: readonly Token[], links: Links): TextDirection | undefined {
  const texts = blocks.map(known).map((token) => {
    const isOwn = token?.type === 'paragraph' || token?.type === 'text';
    return isOwn ? readableText(splitInline(token.text, links)) : '';
  });
  return detectTextDirection(texts.join(''));
}

interface BlockProps {
  token: Token;
  links: Links;
}

/** A blank line further down makes paragraphs of the entries above it. */
function isLoose(token: Token): boolean {
  const entry = known(token);
  return entry?.type === 'list_item' && entry.loose;
}

/** The lexer makes new tokens for the block that grows; what reads the same is not drawn again. */
function readsTheSame({ token, links }: BlockProps, after: BlockProps): boolean {
  if (links !== after.links) return false;
  if (token === after.token) return true;
  const { type, raw } = after.token;
  return token.type === type && token.raw === raw && isLoose(token) === isLoose(after.token);
}

const ListEntry = memo(function ListEntry({ token: given, links }: BlockProps) {
  const token = known(given);
  if (token?.type !== 'list_item') return null;
  const props = { dir: directionOf(token.tokens, links), 'data-task': token.task || undefined };
  return createElement('li', props, ...drawBlocks(token.tokens, links));
}, readsTheSame);

export const Block = memo(({ token, links }: BlockProps) => drawBlock(token, links), readsTheSame);

const drawBlocks = (tokens: readonly Token[], links: Links): ReactNode[] =>
  tokens.map((token) => drawBlock(token, links));

function drawList({ items, ordered, start }: Tokens.List, links: Links): ReactNode {
  const groups = inGroups(items);
  const lists = groups.map((group, at) =>
    createElement(
      ordered ? 'ol' : 'ul',
      { key: at, start: ordered ? Number(start) + at * GROUP_SIZE : undefined },
      group.map((item, index) => <ListEntry key={index} token={item} links={links} />),
    ),
  );
  return groups.length > 1 ? <div className="ov-groups">{lists}</div> : lists[0];
}

const Lines = memo(({ text, links }: { text: string; links: Links }) => drawText('p', text, links));

/** Whoever prints a log or a column of values writes thousands of lines without a blank one. */
function drawParagraph(text: string, links: Links): ReactNode {
  const groups = inGroups(text.split('\n'));
  if (groups.length <= 1) return drawText('p', text, links);
  return (
    <div className="ov-groups">
      {groups.map((lines, at) => (
        <Lines key={at} text={lines.join('\n')} links={links} />
      ))}
    </div>
  );
}

function drawBlock(given: Token, links: Links): ReactNode {
  const token = known(given);
  switch (token?.type) {
    case 'paragraph':
      return drawParagraph(token.text, links);
    case 'text':
      return createElement(Fragment, null, ...drawInline(splitInline(token.text, links)));
    case 'heading':
      return drawText(headings[token.depth - 1] ?? 'h6', token.text, links);
    case 'code':
      return <FencedCode language={languageOf(token)}>{token.text}</FencedCode>;
    case 'math':
      return <Formula tex={token.tex} display={token.display} isOpen={token.isOpen} />;
    case 'blockquote': {
      const props = { dir: directionOf(token.tokens, links) };
      return createElement('blockquote', props, ...drawBlocks(token.tokens, links));
    }
    case 'list':
      return drawList(token, links);
    case 'table':
      return <MarkdownTable table={token} links={links} />;
    case 'hr':
      return <hr />;
    case 'checkbox':
      return drawPart(token);
    case 'space':
    case 'def':
      return null;
    default:
      return <p>{given.raw}</p>;
  }
}

const headings = ['h1', 'h2', 'h3', 'h4', 'h5', 'h6'] as const;

/** The first word behind the fence. */
const languageOf = ({ lang }: Tokens.Code) => /^[\w+#.-]+/.exec(lang ?? '')?.[0] ?? 'text';
