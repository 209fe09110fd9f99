/*
 * Wraps a screen's content in a container and shows a find bar ahead of it once the menu asks for
 * one. A term from the bar goes to `search`, which tells `onSearch` and then, unless the screen
 * only filters, has a highlighter mark the matches in the container. Their count comes back as
 * `ownResults`, which the bar shows and `step` walks through; a screen can put its own
 * `searchResults` and `onNavigate` in their place. Refs hold what must last between renders
 * without causing one: highlighter, timer, last search and the element to focus afterwards.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { classes } from '../classes.ts';
import { readSelectedText } from '../files/selectedText.ts';
import { isDialogOpen } from '../ui/openDialogs.ts';
import { type FindResults, SearchBar, type SearchBarProps } from './SearchBar.tsx';
import { isStillGrowing, SearchHighlighter } from './searchHighlighter.ts';

/** A screen that filters its own list needs a moment to draw it. */
const DRAWING_MS = 150;

interface SearchViewProps extends Pick<
  SearchBarProps,
  'onNavigate' | 'searchResults' | 'placeholder' | 'showCaseSensitive' | 'showNavigation'
> {
  className?: string;
  children: ReactNode;
  /** Hears every search; an empty term when the bar closes. */
  onSearch?: ((term: string, isCaseSensitive: boolean) => void) | undefined;
  /** False for a screen that only filters. */
  highlightMatches?: boolean;
}

/**
 * The bar counts from one. No matches give undefined, so `step` returns early and never divides by
 * a count of zero.
 */
const resultsOf = (count: number): FindResults | undefined =>
  count > 0 ? { currentIndex: 1, count } : undefined;

export function SearchView({
  className,
  children,
  onSearch,
  onNavigate,
  searchResults,
  placeholder,
  showCaseSensitive = true,
  showNavigation = true,
  highlightMatches = true,
}: SearchViewProps) {
  const [isOpen, setIsOpen] = useState(false);
  const [initialTerm, setInitialTerm] = useState({ text: '', key: 0 });
  const [ownResults, setOwnResults] = useState<FindResults>();
  const container = useRef<HTMLDivElement>(null);
  const input = useRef<HTMLInputElement>(null);
  const highlighter = useRef<SearchHighlighter>(undefined);
  const lastSearch = useRef({ term: '', isCaseSensitive: false });
  const marking = useRef<ReturnType<typeof setTimeout>>(undefined);
  const opener = useRef<Element>(null);

  // Puts itself off for as long as the container is still growing. The highlighter is made at the
  // first marking and kept for later terms, since it also watches the content and reports new
  // counts.
  const mark = (term: string, isCaseSensitive: boolean) => {
    if (!container.current) return;
    if (isStillGrowing(container.current)) {
      // The first match may be yet to come, and marks make drawing slow.
      marking.current = setTimeout(() => mark(term, isCaseSensitive), DRAWING_MS);
      return;
    }
    highlighter.current ??= new SearchHighlighter(container.current, (count) =>
      setOwnResults(resultsOf(count)),
    );
    setOwnResults(resultsOf(highlighter.current.highlight(term, isCaseSensitive)));
    // `highlight` has made the first match current without scrolling; this call brings it into
    // view.
    highlighter.current.setCurrentMatch(0);
  };
  const search = (term: string, isCaseSensitive: boolean) => {
    // Compared before the ref is overwritten. A new term gives the screen time to filter its list,
    // while a mere change of case sensitivity is marked at once.
    const isNewTerm = term !== lastSearch.current.term;
    lastSearch.current = { term, isCaseSensitive };
    // Otherwise an earlier term still waiting for its turn would be marked over this one.
    clearTimeout(marking.current);
    onSearch?.(term, isCaseSensitive);
    if (!highlightMatches) return;
    if (!term) {
      highlighter.current?.clearHighlights();
      setOwnResults(undefined);
    } else if (isNewTerm) {
      marking.current = setTimeout(() => mark(term, isCaseSensitive), DRAWING_MS);
    } else {
      mark(term, isCaseSensitive);
    }
  };
  const step = (direction: 'next' | 'prev') => {
    if (onNavigate) return onNavigate(direction);
    if (!ownResults) return;
    const { currentIndex, count } = ownResults;
    // `currentIndex` counts from one, `index` from zero. With 5 matches, `prev` at 1 gives (0 + 4)
    // % 5 = 4, shown as 5; `next` at 5 gives (4 + 1) % 5 = 0, shown as 1.
    const index = (currentIndex - 1 + (direction === 'next' ? 1 : count - 1)) % count;
    setOwnResults({ currentIndex: index + 1, count });
    highlighter.current?.setCurrentMatch(index);
  };
  // The marks live in a registry that the whole page shares, so they have to be taken out by hand,
  // both on closing and on unmounting.
  const forget = () => {
    clearTimeout(marking.current);
    highlighter.current?.destroy();
    highlighter.current = undefined;
    lastSearch.current = { term: '', isCaseSensitive: false };
  };
  const close = () => {
    forget();
    setIsOpen(false);
    setInitialTerm({ text: '', key: 0 });
    setOwnResults(undefined);
    onSearch?.('', false);
    if (opener.current instanceof HTMLElement) opener.current.focus();
  };

  const open = () => {
    if (isOpen) {
      input.current?.focus();
      input.current?.select();
      return;
    }
    // Noted before the bar is drawn, so that `close` can give the focus back.
    opener.current = document.activeElement;
    setIsOpen(true);
  };
  const takeSelection = () => {
    const text = readSelectedText().trim();
    // The new key makes React mount a fresh bar with this text. While the bar is closed, the text
    // waits for the next `find`.
    if (text) setInitialTerm({ text, key: initialTerm.key + 1 });
  };
  const commands = {
    find: open,
    next: () => isOpen && step('next'),
    previous: () => isOpen && step('prev'),
    selection: takeSelection,
  };
  /** Other chats stay in the window while they are hidden, and a dialog may cover the one shown. */
  const isInReach = () => container.current?.checkVisibility() && !isDialogOpen();
  // The listeners are registered once, yet each command sees the state of the latest render.
  const run = useEffectEvent((command: keyof typeof commands) => {
    if (isInReach()) commands[command]();
  });

  useEffect(() => {
    // The menu answers the keys for finding, which the user may have changed.
    const removers = [
      desktopBridge.on('find-command', () => run('find')),
      desktopBridge.on('find-next', () => run('next')),
      desktopBridge.on('find-previous', () => run('previous')),
      desktopBridge.on('use-selection-find', () => run('selection')),
    ];
    return () => removers.forEach((remove) => remove());
  }, []);
  // The `forget` of the first render will do, as it touches nothing but refs.
  useEffect(() => forget, []);

  return (
    <div ref={container} className={classes('search-container', className)}>
      {isOpen && (
        <SearchBar
          key={initialTerm.key}
          onSearch={search}
          onClose={close}
          onNavigate={step}
          searchResults={searchResults ?? ownResults}
          inputRef={input}
          initialSearchTerm={initialTerm.text}
          placeholder={placeholder}
          showCaseSensitive={showCaseSensitive}
          showNavigation={showNavigation}
        />
      )}
      {children}
    </div>
  );
}
