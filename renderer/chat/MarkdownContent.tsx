/*
 * Turns Markdown into React elements. GrowingMarkdown reads the text into sections; each section
 * draws its blocks, and these split their text into inline tokens for drawPart. Lexing makes new
 * token objects, so the memo comparisons go by raw text and spare what has not changed. Two
 * contexts decide what a link, an image or a code span may become: the chat's files turn paths
 * into buttons, and LocalDocument keeps images from loading and links from opening outside.
 */
import {
  createContext,
  createElement,
  type CSSProperties,
  Fragment,
  type HTMLAttributes,
  memo,
  type MouseEvent,
  type ReactNode,
  useContext,
  useMemo,
  useState,
} from 'react';
import type { Token, Tokens } from 'marked';
import { desktopBridge } from '../agent/bridge.ts';
import { baseName, safeHttpUrl, sanitizeOutputPath } from '../agent/paths.ts';
import { classes } from '../shell/classes.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { showMainMessageBox } from '../shell/messageBox.ts';
import { ChatFileContext, useChatFiles } from './chatFiles.ts';
import { decodeEntities } from './entities.ts';
import { FencedCode } from './FencedCode.tsx';
import { FileTypeIcon } from './FileTypeIcon.tsx';
import { Formula } from './Formula.tsx';
import { isAbsoluteUrl, refuseUnsafeUrl } from './links.ts';
import './markdown.css';
import {
  GrowingMarkdown,
  known,
  type Links,
  type MarkdownSection,
  noLinks,
  splitInline,
} from './markdownText.ts';
import { detectTextDirection, type TextDirection } from './textDirection.ts';
import { useGradual } from './useGradual.ts';

const markdownContentMessages = defineMessages({
  failedToOpenLink: {
    id: 'markdownContent.failedToOpenLink',
    defaultMessage: 'Failed to Open Link',
  },
  noApplicationFound: {
    id: 'markdownContent.noApplicationFound',
    defaultMessage: 'No application found to open this link.',
  },
});

/** True inside a document of the workspace: it loads no images and opens nothing outside. */
const LocalDocument = createContext(false);

function InlineFileButton({ path, children }: { path: string; children: ReactNode }) {
  const files = useChatFiles();
  return (
    <button
      type="button"
      className="ov-inline-file"
      data-chat-file={path}
      title={path}
      onClick={(event) => {
        // Keeps the click from handlers further out, which would otherwise act on it as well.
        event.stopPropagation();
        files?.open(path);
      }}
    >
      <FileTypeIcon name={path} className="size-4" />
      <span>{children}</span>
    </button>
  );
}

/** What stands inside a link or a file button never becomes a button of its own. */
function WithoutFiles({ children }: { children: ReactNode }) {
  return <ChatFileContext value={undefined}>{children}</ChatFileContext>;
}

interface LinkProps {
  target: string;
  title: string | undefined;
  children: ReactNode;
}

function MarkdownLink({ target, title, children }: LinkProps) {
  const { formatMessage } = useIntl();
  const files = useChatFiles();
  const isLocalDocument = useContext(LocalDocument);
  // Without the files of a chat no path is looked for. WithoutFiles relies on this: it empties the
  // context, so a code span inside a link stays code.
  const path = files && sanitizeOutputPath(target);
  if (path) {
    return (
      <InlineFileButton path={path}>
        <WithoutFiles>{children ?? baseName(path)}</WithoutFiles>
      </InlineFileButton>
    );
  }
  // The href, the message about a failure and both ways of opening work with this one result, not
  // with the target as written.
  const url = refuseUnsafeUrl(target);

  async function openOutside() {
    try {
      await desktopBridge.openExternal(url);
    } catch {
      await showMainMessageBox({
        type: 'error',
        title: formatMessage(markdownContentMessages.failedToOpenLink),
        message: formatMessage(markdownContentMessages.noApplicationFound),
        detail: url,
        buttons: ['OK'],
      });
    }
  }

  // The default is prevented in every case, so the anchor itself does not navigate. A web page
  // goes to the chat's own browser if there is one; else an absolute address opens outside, except
  // from a local document. For a relative address the click does nothing.
  function open(event: MouseEvent) {
    event.preventDefault();
    event.stopPropagation();
    const page = files && safeHttpUrl(url);
    if (page) files.browse(page);
    else if (!isLocalDocument && isAbsoluteUrl(url)) void openOutside();
  }

  return (
    <a href={url} title={title} target="_blank" rel="noopener noreferrer" onClick={open}>
      <WithoutFiles>{children}</WithoutFiles>
    </a>
  );
}

