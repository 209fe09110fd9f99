/*
 * Draws the panel beside a chat: a tab strip, a toolbar and one container per open tab, of which
 * only the active one is visible. The workspace store says which tabs exist and which is active,
 * and buttons act by calling the workspace. TabBody picks the content by the tab's path and
 * decides whether it stays mounted while hidden. Tabs report unsaved or running work back to the
 * workspace under their path.
 */
import {
  ContactRound,
  FolderOpen,
  GitCompareArrows,
  Globe,
  PanelRight,
  PanelRightClose,
} from 'lucide-react';
import { type ChangeEvent, memo, use, useCallback, useEffect, useRef } from 'react';
import type { Message } from '../agent/message.ts';
import { useAccountPanelInstalled } from '../channels/operations/operationsStore.ts';
import { useStore } from '../lib/store.ts';
import { kindIcons } from '../shell/kindIcons.ts';
import { accountNotesOf, useHasFormEdits } from '../shell/navigation/unsavedEdits.ts';
import { Button } from '../shell/ui/Button.tsx';
import { EmptyState } from '../shell/ui/EmptyState.tsx';
import { IconButton } from '../shell/ui/IconButton.tsx';
import { EmployeePortrait } from '../team/EmployeePortrait.tsx';
import { LazyAccountPanel, LazyReview, PreviewBrowser } from './bodies.tsx';
import { keepingFocus } from './keepFocus.ts';
import { CloudDocTab } from './tabs/CloudDocTab.tsx';
import { type DelegationViews, TeamContext } from './delegation.ts';
import { DelegationTab } from './tabs/DelegationTab.tsx';
import { FileTab } from './tabs/FileTab.tsx';
import { TabBoundary } from './tabs/TabBoundary.tsx';
import { TabNote } from './tabs/TabNote.tsx';
import { TabStrip } from './tabs/TabStrip.tsx';
import {
  ACCOUNTS_TAB,
  BROWSER_TAB,
  REVIEW_TAB,
  TEAM_TAB,
  type WorkspaceTab,
} from './tabs/workspaceTabs.ts';
import type { Workspace } from './workspace.ts';

interface SidePanelProps {
  workspace: Workspace;
  root: string;
  sessionId: string;
  delegationViews: DelegationViews;
  /** The panel is open and its chat is on the screen. */
  isShown: boolean;
  messages: readonly Message[];
  /**
   * When undefined, the toolbar offers neither the team nor the accounts.
   */
  quote: ((text: string) => void) | undefined;
  openDocument: (path: string) => void;
}

interface TabBodyProps extends SidePanelProps {
  tab: WorkspaceTab;
  pick: () => void;
}

/** Files, the team and the browser stay while their tab does; the others exist only while they are seen. */
function TabBody({
  tab,
  pick,
  workspace,
  root,
  isShown,
  messages,
  quote,
  openDocument,
  sessionId,
  delegationViews,
}: TabBodyProps) {
  const { active, pinned, browserTarget, reviewTarget, reviews } = useStore(workspace.state);
  const { path, doc } = tab;
  // The active tab of a closed panel is not seen either, so hiding the panel unmounts the same
  // bodies as switching tabs does.
  const isSeen = isShown && active === path;
  // Kept stable so that a file tab does not get a new function on each render, which could set off
  // effects that depend on it.
  const status = useCallback(
    (dirty: boolean, busy: boolean) => workspace.report(path, dirty, busy),
    [workspace, path],
  );
  // Visibility is passed down instead of unmounting, so the browser stays while another tab is
  // looked at.
  if (path === BROWSER_TAB)
    return browserTarget && <PreviewBrowser target={browserTarget} visible={isSeen} />;
  if (path === REVIEW_TAB) {
    // Unmounted when out of sight. A changed reviews value is a new key, so the review starts
    // afresh instead of keeping its earlier state.
    return (
      isSeen && (
        <LazyReview
          key={reviews}
          {...reviewTarget}
          root={root}
          messages={messages}
          open={openDocument}
        />
      )
    );
  }
  if (path === ACCOUNTS_TAB) {
    // Notes that are being written stay, whatever else is looked at.
    return (
      (isSeen || pinned.has(path)) && (
        <AccountsTab workspace={workspace} sessionId={sessionId} quote={quote} />
      )
    );
  }
  // The team tab has no agent and stays mounted; the tab of a single agent exists only while it is
  // seen. Both draw the same component.
  if (path === TEAM_TAB || tab.agent) {
    return (
      (isSeen || !tab.agent) && (
        <DelegationTab
          views={delegationViews}
          sessionId={sessionId}
          agent={tab.agent}
          quote={quote}
          open={workspace.openAgent}
        />
      )
    );
  }
  // This must come after the special paths and before the file tab, which takes whatever is left.
  if (doc) return isSeen && <CloudDocTab doc={doc} close={() => void workspace.closeTab(path)} />;
  return (
    <FileTab
      tab={tab}
      quote={quote}
      pick={pick}
      active={isSeen}
      locked={pinned.has(path)}
      status={status}
    />
  );
}

