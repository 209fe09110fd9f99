/*
 * Renders one group of the sidebar: a header with its menu, the first rows and a button for more.
 * Which groups are collapsed and how many rows each shows live in two stores outside the
 * components, keyed by group id, so they survive unmounting. `GroupSection` reads both and leaves
 * the drawing of a session to the `row` function of its caller. The menu's commands pass to the
 * caller, to the arrangement functions or, for archiving, through a fresh listing of the whole
 * group.
 */
import {
  Archive,
  Folder,
  FolderOpen,
  FolderX,
  Pencil,
  Pin,
  PinOff,
  Plus,
  SquarePen,
} from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import { acpListOpenSessions } from '../agent/session/sessions.ts';
import { noProjectGroupId, readSidebarState } from './sidebarState.ts';
import { classes } from '../shell/classes.ts';
import { showConfirmDialog } from '../shell/dialogs/messageBox.ts';
import { createStore, useStore } from '../lib/store.ts';
import { toast } from '../shell/toasts/toasts.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '../shell/ui/DropdownMenu.tsx';
import { IconButton } from '../shell/ui/IconButton.tsx';
import { pinGroup, removeGroup } from './arrangement.ts';
import { MenuButton } from './MenuButton.tsx';
import { archiveSessions, openFolder } from './sessionActions.ts';
import { UnseenSessions } from './UnseenSessions.tsx';
import {
  buildSidebarGroups,
  isFolderGroup,
  type SidebarGroup,
  startingFolder,
} from './sidebarGroups.ts';

const FIRST_ROWS = 5;
/**
 * Added per click, so a group shows 5, then 15, then 25 rows.
 */
const MORE_ROWS = 10;

/** How the user looks at the groups; kept while the window is open. */
const collapsedGroups = createStore<ReadonlySet<string>>(new Set());
/**
 * A group without an entry shows `FIRST_ROWS`; an entry is made at the first click for more.
 */
const rowLimits = createStore<ReadonlyMap<string, number>>(new Map());

function toggleGroup(id: string): void {
  // The change is made on a copy, so the set that readers already hold stays as it was and the
  // store receives a new reference.
  const collapsed = new Set(collapsedGroups.get());
  // `delete` answers false when the id was absent, which is just the case in which it has to be
  // added.
  if (!collapsed.delete(id)) collapsed.add(id);
  collapsedGroups.set(collapsed);
}

/** All sessions of the group, also those that are too old for the sidebar. */
async function listGroup(id: string): Promise<SidebarGroup['sessions']> {
  const groups = buildSidebarGroups(await acpListOpenSessions(), readSidebarState());
  // A group that has disappeared in the meantime gives an empty list, not an error.
  return groups.find((group) => group.id === id)?.sessions ?? [];
}

async function archiveGroup({ id, label }: SidebarGroup): Promise<void> {
  // Lists the group anew instead of using its `sessions`, which may lack the older ones. The
  // success toast depends on the answer of `archiveSessions`.
  if (await archiveSessions(listGroup(id), '部分会话归档失败')) {
    toast.success(`已归档“${label}”中的会话`);
  }
}

async function askAndRemove({ id, label }: SidebarGroup): Promise<void> {
  const confirmed = await showConfirmDialog({
    title: '移除分组？',
    message: `移除「${label}」后，任务会回到原工作目录分组。`,
    confirmLabel: '移除分组',
    tone: 'warning',
  });
  if (confirmed) removeGroup(id);
}

interface GroupActions {
  group: SidebarGroup;
  /** All sessions of the group are listed, not only those of a filter. */
  isWhole: boolean;
  onNewSession: (group: SidebarGroup) => void;
  onEdit: (group: SidebarGroup) => void;
}

interface GroupSectionProps extends GroupActions {
  ref?: Ref<HTMLElement> | undefined;
  /**
   * `indented` is true for rows under a group header and false in the group without one.
   */
  row: (session: SidebarGroup['sessions'][number], indented: boolean) => ReactNode;
}

/**
 * Archiving is disabled for a filtered list as well as an empty one: `archiveGroup` takes the
 * entire group, so it would also archive sessions that the filter hides. Opening a folder is
 * offered for folder groups, removal for custom ones.
 */