function MarkdownImage({ source, text }: { source: string; text: string }) {
  const files = useChatFiles();
  // The alternative text stands in for the picture, or a fixed word where there is none.
  if (useContext(LocalDocument)) return <span>{text || '图片'}</span>;
  const path = files && sanitizeOutputPath(source);
  if (path) return <InlineFileButton path={path}>{text || baseName(path)}</InlineFileButton>;
  // From the page's own address any other one leads into the file system, and on to other computers.
  const address = isAbsoluteUrl(source) ? refuseUnsafeUrl(source) : '';
  // An empty address becomes undefined, which leaves the attribute out; an empty src could make
  // the browser request the page itself.
  return <img src={address || undefined} alt={text} />;
}

/**
 * The limit is exclusive: code of 1,023 characters is still tried as a path, code of 1,024 is not.
 */
const LONGEST_PATH = 1_024;

/** Code within a line. The name of a file that the agent wrote opens the file. */
export function CodeSpan({ children: code }: { children: string }) {
  const files = useChatFiles();
  const path = files && code.length < LONGEST_PATH && sanitizeOutputPath(code);
  if (path) return <InlineFileButton path={path}>{baseName(path)}</InlineFileButton>;
  return (
    <code className="ov-inline-code" dir="ltr">
      {code}
    </code>
  );
}

/** The parts stand as children of their element, one by one: most elements then hold plain text. */
function draw(type: string, props: HTMLAttributes<HTMLElement> | null, tokens: readonly Token[]) {
  // Spread as separate arguments, the children need no keys.
  return createElement(type, props, ...drawInline(tokens));
}

const drawInline = (tokens: readonly Token[]): ReactNode[] => tokens.flatMap(drawPart);

function drawPart(given: Token): ReactNode | ReactNode[] {
  // For a token that known does not recognise there is no type to match, so the default branch
  // goes back to the given one and shows its raw text.
  const token = known(given);
  switch (token?.type) {
    case 'text':
      // React would show an entity letter by letter, so it is decoded here. Code spans below pass
      // their text on undecoded.
      return token.tokens ? drawInline(token.tokens) : decodeEntities(token.text);
    case 'escape':
      return token.text;
    case 'strong':
    case 'em':
    case 'del':
      return draw(token.type, null, token.tokens);
    case 'codespan':
      return <CodeSpan>{token.text}</CodeSpan>;
    case 'br':
      return <br />;
    case 'checkbox':
      return <input type="checkbox" checked={token.checked} disabled />;
    case 'math':
      return <Formula tex={token.tex} display={token.display} />;
    // The address of an autolink is used as it stands; entities are decoded in the others.
    case 'link':
      return (
        <MarkdownLink
          target={token.autolink ? token.href : decodeEntities(token.href)}
          title={token.title ?? undefined}
        >
          {createElement(Fragment, null, ...drawInline(token.tokens))}
        </MarkdownLink>
      );
    case 'image':
      return (
        <MarkdownImage source={decodeEntities(token.href)} text={decodeEntities(token.text)} />
      );
    default:
      // A line break is all that HTML may do, in the cells of a table.
      return /^<br\s*\/?>$/i.test(given.raw) ? <br /> : given.raw;
  }
}

