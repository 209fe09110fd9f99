import { ContactRound, GitCompareArrows, Globe, X } from 'lucide-react';
import { use, useEffect, useRef } from 'react';
import { FileName } from '../../shell/files/FileName.tsx';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { FileTypeIcon } from '../../shell/files/FileTypeIcon.tsx';
import { kindIcons } from '../../shell/kindIcons.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { AgentAvatar } from '../../team/AgentAvatar.tsx';
import { EmployeePortrait } from '../../team/EmployeePortrait.tsx';
import { DelegationContext, TeamContext } from '../delegation.ts';
import { keepingFocus } from '../keepFocus.ts';
import type { Workspace } from '../workspace.ts';
import {
  ACCOUNTS_TAB,
  isFileTab,
  REVIEW_TAB,
  tabLabel,
  tabTooltip,
  TEAM_TAB,
  type WorkspaceTab,
} from './workspaceTabs.ts';

const icons: Record<string, typeof Globe> = {
  [REVIEW_TAB]: GitCompareArrows,
  [TEAM_TAB]: kindIcons.team,
  [ACCOUNTS_TAB]: ContactRound,
};

function TabIcon({ tab, label }: { tab: WorkspaceTab; label: string }) {
  const lead = use(TeamContext)?.lead;
  if (tab.agent) return <AgentAvatar name={label} size={16} />;
  if (lead && tab.path === TEAM_TAB) {
    return <EmployeePortrait role={lead.role} employeeId={lead.id} size={16} />;
  }
  if (isFileTab(tab)) return <FileTypeIcon name={tab.path} className="size-3.5" />;
  const Icon = icons[tab.path] ?? Globe;
  return <Icon aria-hidden className="size-3.5 shrink-0" />;
}

function Tab({ workspace, tab }: { workspace: Workspace; tab: WorkspaceTab }) {
  const { path } = tab;
  const isCurrent = useStore(workspace.state, ({ active }) => active === path);
  const status = useStore(workspace.state, ({ pinned }) => pinned.get(path));
  const agentName = tab.agent && (use(DelegationContext).latest.get(tab.agent)?.name ?? '子代理');
  const label = agentName || tabLabel(tab);
  return (
    <li
      aria-current={isCurrent || undefined}
      data-chat-url={tab.doc?.url}
      data-chat-file={isFileTab(tab) ? path : undefined}
      className={classes(
        'ov-preview-tab group relative flex h-7 max-w-39 items-center rounded-md text-xs',
        isCurrent
          ? 'shrink-0 bg-background-primary ring-1 ring-border-primary'
          : 'min-w-30 pr-2 text-text-secondary hover:bg-background-tertiary',
      )}
    >
      <button
        type="button"
        title={agentName || tabTooltip(tab)}
        aria-label={status?.dirty ? `• ${label}` : label}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 overflow-hidden rounded-md pl-2"
        onClick={() => workspace.activate(path)}
      >
        <TabIcon tab={tab} label={label} />
        {status?.dirty && <span className="-mr-0.5">•</span>}
        <FileName name={label} />
      </button>
      <IconButton
        size="sm"
        label={`关闭 ${label}`}
        disabled={status?.busy}
        className={classes(
          !isCurrent &&
            'absolute right-0 bg-background-tertiary opacity-0 group-hover:opacity-100 focus-visible:opacity-100',
        )}
        onClick={({ currentTarget }) =>
          void keepingFocus(currentTarget, () => workspace.closeTab(path))
        }
      >
        <X aria-hidden className="size-3" />
      </IconButton>
    </li>
  );
}

export function TabStrip({ workspace }: { workspace: Workspace }) {
  const { tabs, active, visible, pinned } = useStore(workspace.state);
  const list = useRef<HTMLUListElement>(null);
  useEffect(() => {
    if (!list.current) return undefined;
    const showCurrent = () =>
      list.current
        ?.querySelector('[aria-current]')
        ?.scrollIntoView({ inline: 'nearest', block: 'nearest' });
    showCurrent();
    const observer = new ResizeObserver(showCurrent);
    observer.observe(list.current);
    // While the window changes, the strip may be wider for a moment that its own size never tells.
    observer.observe(document.documentElement);
    return () => observer.disconnect();
    // The mark of an edit makes a tab wider.
  }, [active, visible, pinned]);
  return (
    <ul
      ref={list}
      className="flex h-full min-w-0 flex-1 scroll-px-1.5 items-center gap-0.5 overflow-x-scroll px-1.5 pt-[3px] [scrollbar-color:auto] [scrollbar-width:auto] [&::-webkit-scrollbar]:h-[3px] [&::-webkit-scrollbar-thumb]:bg-border-secondary"
      // Most mice have no wheel that goes sideways.
      onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy(deltaY, 0)}
    >
      {tabs.map((tab) => (
        <Tab key={tab.path} workspace={workspace} tab={tab} />
      ))}
    </ul>
  );
}