function GroupMenu({ group, isWhole, onNewSession, onEdit }: GroupActions) {
  const { id, pinned, isCustom, sessions } = group;
  return (
    <>
      <DropdownMenuItem onClick={() => onNewSession(group)}>
        <SquarePen aria-hidden />
        在此新建会话
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem onClick={() => pinGroup(id, !pinned)}>
        {pinned ? <PinOff aria-hidden /> : <Pin aria-hidden />}
        {pinned ? '取消置顶' : '置顶'}
      </DropdownMenuItem>
      {isFolderGroup(id) && (
        <DropdownMenuItem onClick={() => void openFolder(startingFolder(group), '文件夹不存在')}>
          <Folder aria-hidden />
          打开文件夹
        </DropdownMenuItem>
      )}
      <DropdownMenuItem onClick={() => onEdit(group)}>
        <Pencil aria-hidden />
        编辑分组
      </DropdownMenuItem>
      <DropdownMenuItem
        disabled={!isWhole || sessions.length === 0}
        onClick={() => void archiveGroup(group)}
      >
        <Archive aria-hidden />
        归档该分组会话
      </DropdownMenuItem>
      {isCustom && (
        <DropdownMenuItem variant="destructive" onClick={() => void askAndRemove(group)}>
          <FolderX aria-hidden />
          移除分组
        </DropdownMenuItem>
      )}
    </>
  );
}

/**
 * The mark for unseen sessions appears here only while the group is collapsed, since an open group
 * has its rows below. For a folder group the tooltip is the id instead of the label.
 */
function GroupHeader({ isOpen, ...actions }: GroupActions & { isOpen: boolean }) {
  const { group, onNewSession } = actions;
  const { id, label, pinned, sessions } = group;
  // An open group without sessions keeps the closed folder, as there is nothing to show beneath
  // it.
  const Icon = isOpen && sessions.length > 0 ? FolderOpen : Folder;
  return (
    <div className="group/head relative flex h-[30px] items-center rounded-md hover:bg-row-hover has-focus-visible:bg-row-hover has-[[aria-haspopup][aria-expanded=true]]:bg-background-tertiary">
      <button
        type="button"
        aria-expanded={isOpen}
        title={isFolderGroup(id) ? id : label}
        className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-md px-3 text-left"
        onClick={() => toggleGroup(id)}
      >
        <Icon className="size-4 shrink-0 text-text-secondary" strokeWidth={1.75} aria-hidden />
        <span className="min-w-0 flex-1 truncate">{label}</span>
        {pinned && (
          <span className="grid w-4 shrink-0 place-items-center text-text-tertiary">
            <Pin className="size-3" strokeWidth={2} aria-label="已置顶" />
          </span>
        )}
        {!isOpen && <UnseenSessions sessions={sessions} />}
      </button>
      <span className="absolute right-2 flex rounded-sm bg-inherit opacity-0 group-hover/head:opacity-100 has-focus-visible:opacity-100 has-aria-expanded:opacity-100">
        <IconButton size="sm" label={`在 ${label} 中新建会话`} onClick={() => onNewSession(group)}>
          <Plus aria-hidden />
        </IconButton>
        <MenuButton label={`${label} 更多操作`}>
          <GroupMenu {...actions} />
        </MenuButton>
      </span>
    </div>
  );
}

export function GroupSection({ row, ref, ...actions }: GroupSectionProps) {
  const { id, label, sessions } = actions.group;
  const hasHeader = id !== noProjectGroupId;
  // A group without a header has nothing to click, so it counts as open whatever the store says.
  // `useStore` stands left of `||` so that the hook runs on every render.
  const isOpen = !useStore(collapsedGroups, (collapsed) => collapsed.has(id)) || !hasHeader;
  const limit = useStore(rowLimits, (limits) => limits.get(id) ?? FIRST_ROWS);
  // With 18 sessions and a limit of 5, 13 are hidden; one click raises the limit to 15 and leaves
  // 3. The next gives 25 and -7, and the button goes away.
  const hidden = sessions.length - limit;
  return (
    <section
      ref={ref}
      aria-label={hasHeader ? label : '无项目会话'}
      className={hasHeader ? 'mt-1.5' : undefined}
    >
      {hasHeader ? (
        <GroupHeader {...actions} isOpen={isOpen} />
      ) : (
        <p className="px-3 pb-1 text-xs text-text-tertiary">{label}</p>
      )}
      {isOpen && <ul>{sessions.slice(0, limit).map((session) => row(session, hasHeader))}</ul>}
      {isOpen && hidden > 0 && (
        <button
          type="button"
          className={classes(
            'mt-0.5 flex h-6 items-center gap-1 rounded-sm text-xs text-text-secondary hover:text-text-primary',
            hasHeader ? 'ml-9' : 'ml-3',
          )}
          onClick={() => rowLimits.set(new Map(rowLimits.get()).set(id, limit + MORE_ROWS))}
        >
          查看更多 ({hidden})
          <UnseenSessions sessions={sessions.slice(limit)} />
        </button>
      )}
    </section>
  );
}