/** The text that decides a direction: without code and formulas. */
function readableText(tokens: readonly Token[]): string {
  // Nested tokens are followed down to their text. From "**a** `b` c" comes "a", a space, nothing
  // for the code and " c".
  return tokens
    .map(known)
    .map((token) => {
      if (!token || token.type === 'codespan' || token.type === 'math') return '';
      if ('tokens' in token && token.tokens) return readableText(token.tokens);
      return 'text' in token && token.type !== 'image' ? token.text : '';
    })
    .join('');
}

/** The direction of a list entry or a quotation: that of its own paragraphs. */
function directionOf(blocks: readonly Token[], links: Links): TextDirection | undefined {
  // Lists and quotations nested inside count as empty, since each of them finds its own direction.
  const texts = blocks.map(known).map((token) => {
    const isOwn = token?.type === 'paragraph' || token?.type === 'text';
    return isOwn ? readableText(splitInline(token.text, links)) : '';
  });
  return detectTextDirection(texts.join(''));
}

function drawText(
  type: 'p' | 'td' | 'th' | 'h1' | 'h2' | 'h3' | 'h4' | 'h5' | 'h6',
  text: string,
  links: Links,
  style?: CSSProperties,
) {
  // Split once, for the direction as well as for the drawing.
  const tokens = splitInline(text, links);
  const props = { dir: detectTextDirection(readableText(tokens)), style };
  return draw(type, props, tokens);
}

/** A longer text is not squeezed into a narrow column: the table rather scrolls. */
const SHORT_CELL = 24;

/**
 * The length is that of the Markdown source, so the address of a link counts too. With 24
 * characters a cell has no minimum width, with 25 it has one of 160 px.
 */
function cellStyle({ text, align }: Tokens.TableCell): CSSProperties {
  return {
    ...(align && { textAlign: align }),
    ...(text.length > SHORT_CELL && { minWidth: 160 }),
  };
}

interface RowProps {
  as: 'td' | 'th';
  cells: readonly Tokens.TableCell[];
  links: Links;
}

/**
 * Cells are compared by their text and not as objects, so the finished rows of a growing table are
 * spared even if the lexer has made their cells anew.
 */
const Row = memo(
  function Row({ as, cells, links }: RowProps) {
    const drawn = cells.map((cell) => drawText(as, cell.text, links, cellStyle(cell)));
    return createElement('tr', null, ...drawn);
  },
  (before, after) =>
    before.links === after.links &&
    before.cells.length === after.cells.length &&
    before.cells.every((cell, index) => cell.text === after.cells[index]?.text),
);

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
  // The cheap comparisons of identity come first and the raw text last. Looseness is asked for
  // separately because an entry's own raw text need not show it.
  if (links !== after.links) return false;
  if (token === after.token) return true;
  const { type, raw } = after.token;
  return token.type === type && token.raw === raw && isLoose(token) === isLoose(after.token);
}

const ListEntry = memo(function ListEntry({ token: given, links }: BlockProps) {
  const token = known(given);
  if (token?.type !== 'list_item') return null;
  // React leaves an attribute out when it is undefined, so data-task stands on tasks alone.
  const props = { dir: directionOf(token.tokens, links), 'data-task': token.task || undefined };
  return createElement('li', props, ...drawBlocks(token.tokens, links));
}, readsTheSame);

const Block = memo(({ token, links }: BlockProps) => drawBlock(token, links), readsTheSame);

/**
 * Plain calls without the comparison that Block makes: blocks inside an entry or a quotation are
 * drawn again together with it.
 */
const drawBlocks = (tokens: readonly Token[], links: Links): ReactNode[] =>
  tokens.map((token) => drawBlock(token, links));

