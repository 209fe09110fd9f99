/*
 * Shows web sources as a row of buttons, each with a coloured square that holds the first
 * character of the host. A click opens the page through the chat's files when that context exists,
 * and otherwise through the desktop bridge.
 */
import { desktopBridge } from '../../agent/bridge.ts';
import { useChatFiles } from '../../shell/files/chatFiles.ts';
import type { WebSource } from './webTools.ts';

/** White text reads well on each. */
const sourceChipColours = [
  '#1c60a6',
  '#146d48',
  '#875306',
  '#a63009',
  '#6b4fa3',
  '#0f6b74',
  '#9c2f5f',
  '#48505d',
];

/**
 * Derives the colour from the characters, so a host keeps its colour wherever it appears. For
 * `a.b` the index goes 1, 5, 5, which picks the sixth colour. Adding or reordering colours changes
 * what hosts get.
 */
function colourOf(host: string): string | undefined {
  let index = 0;
  for (const character of host) {
    index = (index * 31 + character.charCodeAt(0)) % sourceChipColours.length;
  }
  return sourceChipColours[index];
}

/**
 * An empty host still gets a square: the first colour with a space in it, as code point 32 stands
 * in for the absent character.
 */
export function WebSourceChips({ sources }: { sources: readonly WebSource[] }) {
  const files = useChatFiles();
  const open = (url: string) => (files ? files.browse(url) : void desktopBridge.openExternal(url));
  return (
    <fieldset aria-label="来源网页" className="flex min-w-0 flex-wrap gap-1.5 py-1">
      {sources.map(({ url, title, host }) => (
        <button
          key={url}
          type="button"
          data-chat-url={url}
          title={`${title}\n${url}`}
          aria-label={`打开网页 ${title} · ${host}`}
          className="inline-flex h-[26px] max-w-56 min-w-0 items-center gap-1.5 rounded-md border bg-background-primary pr-2 pl-1 text-xs text-text-primary transition-colors duration-[120ms] hover:bg-background-secondary"
          onClick={() => open(url)}
        >
          <span
            aria-hidden
            style={{ background: colourOf(host) }}
            className="grid size-[18px] shrink-0 place-items-center rounded-sm text-[11px] leading-none text-white"
          >
            {String.fromCodePoint(host.codePointAt(0) ?? 32).toUpperCase()}
          </span>
          <span className="truncate">{title}</span>
        </button>
      ))}
    </fieldset>
  );
}
