/*
 * Draws a block of code with a bar that names its language, wraps its lines and copies it. The
 * code appears at once without colours; `useColours` asks a client for them and draws again when
 * they arrive. Code and colours are both split into chunks and matched by index, so the two splits
 * must agree. Chunks are memoised, which keeps code that streams in from being drawn anew from its
 * start.
 */
import { Check, CodeXml, Copy, WrapText } from 'lucide-react';
import { memo, useEffect, useState } from 'react';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { type CodeColours, createColourClient, knownColours } from './codeColours.ts';
import { readRuns, splitCode } from './codeRuns.ts';
import './markdown.css';
import { useCopied } from '../useCopied.ts';

const markdownContentMessages = defineMessages({
  copyCode: { id: 'markdownContent.copyCode', defaultMessage: 'Copy code' },
  wrapCode: { id: 'markdownContent.wrapCode', defaultMessage: 'Wrap lines' },
  plainText: { id: 'markdownContent.plainText', defaultMessage: 'Plain text' },
});

/**
 * A Map, because the language is any word from the text: `constructor` finds nothing here, where a
 * plain object would return an inherited member.
 */
const codeLanguageLabels: ReadonlyMap<string, string> = new Map(
  Object.entries({
    json: 'JSON',
    jsonc: 'JSONC',
    js: 'JavaScript',
    javascript: 'JavaScript',
    ts: 'TypeScript',
    typescript: 'TypeScript',
    tsx: 'TSX',
    jsx: 'JSX',
    html: 'HTML',
    css: 'CSS',
    yaml: 'YAML',
    yml: 'YAML',
    python: 'Python',
    sql: 'SQL',
    cpp: 'C++',
    csharp: 'C#',
    bash: 'Bash',
    shell: 'Shell',
    powershell: 'PowerShell',
    markdown: 'Markdown',
  }),
);
const plainLanguages = new Set(['text', 'txt', 'plaintext', 'plain', 'none']);

function useColours(language: string, code: string): CodeColours | undefined {
  // Begins with what `knownColours` has for this code, so the first drawing may be coloured
  // already.
  const [colours, setColours] = useState(() => knownColours({ language, code }));
  // Made once for the life of the block; it delivers colours straight into the state.
  const [client] = useState(() => createColourClient(setColours));
  const isPlain = plainLanguages.has(language);
  const isDone = colours?.code === code && colours.language === language;
  // Asks again whenever the code or language changes, unless the language is plain or the colours
  // at hand fit exactly.
  useEffect(() => {
    if (!isPlain && !isDone) client.ask({ language, code });
  }, [client, language, code, isPlain, isDone]);
  // Returns `close` itself as the cleanup, so the client is closed when the block goes away.
  useEffect(() => client.close, [client]);
  // Colours of a shorter, earlier state still serve while code grows: those for `const a` are used
  // for `const a = 1`. If the beginning has changed, they would cover the wrong letters and are
  // dropped.
  return colours?.language === language && code.startsWith(colours.code) ? colours : undefined;
}

interface CodeChunkProps {
  text: string;
  colours: string | undefined;
}

/**
 * Cuts the text into runs by their lengths. With lengths 2, 1 and 2, `ab cd ef` gives `ab`, a
 * blank and `cd`. Both props are strings, so memo compares them by content.
 */
const CodeChunk = memo(function CodeChunk({ text, colours }: CodeChunkProps) {
  if (!colours) return text;
  let end = 0;
  const runs = readRuns(colours).map(({ length, className }) => {
    const start = end;
    end += length;
    const piece = text.slice(start, end);
    return className ? (
      <span key={start} className={className}>
        {piece}
      </span>
    ) : (
      piece
    );
  });
  // What lies behind the last run has no colours yet and is added plain, ` ef` in the example;
  // without it newly arrived code would be missing.
  return [...runs, text.slice(end)];
});

interface FencedCodeProps {
  language: string;
  /** The code without its last line break. */
  children: string;
}

export const FencedCode = memo(function FencedCode({ language, children: code }: FencedCodeProps) {
  const { formatMessage } = useIntl();
  const [isWrapped, setWrapped] = useState(false);
  const [isCopied, showCopied] = useCopied();
  // Lower case serves the lookups, so `TS` is found as `ts`. An unknown language is shown as it
  // was written.
  const name = language.toLowerCase();
  const colours = useColours(name, code);

  async function copy() {
    try {
      await navigator.clipboard.writeText(code);
      showCopied();
    } catch (error) {
      console.error('Failed to copy text:', error);
    }
  }

  return (
    <div className="ov-code" dir="ltr">
      <div className="ov-code-bar">
        <CodeXml aria-hidden className="size-3.5" />
        <span className="min-w-0 flex-1 truncate">
          {plainLanguages.has(name)
            ? formatMessage(markdownContentMessages.plainText)
            : (codeLanguageLabels.get(name) ?? language)}
        </span>
        <IconButton
          size="sm"
          label={formatMessage(markdownContentMessages.wrapCode)}
          aria-pressed={isWrapped}
          onClick={() => setWrapped(!isWrapped)}
        >
          <WrapText aria-hidden />
        </IconButton>
        <IconButton
          size="sm"
          label={formatMessage(markdownContentMessages.copyCode)}
          onClick={() => void copy()}
        >
          {isCopied ? <Check aria-hidden /> : <Copy aria-hidden />}
        </IconButton>
      </div>
      <pre data-wrapped={isWrapped || undefined}>
        <code>
          {splitCode(code).map((text, index) => (
            <span key={index}>
              <CodeChunk text={text} colours={colours?.chunks[index]} />
            </span>
          ))}
        </code>
      </pre>
    </div>
  );
});