function drawBlock(given: Token, links: Links): ReactNode {
  const token = known(given);
  switch (token?.type) {
    case 'paragraph':
      return drawText('p', token.text, links);
    case 'text':
      // Text without a paragraph, as in a tight list, gets no element of its own.
      return createElement(Fragment, null, ...drawInline(splitInline(token.text, links)));
    case 'heading':
      // Depth 1 is index 0 and gives h1; a depth outside the list falls back to h6.
      return drawText(headings[token.depth - 1] ?? 'h6', token.text, links);
    case 'code':
      return <FencedCode language={languageOf(token)}>{token.text}</FencedCode>;
    case 'math':
      return <Formula tex={token.tex} display={token.display} isOpen={token.isOpen} />;
    case 'blockquote': {
      const props = { dir: directionOf(token.tokens, links) };
      return createElement('blockquote', props, ...drawBlocks(token.tokens, links));
    }
    case 'list': {
      // A growing list gains entries at its end, so an index keeps naming the same entry and the
      // memo can spare the earlier ones.
      const entries = token.items.map((item, index) => (
        <ListEntry key={index} token={item} links={links} />
      ));
      // Keeps the number the list begins with: one that starts with "3." counts on from 3.
      return token.ordered ? <ol start={Number(token.start)}>{entries}</ol> : <ul>{entries}</ul>;
    }
    case 'table':
      return (
        <div className="ov-table">
          <table>
            <thead>
              <Row as="th" cells={token.header} links={links} />
            </thead>
            <tbody>
              {token.rows.map((cells, index) => (
                <Row key={index} as="td" cells={cells} links={links} />
              ))}
            </tbody>
          </table>
        </div>
      );
    case 'hr':
      return <hr />;
    case 'checkbox':
      // The box of a task can stand among the blocks of its entry, yet is drawn like an inline
      // part.
      return drawPart(token);
    case 'space':
    case 'def':
      return null;
    default:
      // A block without a case of its own appears as its raw text and is not lost.
      return <p>{given.raw}</p>;
  }
}

const headings = ['h1', 'h2', 'h3', 'h4', 'h5', 'h6'] as const;

/** The first word behind the fence. */
const languageOf = ({ lang }: Tokens.Code) => /^[\w+#.-]+/.exec(lang ?? '')?.[0] ?? 'text';

interface SectionProps {
  section: MarkdownSection;
  links: Links;
  isLong: boolean;
}

/**
 * A block without "[" cannot refer to a link definition. It gets the constant noLinks, so that a
 * definition arriving later in the text changes nothing for its memo, while blocks with a bracket
 * are drawn again.
 */
const Section = memo(function Section({ section, links, isLong }: SectionProps) {
  return (
    <div data-long={isLong || undefined}>
      {section.blocks.map(({ key, token }) => (
        <Block key={key} token={token} links={token.raw.includes('[') ? links : noLinks} />
      ))}
    </div>
  );
});

const FIRST_SECTIONS = 4;
const MORE_SECTIONS = 2;

interface MarkdownContentProps {
  /** The Markdown text. */
  content: string;
  className?: string | undefined;
  /** A file of the workspace: it loads no images and opens nothing outside. */
  localDocument?: boolean;
  /** More of the text is on its way. */
  growing?: boolean;
}

/**
 * Formatted text. Nothing in it becomes markup: every element is built here. While the text grows,
 * only its last block is read and drawn again.
 */
export const MarkdownContent = memo(function MarkdownContent({
  content,
  className,
  localDocument = false,
  growing = false,
}: MarkdownContentProps) {
  // One reader for the life of the component: the initialiser runs at mounting, and later texts go
  // to the same object, which can build on what it has read.
  const [markdown] = useState(() => new GrowingMarkdown());
  const { sections, links } = useMemo(
    () => markdown.read(content, growing),
    [markdown, content, growing],
  );
  // The number of sections still held back. With 10 sections and 6 left, a chat shows the last
  // four, from index 6 on, and a document the first four.
  const left = useGradual(sections.length, FIRST_SECTIONS, MORE_SECTIONS);
  // A chat is read from its end, a document from its beginning.
  const shown = localDocument ? sections.slice(0, sections.length - left) : sections.slice(left);
  return (
    <LocalDocument value={localDocument}>
      <div className={classes('ov-markdown', className)}>
        {shown.map((section) => (
          <Section
            key={section.key}
            section={section}
            links={links}
            isLong={sections.length > FIRST_SECTIONS}
          />
        ))}
      </div>
    </LocalDocument>
  );
});
