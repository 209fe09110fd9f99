/*
 * Lists the phone conversations in the sidebar and opens one by its route.
 * PhoneConversationsSection looks at the access first: with an account it mounts
 * PhoneConversationList, with only an issue it offers a button to try again, otherwise it draws
 * nothing. The list component creates one list store per mount, starts it in an effect and draws
 * what the store shows; refreshing and paging are calls on that store.
 */
import { ChevronDown, ChevronRight, RotateCw, Smartphone } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { moveByArrows } from '../../shell/ui/arrowKeys.ts';
import { Badge } from '../../shell/ui/Badge.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { keepFocusInRows } from '../../shell/ui/keepFocusInRows.ts';
import { createConversationList, type PhoneConversationItem } from './conversationList.ts';
import { refreshPhoneAccess, usePhoneChatAccess } from './phoneAccess.ts';
import type { PhoneChatAccount } from './phoneChat.ts';

/** What up and down go through. */
const ENTRIES = 'button:not([data-slot="icon-button"])';
const quietLine =
  'h-6 rounded-sm px-3 text-left text-xs text-text-secondary hover:text-text-primary';

function Row({ item }: { item: PhoneConversationItem }) {
  const navigate = useNavigate();
  // PhoneConversationRoute reads the id back from this path. The same string decides which row is
  // current, so the pathname must match it exactly.
  const path = `/phone/${item.conversationId}`;
  const isCurrent = useLocation().pathname === path;
  const title = item.title || '未命名会话';
  // A running answer goes before sharing: a shared conversation with an activeRunId shows only the
  // running badge.
  const badge = item.activeRunId ? '进行中' : item.sourceShareId ? '共享' : '';
  // The time in the tooltip is counted in seconds while Date takes milliseconds, so an updated of
  // 1 becomes 1000.
  return (
    <li>
      <button
        type="button"
        title={`${title} · ${new Date(item.updated * 1_000).toLocaleString('zh-CN')}`}
        aria-current={isCurrent ? 'page' : undefined}
        className={classes(
          'flex h-[30px] w-full items-center gap-2 rounded-md px-3 text-left',
          isCurrent ? 'bg-background-tertiary' : 'hover:bg-row-hover',
        )}
        onClick={() => void navigate(path)}
      >
        <span className="min-w-0 flex-1 truncate">{title}</span>
        {badge && <Badge>{badge}</Badge>}
      </button>
    </li>
  );
}

function PhoneConversationList({ account }: { account: PhoneChatAccount }) {
  // The initializer runs once per mount, so the store outlives each render. It stays bound to the
  // first account; the key set by the parent makes a new component for another one.
  const [list] = useState(() => createConversationList(account));
  // Folding hides the rows only. The store stays started, and the refresh button in the header
  // still works.
  const [isOpen, setOpen] = useState(true);
  // The error is shown only while items is empty, so a failed refresh does not cover rows that are
  // still there.
  const { items, hasMore, isLoading, error } = useStore(list.shown);
  // What start returns is the cleanup, which React runs when the section goes away.
  useEffect(() => list.start(), [list]);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- keys of its buttons
    <section
      ref={keepFocusInRows}
      aria-label="手机会话"
      className="px-2"
      onKeyDown={(event) => moveByArrows(event, ENTRIES)}
    >
      <header className="flex h-8 items-center justify-between pr-1 pl-3">
        <button
          type="button"
          aria-expanded={isOpen}
          className="flex min-h-6 items-center gap-1 rounded-sm text-xs text-text-secondary hover:text-text-primary"
          onClick={() => setOpen(!isOpen)}
        >
          <Chevron className="size-3" aria-hidden />
          手机会话
        </button>
        <IconButton size="sm" label="刷新手机会话" disabled={isLoading} onClick={list.refresh}>
          <RotateCw aria-hidden />
        </IconButton>
      </header>
      {isOpen && (
        <>
          <ul>
            {items.map((item) => (
              <Row key={item.conversationId} item={item} />
            ))}
          </ul>
          {items.length === 0 && (
            <output className="block px-3 py-1 text-xs text-pretty text-text-tertiary">
              {error || (isLoading ? '正在同步…' : '暂无手机会话')}
            </output>
          )}
          {hasMore && (
            <button
              type="button"
              disabled={isLoading}
              className={quietLine}
              onClick={list.showMore}
            >
              查看更多手机会话
            </button>
          )}
        </>
      )}
    </section>
  );
}

/** What the user has begun on the phone, above the sessions of this computer. */
export function PhoneConversationsSection() {
  const { access, issue } = usePhoneChatAccess();
  // Access goes before an issue: as long as it is there, the list stays even if an issue has come
  // up.
  if (access) {
    const { account } = access;
    return <PhoneConversationList key={JSON.stringify(account)} account={account} />;
  }
  // Neither access nor an issue means that the answer is still open, and the sidebar stays quiet
  // until then.
  if (!issue) return null;
  // The label depends on the wording of the issue: one that contains 登录 asks the user to log in,
  // any other offers to reconnect. The full text stands in the tooltip, and the click does the
  // same in both cases.
  return (
    <button
      type="button"
      title={issue}
      className={classes(quietLine, 'mx-2 mt-1 flex items-center gap-1.5')}
      onClick={refreshPhoneAccess}
    >
      <Smartphone className="size-3" aria-hidden />
      手机会话 · {issue.includes('登录') ? '请登录' : '重新连接'}
    </button>
  );
}
