/*
 * Shows the film documents as a list that can be searched, narrowed to a role and unfolded one
 * entry at a time. The library holds the query, the filter and the key of the open entry, and
 * derives the visible list from the first two. An entry keeps no state: a click reports its key,
 * or an empty string to close, and the new state comes back as a prop.
 */
import { ChevronRight } from 'lucide-react';
import { memo, type MouseEvent, useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import { MarkdownContent } from '../chat/markdown/MarkdownContent.tsx';
import { classes } from '../shell/classes.ts';
import { Input } from '../shell/ui/Input.tsx';
import { Select } from '../shell/ui/Select.tsx';
import { filmCrewRoles } from '../../shared/expertRoles.ts';
import { type FilmLibraryDocument, filmLibraryDocuments } from './documents.ts';
import './film.css';
import { findDocuments } from './librarySearch.ts';
import type { FilmRole } from '../../shared/filmRoles.ts';

/**
 * Stands for no filter in the select and is turned into undefined for the search, so no role may
 * have this value.
 */
const ANY_ROLE = 'any';

const roleOptions = [
  { value: ANY_ROLE, label: '全部岗位' },
  ...Object.entries(filmCrewRoles).map(([value, { name }]) => ({ value, label: name })),
];

/**
 * Serves both as the React key and as the mark of the open entry, so it must be unique across
 * collections; a path alone could occur in two of them.
 */
const keyOf = ({ repo, path }: FilmLibraryDocument) => `${repo}/${path}`;

interface EntryProps {
  document: FilmLibraryDocument;
  isOpen: boolean;
  /** Gets the key of the entry that is open now, or nothing. */
  setOpen: (key: string) => void;
}

/**
 * The state setter passed in keeps its identity, so when another entry is opened, those whose
 * document and `isOpen` stay the same need not render again.
 */
const Entry = memo(function Entry({ document, isOpen, setOpen }: EntryProps) {
  const { title, repo, revision, path, text } = document;

  function toggle({ currentTarget: header }: MouseEvent) {
    // The state is applied synchronously because the scrolling below needs the new layout: this
    // text has to be there, and closing another entry above moves this one up.
    flushSync(() => setOpen(isOpen ? '' : keyOf(document)));
    // This shows as much of the text as there is room for, but its beginning in any case.
    header.parentElement?.scrollIntoView({ block: 'nearest' });
    // Comes second so that it has the last word: if showing a long text has moved the header out
    // of view, this brings it back, and otherwise nothing moves.
    header.scrollIntoView({ block: 'nearest' });
  }

  return (
    <li className="border-t">
      <button
        type="button"
        aria-expanded={isOpen}
        className="-mx-2 flex min-h-10 w-[calc(100%+16px)] items-center gap-2 rounded-md px-2 py-2 text-left font-semibold hover:bg-background-secondary"
        onClick={toggle}
      >
        <span className="min-w-0 flex-1">{title}</span>
        <ChevronRight
          aria-hidden
          className={classes('size-3.5 shrink-0 text-text-tertiary', isOpen && 'rotate-90')}
        />
      </button>
      {isOpen && (
        <div className="pt-1 pb-4">
          <p className="mb-3 text-xs wrap-anywhere text-text-tertiary">
            {[repo, revision.slice(0, 8), path].join(' · ')}
          </p>
          <MarkdownContent plain content={text} className="ov-film-text" />
        </div>
      )}
    </li>
  );
});

interface FilmLibraryProps {
  /** Whose documents come first; a director sees those of every role. */
  role: FilmRole;
}

/** The documents on making short dramas: find one and read it. */
export function FilmLibrary({ role }: FilmLibraryProps) {
  // The role only sets the initial filter. After that the reader's choice counts, even if the prop
  // changes while the library stays mounted.
  const [filter, setFilter] = useState<string>(role === 'director' ? ANY_ROLE : role);
  const [query, setQuery] = useState('');
  // A single key means that at most one entry is open. Empty means none, which no document can
  // match, as its key contains a slash. Searching does not touch it, so a hidden entry is open
  // again when it returns.
  const [openKey, setOpenKey] = useState('');
  // Opening or closing an entry renders the library again, but does not repeat the search.
  const found = useMemo(
    () => findDocuments(query, filter === ANY_ROLE ? undefined : filter),
    [query, filter],
  );
  return (
    <section aria-label="影视创作知识库" className="grid grid-cols-1 gap-2 text-sm">
      <div className="flex flex-wrap gap-2">
        <Input
          type="search"
          aria-label="搜索影视资料"
          placeholder="搜索题材、镜头或案例"
          className="h-8 flex-1 basis-44 text-sm [&::-webkit-search-cancel-button]:grayscale"
          value={query}
          onChange={({ target }) => setQuery(target.value)}
        />
        <Select
          aria-label="筛选影视岗位"
          className="h-8 w-36 text-sm"
          options={roleOptions}
          value={filter}
          onValueChange={setFilter}
        />
      </div>
      <output className="text-xs text-text-secondary tabular-nums">
        {found.length} 篇资料 · 共 {filmLibraryDocuments.length} 篇
      </output>
      <ul>
        {found.map((document) => {
          const key = keyOf(document);
          return (
            <Entry key={key} document={document} isOpen={key === openKey} setOpen={setOpenKey} />
          );
        })}
      </ul>
    </section>
  );
}