function AccountsTab({
  workspace,
  ...props
}: Pick<SidePanelProps, 'workspace' | 'sessionId' | 'quote'>) {
  const hasEdits = useHasFormEdits(accountNotesOf(props.sessionId));
  // The edits are looked up per session, but reported under the one accounts path. This runs
  // before the check below, so the report is made even when the panel is not installed.
  useEffect(() => workspace.report(ACCOUNTS_TAB, hasEdits, false), [workspace, hasEdits]);
  if (useAccountPanelInstalled()) return <LazyAccountPanel {...props} />;
  return <TabNote>暂不可用，请在「应用 → 应用」查看账号面板的安装状态。</TabNote>;
}

function Toolbar({
  workspace,
  pick,
  offersTeam,
  offersAccounts,
}: {
  workspace: Workspace;
  pick: () => void;
  offersTeam: boolean;
  offersAccounts: boolean;
}) {
  // Without a team, or without a lead in it, the button falls back to the general team icon.
  const lead = use(TeamContext)?.lead;
  const teamIcon = lead ? (
    <EmployeePortrait role={lead.role} employeeId={lead.id} size={18} />
  ) : (
    <kindIcons.team aria-hidden />
  );
  // The tab that is already active is not offered again. With no quote, four buttons remain:
  // review, local file, browser and collapse. The labels serve as keys, so they must differ from
  // each other.
  const tools = [
    ...(offersTeam ? [{ label: '查看团队分工', icon: teamIcon, act: workspace.showTeam }] : []),
    ...(offersAccounts
      ? [{ label: '账号与运营', icon: <ContactRound aria-hidden />, act: workspace.showAccounts }]
      : []),
    {
      label: '查看代码变更和项目文件',
      icon: <GitCompareArrows aria-hidden />,
      act: () => workspace.review(),
    },
    { label: '打开本地文件', icon: <FolderOpen aria-hidden />, act: pick },
    { label: '打开内置浏览器', icon: <Globe aria-hidden />, act: workspace.showBrowser },
    { label: '收起右侧面板', icon: <PanelRightClose aria-hidden />, act: workspace.toggle },
  ];
  return tools.map(({ label, icon, act }) => (
    <IconButton
      key={label}
      size="sm"
      label={label}
      onClick={({ currentTarget }) => void keepingFocus(currentTarget, act)}
    >
      {icon}
    </IconButton>
  ));
}

function NoTab({ workspace, pick }: { workspace: Workspace; pick: () => void }) {
  // The keys are the button labels, and the buttons appear in the order written here.
  const offers = {
    查看代码变更: () => workspace.review(),
    打开本地文件: pick,
    打开内置浏览器: workspace.showBrowser,
  };
  return (
    <EmptyState
      icon={PanelRight}
      title="文件与浏览器"
      className="flex-1 content-center"
      actions={Object.entries(offers).map(([label, act]) => (
        <Button
          key={label}
          size="sm"
          variant="outline"
          className="px-3"
          onClick={({ currentTarget }) => void keepingFocus(currentTarget, act)}
        >
          {label}
        </Button>
      ))}
    >
      点击对话中的交付文件，在这里预览。
    </EmptyState>
  );
}

/**
 * memo compares props shallowly, so callers should pass steady functions and arrays; changes in
 * the workspace store still redraw the panel by themselves. Each tab has its own TabBoundary, so a
 * failing tab leaves the others standing, and its failure is reported as neither dirty nor busy.
 */
export const SidePanel = memo(function SidePanel(props: SidePanelProps) {
  const { workspace } = props;
  const { tabs, active } = useStore(workspace.state);
  const picker = useRef<HTMLInputElement>(null);
  // The file input is hidden, so the toolbar, the empty state and file tabs all open its dialog
  // through this click.
  const pick = useCallback(() => picker.current?.click(), []);
  const hasAccounts = useAccountPanelInstalled();

  function openPicked({ target }: ChangeEvent<HTMLInputElement>) {
    // The list can be empty, in which case nothing is previewed. Only the first file is taken.
    const file = target.files?.[0];
    if (file) workspace.previewFile(file);
    // The same file can be picked again.
    target.value = '';
  }

  return (
    <aside
      aria-label="交付文件与浏览器"
      className="flex h-full flex-col border-t border-l bg-background-secondary contain-layout contain-size contain-style"
    >
      <div className="flex h-10 shrink-0 items-center gap-0.5 border-b pr-2">
        <TabStrip workspace={workspace} />
        <Toolbar
          workspace={workspace}
          pick={pick}
          offersTeam={props.quote !== undefined && active !== TEAM_TAB}
          offersAccounts={hasAccounts && props.quote !== undefined && active !== ACCOUNTS_TAB}
        />
        <input ref={picker} type="file" hidden onChange={openPicked} />
      </div>
      {tabs.map((tab) => (
        <div key={tab.path} hidden={tab.path !== active} className="flex min-h-0 flex-1 flex-col">
          <TabBoundary onFailure={() => workspace.report(tab.path, false, false)}>
            <TabBody {...props} tab={tab} pick={pick} />
          </TabBoundary>
        </div>
      ))}
      {!active && <NoTab workspace={workspace} pick={pick} />}
    </aside>
  );
});
