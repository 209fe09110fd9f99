/*
 * Draws the search bar and leaves the searching to its owner. Typing and the case button lead to
 * `onSearch` after a short pause; the owner hands the count back as `searchResults`, and only then
 * do the keys and arrow buttons step through matches. All searches share one timer, so a newer one
 * replaces the one that waits. Closing starts the exit style first and tells the owner a moment
 * later.
 */
import { ArrowDown, ArrowUp, Search, X } from 'lucide-react';
import {
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import { classes } from '../classes.ts';
import { defineMessages, useIntl } from '../i18n.ts';
import { isComposing } from '../ui/keys.ts';
import './find.css';

const searchBarMessages = defineMessages({
  placeholder: { id: 'searchBar.placeholder', defaultMessage: 'Search conversation...' },
  caseSensitive: { id: 'searchBar.caseSensitive', defaultMessage: 'Case Sensitive' },
  previous: { id: 'searchBar.previous', defaultMessage: 'Previous ({shortcut})' },
  next: { id: 'searchBar.next', defaultMessage: 'Next ({shortcut})' },
  close: { id: 'searchBar.close', defaultMessage: 'Close ({shortcut})' },
});

const TYPING_PAUSE_MS = 200;
/**
 * The owner hears of the closing only after this time, so the bar is still there to show its exit
 * style.
 */
const CLOSING_MS = 150;
const SHORTEST_TERM = 2;

export interface FindResults {
  /** Counts from 1. */
  readonly currentIndex: number;
  /**
   * Zero is treated like no results: no figures are shown and stepping does nothing.
   */
  readonly count: number;
}

export interface SearchBarProps {
  onSearch: (term: string, isCaseSensitive: boolean) => void;
  onClose: () => void;
  onNavigate?: ((direction: 'next' | 'prev') => void) | undefined;
  searchResults?: FindResults | undefined;
  inputRef: RefObject<HTMLInputElement | null>;
  /** Read once: a bar for another term needs a new key. */
  initialSearchTerm?: string;
  placeholder?: string | undefined;
  showCaseSensitive?: boolean;
  showNavigation?: boolean;
}

const control =
  'grid size-7 shrink-0 place-items-center rounded-md text-text-inverse/80 hover:bg-text-inverse/15 hover:text-text-inverse';

export function SearchBar({
  onSearch,
  onClose,
  onNavigate,
  searchResults,
  inputRef,
  initialSearchTerm = '',
  placeholder,
  showCaseSensitive = true,
  showNavigation = true,
}: SearchBarProps) {
  const { formatMessage } = useIntl();
  const [term, setTerm] = useState(initialSearchTerm);
  const [isCaseSensitive, setCaseSensitive] = useState(false);
  const [isClosing, setIsClosing] = useState(false);
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined);

  // Only the last of several quick changes is searched. For `net` typed quickly, `n` sends an
  // empty term at once, `ne` starts the timer, and `net` starts it anew, so one search for `net`
  // follows 200 ms after the last letter.
  const searchSoon = (text: string, caseSensitive: boolean) => {
    clearTimeout(pause.current);
    // The empty term goes out without a pause, so that the owner can drop old matches at once. The
    // timer is cleared before, or a longer term still waiting would bring them back.
    if (text.length < SHORTEST_TERM) return onSearch('', caseSensitive);
    pause.current = setTimeout(() => onSearch(text, caseSensitive), TYPING_PAUSE_MS);
  };
  // As an effect event it may read the props while the effect below still runs for the mount
  // alone. Without an initial term it only takes the focus and sends nothing.
  const start = useEffectEvent(() => {
    inputRef.current?.focus();
    if (initialSearchTerm) searchSoon(initialSearchTerm, false);
  });
  useEffect(() => {
    start();
    // A bar that is gone must not start the search that was still waiting.
    return () => clearTimeout(pause.current);
  }, []);

  // An emptied field hides the old figures right away, even before the owner has taken its results
  // back.
  const results = term && searchResults?.count ? searchResults : undefined;
  const step = (direction: 'next' | 'prev') => {
    if (!results) return;
    // A click on an arrow button takes the focus; it goes back to the field so that typing and the
    // keys work on.
    inputRef.current?.focus();
    onNavigate?.(direction);
  };
  const close = () => {
    // Otherwise a search could still start while the bar is on its way out.
    clearTimeout(pause.current);
    setIsClosing(true);
    setTimeout(onClose, CLOSING_MS);
  };
  const keys: Readonly<Record<string, () => void>> = {
    ArrowUp: () => step('prev'),
    ArrowDown: () => step('next'),
    Enter: () => step('next'),
    Escape: close,
  };
  const handleKey = (event: KeyboardEvent) => {
    // While an input method composes, Enter and the arrows belong to it. Keys without an entry
    // here go on to the field untouched.
    const act = isComposing(event) ? undefined : keys[event.key];
    if (!act) return;
    // ArrowUp and ArrowDown would also move the caret in the field, and an Escape that went on
    // could reach handlers around the bar.
    event.preventDefault();
    event.stopPropagation();
    act();
  };
  const steps = [
    { direction: 'prev', label: searchBarMessages.previous, shortcut: '↑', icon: ArrowUp },
    { direction: 'next', label: searchBarMessages.next, shortcut: '↓ or Enter', icon: ArrowDown },
  ] as const;
  const closeLabel = formatMessage(searchBarMessages.close, { shortcut: 'Esc' });
  return (
    <search
      className={classes(
        'search-bar sticky top-0 z-10 flex items-center overflow-hidden',
        isClosing ? 'search-bar-exit' : 'search-bar-enter',
      )}
    >
      <div className="mx-auto flex h-11 w-full max-w-[760px] items-center gap-1 rounded-lg bg-background-inverse pr-2 pl-3 text-text-inverse shadow-md">
        <Search aria-hidden className="size-4 shrink-0" strokeWidth={1.75} />
        <input
          ref={inputRef}
          id="search-input"
          type="text"
          value={term}
          placeholder={placeholder ?? formatMessage(searchBarMessages.placeholder)}
          aria-label={placeholder ?? formatMessage(searchBarMessages.placeholder)}
          className="h-9 min-w-0 flex-1 bg-transparent px-2 text-md outline-none placeholder:text-text-inverse/60 focus-visible:shadow-none"
          onChange={({ target }) => {
            setTerm(target.value);
            // Takes the text from the event, since `term` holds the former text until the next
            // render.
            searchSoon(target.value, isCaseSensitive);
          }}
          onKeyDown={handleKey}
        />
        {showNavigation && results && (
          <output className="px-1 text-xs tabular-nums">
            {results.currentIndex}/{results.count}
          </output>
        )}
        {showCaseSensitive && (
          <button
            type="button"
            aria-pressed={isCaseSensitive}
            aria-label={formatMessage(searchBarMessages.caseSensitive)}
            title={formatMessage(searchBarMessages.caseSensitive)}
            className={classes(control, 'text-xs', isCaseSensitive && 'bg-text-inverse/20')}
            onClick={() => {
              setCaseSensitive(!isCaseSensitive);
              // Passes the new value itself: `isCaseSensitive` is still the old one in this
              // render.
              if (term) searchSoon(term, !isCaseSensitive);
              inputRef.current?.focus();
            }}
          >
            Aa
          </button>
        )}
        {showNavigation &&
          steps.map(({ direction, label, shortcut, icon: Icon }) => {
            const text = formatMessage(label, { shortcut });
            return (
              <button
                key={direction}
                type="button"
                aria-label={text}
                title={text}
                className={classes(control, !results && 'opacity-30')}
                onClick={() => step(direction)}
              >
                <Icon aria-hidden className="size-4" strokeWidth={1.75} />
              </button>
            );
          })}
        <button
          type="button"
          aria-label={closeLabel}
          title={closeLabel}
          className={control}
          onClick={close}
        >
          <X aria-hidden className="size-4" strokeWidth={1.75} />
        </button>
      </div>
    </search>
  );
}
