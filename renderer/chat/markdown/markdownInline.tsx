import {
  createContext,
  createElement,
  type CSSProperties,
  Fragment,
  type HTMLAttributes,
  type MouseEvent,
  type ReactNode,
  useContext,
  useEffect,
  useId,
  useRef,
  useState,
} from 'react';
import type { Token } from 'marked';
import { desktopBridge } from '../../agent/bridge.ts';
import { baseName, safeHttpUrl, sanitizeOutputPath } from '../../agent/paths.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { useIsNear } from '../../lib/useIsNear.ts';
import { showMainMessageBox } from '../../shell/dialogs/messageBox.ts';
import { ChatFileContext, type ChatFiles, useChatFiles } from '../../shell/files/chatFiles.ts';
import { decodeEntities } from './entities.ts';
import { measureFile } from '../files/deliveries.ts';
import { FileTypeIcon } from '../../shell/files/FileTypeIcon.tsx';
import { Formula } from './Formula.tsx';
import { isAbsoluteUrl, refuseUnsafeUrl } from './links.ts';
import { known, type Reading, splitInline } from './markdownText.ts';
import { RemotePicture } from './RemotePicture.tsx';
import { detectTextDirection } from '../../shell/texts/textDirection.ts';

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
export const LocalDocument = createContext(false);

interface InlineFileButtonProps {
  path: string;
  hasIcon?: boolean;
  children: ReactNode;
}

function InlineFileButton({ path, hasIcon = true, children }: InlineFileButtonProps) {
  const files = useChatFiles();
  return (
    <button
      type="button"
      className="ov-inline-file"
      data-chat-file={path}
      title={path}
      onClick={(event) => {
        event.stopPropagation();
        files?.open(path);
      }}
    >
      {hasIcon && <FileTypeIcon name={path} className="size-4" />}
      <span>{children}</span>
    </button>
  );
}

/** The box of a task is named by all that stands in its entry. */
function TaskBox({ isDone }: { isDone: boolean }) {
  const box = useRef<HTMLInputElement>(null);
  const id = useId();
  useEffect(() => {
    box.current?.closest('li')?.setAttribute('id', id);
  }, [id]);
  return <input ref={box} type="checkbox" aria-labelledby={id} checked={isDone} disabled />;
}

/** No name of a file becomes a button in here, as inside a link or another file's button. */
export function WithoutFiles({ children }: { children: ReactNode }) {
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
  const path = files && sanitizeOutputPath(target);
  if (path) {
    return (
      <InlineFileButton path={path}>
        <WithoutFiles>{children ?? baseName(path)}</WithoutFiles>
      </InlineFileButton>
    );
  }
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
  if (useContext(LocalDocument)) return <span>{text || '图片'}</span>;
  const path = files && sanitizeOutputPath(source);
  if (path) return <InlineFileButton path={path}>{text || baseName(path)}</InlineFileButton>;
  // From the page's own address any other one leads into the file system, and on to other computers.
  const address = isAbsoluteUrl(source) ? refuseUnsafeUrl(source) : '';
  return address ? (
    <RemotePicture key={address} address={address} text={text} />
  ) : (
    <img alt={text} />
  );
}

const LONGEST_PATH = 1_024;

interface PossibleFileProps {
  code: string;
  path: string;
  files: ChatFiles;
}

/** Most code that looks like a path is a command or the name of a program. */
function PossibleFile({ code, path, files }: PossibleFileProps) {
  const { root = '', findWritten } = files;
  const [watch, isNear] = useIsNear();
  const written = findWritten?.(path);
  const [isThere, setThere] = useState(false);
  useEffect(() => {
    if (!isNear || written !== undefined) return;
    let isWanted = true;
    void measureFile(root, path).then((size) => {
      if (isWanted && typeof size === 'number') setThere(true);
    });
    return () => {
      isWanted = false;
    };
  }, [isNear, written, root, path]);
  const file = written ?? (isThere ? path : undefined);
  return (
    <code ref={watch} className="ov-inline-code" dir="ltr">
      {file === undefined ? (
        code
      ) : (
        <InlineFileButton path={file} hasIcon={false}>
          {code}
        </InlineFileButton>
      )}
    </code>
  );
}

/** Code within a line stands there word for word. The whole name of a file opens the file. */
function CodeSpan({ children: code }: { children: string }) {
  const files = useChatFiles();
  const path = files && code.length < LONGEST_PATH && sanitizeOutputPath(code);
  if (path) return <PossibleFile key={path} code={code} path={path} files={files} />;
  return (
    <code className="ov-inline-code" dir="ltr">
      {code}
    </code>
  );
}

/** The parts stand as children of their element, one by one: most elements then hold plain text. */
function draw(type: string, props: HTMLAttributes<HTMLElement> | null, tokens: readonly Token[]) {
  return createElement(type, props, ...drawInline(tokens));
}

export const drawInline = (tokens: readonly Token[]): ReactNode[] => tokens.flatMap(drawPart);

export function drawPart(given: Token): ReactNode | ReactNode[] {
  const token = known(given);
  switch (token?.type) {
    case 'text':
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
      return <TaskBox isDone={token.checked} />;
    case 'math':
      return <Formula tex={token.tex} display={token.display} />;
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
export function readableText(tokens: readonly Token[]): string {
  return tokens
    .map(known)
    .map((token) => {
      if (!token || token.type === 'codespan' || token.type === 'math') return '';
      if ('tokens' in token && token.tokens) return readableText(token.tokens);
      return 'text' in token && token.type !== 'image' ? token.text : '';
    })
    .join('');
}

/** An element that holds only text, in the direction of that text. */
export function drawText(
  type: 'p' | 'td' | 'th' | 'h1' | 'h2' | 'h3' | 'h4' | 'h5' | 'h6',
  text: string,
  reading: Reading,
  style?: CSSProperties,
) {
  const tokens = splitInline(text, reading);
  const props = { dir: detectTextDirection(readableText(tokens)), style };
  return draw(type, props, tokens);
}
