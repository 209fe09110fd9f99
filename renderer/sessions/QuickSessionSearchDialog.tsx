import { Search } from 'lucide-react';
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import type { SessionListItem } from '../agent/session/sessions.ts';
import { pairSessionPath } from '../agent/views.ts';
import { moveByArrows } from '../shell/ui/arrowKeys.ts';
import { isComposing, isEnter } from '../shell/ui/keys.ts';
import { useStore } from '../lib/store.ts';
import { Button } from '../shell/ui/Button.tsx';
import { Dialog, DialogContent, DialogTitle } from '../shell/ui/Dialog.tsx';
import { Input } from '../shell/ui/Input.tsx';
import { SessionSearch } from './sessionSearch.ts';
import { projectOf } from './sidebarGroups.ts';
import { useSidebarState } from './sidebarState.ts';

/** Up and down go through these. */
const ENTRIES = 'input, li > button';

/** Finds a session by its name or by what was said in it, and opens it. */
export function QuickSessionSearchDialog({ close }: { close: () => void }) {
  const [query, setQuery] = useState('');
  const [search] = useState(() => new SessionSearch());
  const { sessions, progress } = useStore(search.found);
  const navigate = useNavigate();
  const sidebar = useSidebarState();
  const hasOpened = useRef(false);
  useEffect(() => {
    search.start('');
    return () => search.stop();
  }, [search]);
  const open = ({ id }: SessionListItem) => {
    hasOpened.current = true;
    close();
    void navigate(pairSessionPath(id));
  };
  const readOn = ({ currentTarget }: MouseEvent) => {
    // The button goes: the keyboard waits where the list will go on.
    const entries = currentTarget
      .closest('[role="dialog"]')
      ?.querySelectorAll<HTMLElement>(ENTRIES);
    entries?.[entries.length - 1]?.focus();
    search.readOn();
  };
  const status = progress === 'searching' ? '正在搜索…' : '没有匹配的会话';
  const isDone = progress === 'more' || progress === 'all';

  return (
    <Dialog
      open
      onOpenChange={(_, { event }) => {
        if (!(event instanceof KeyboardEvent && isComposing(event))) close();
      }}
    >
      <DialogContent
        className="gap-3 p-5"
        // Where no graphics card helps, a blur makes each new result wait for a slow frame.
        overlayClassName="backdrop-blur-none"
        // The conversation takes the focus itself.
        finalFocus={() => !hasOpened.current}
        onKeyDown={(event) => moveByArrows(event, ENTRIES)}
      >
        <DialogTitle>搜索会话</DialogTitle>
        <div className="relative">
          <Search
            className="absolute top-2.5 left-3 size-4 text-text-secondary"
            strokeWidth={1.75}
            aria-hidden
          />
          <Input
            aria-label="搜索会话"
            placeholder="输入关键词搜索历史会话"
            className="pl-9"
            value={query}
            onChange={(event) => {
              setQuery(event.target.value);
              search.start(event.target.value);
            }}
            onKeyDown={(event) => {
              const [first] = sessions;
              if (!isEnter(event) || progress === 'searching' || !first) return;
              // The key would also press the button that gets the focus back.
              event.preventDefault();
              open(first);
            }}
          />
        </div>
        <div className="-mx-3 h-[min(50vh,400px)] overflow-y-auto px-1 py-0.5 text-sm">
          <ul>
            {sessions.map((session) => (
              <li key={session.id}>
                <button
                  type="button"
                  className="block w-full rounded-md px-2 py-1.5 text-left hover:bg-background-secondary"
                  onClick={() => open(session)}
                >
                  <span className="block truncate">{session.name || '未命名会话'}</span>
                  <small className="block truncate text-xs text-text-tertiary">
                    {projectOf(session, sidebar)}
                  </small>
                </button>
              </li>
            ))}
          </ul>
          {progress === 'failed' && (
            <Button variant="outline" size="sm" className="w-full" onClick={readOn}>
              搜索失败，点击重试
            </Button>
          )}
          {progress === 'more' && sessions.length > 0 && (
            <Button variant="ghost" size="sm" className="w-full" onClick={readOn}>
              加载更多
            </Button>
          )}
          {(progress === 'searching' || (isDone && sessions.length === 0)) && (
            <output className="block px-2 py-2 text-text-tertiary">{status}</output>
          )}
        </div>
      </DialogContent>
    </Dialog>
  );
}
