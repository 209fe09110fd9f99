import {
  Archive,
  AudioLines,
  Folder,
  FolderInput,
  Link,
  ListChecks,
  Pencil,
  Pin,
  PinOff,
  Share2,
  Smartphone,
  Trash2,
} from 'lucide-react';
import { memo } from 'react';
import { acpRenameSession, type SessionListItem } from '../agent/session/sessions.ts';
import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import { openPhoneSharePanel } from '../phone/sharing/phoneLinks.ts';
import { classes } from '../shell/classes.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { showInputDialog } from '../shell/dialogs/messageBox.ts';
import { showErrorToast } from '../shell/toasts/toasts.ts';
import { Checkbox } from '../shell/ui/Checkbox.tsx';
import { DropdownMenuItem, DropdownMenuSeparator } from '../shell/ui/DropdownMenu.tsx';
import { pinSession, moveSession } from './arrangement.ts';
import { InlineEditText } from './InlineEditText.tsx';
import { MenuButton } from './MenuButton.tsx';
import {
  archiveSessions,
  askAndDelete,
  copySessionLink,
  openFolder,
  renameSession,
  shareSession,
} from './sessionActions.ts';
import type { SessionStatus } from './sessionStatuses.ts';
import { StatusMark } from './UnseenSessions.tsx';

const messages = defineMessages({
  untitled: { id: 'navigationPanel.untitledSession', defaultMessage: 'Untitled session' },
  returnToVoice: {
    id: 'liveVoice.returnToActive',
    defaultMessage: 'Return to active Live voice',
  },
});

interface MoveTarget {
  readonly id: string;
  readonly label: string;
}

interface TaskRowProps {
  session: SessionListItem;
  /** The session is the one on the screen. */
  active: boolean;
  isLiveVoiceActive: boolean;
  status: SessionStatus | undefined;
  pinned: boolean;
  /** The row stands under the name of its group. */
  indented: boolean;
  groups: readonly MoveTarget[];
  /** Undefined while no sessions are being selected. */
  selected: boolean | undefined;
  onOpen: (sessionId: string) => void;
  onSelect: (sessionId: string) => void;
}

async function askAndRename({ id, name }: SessionListItem): Promise<void> {
  const newName = await showInputDialog({
    title: '重命名任务',
    initialValue: name,
    inputLabel: '任务名称',
    icon: 'edit',
  });
  if (newName === undefined || newName === name) return;
  try {
    // The agent tells the new name to the screens that show the conversation.
    await acpRenameSession(id, newName);
    sendAppEvent(appEvents.SESSIONS_CHANGED, 'latest');
  } catch (error) {
    showErrorToast({ title: '重命名失败', msg: getErrorMessage(error) });
  }
}

function TaskMenu({
  session,
  pinned,
  groups,
  onOpen,
  onSelect,
}: Pick<TaskRowProps, 'session' | 'pinned' | 'groups' | 'onOpen' | 'onSelect'>) {
  const { id, workingDir } = session;
  return (
    <>
      <DropdownMenuItem onClick={() => pinSession(id, !pinned)}>
        {pinned ? <PinOff aria-hidden /> : <Pin aria-hidden />}
        {pinned ? '取消置顶' : '置顶'}
      </DropdownMenuItem>
      <DropdownMenuItem onClick={() => void askAndRename(session)}>
        <Pencil aria-hidden />
        重命名
      </DropdownMenuItem>
      <DropdownMenuItem onClick={() => void shareSession(id)}>
        <Share2 aria-hidden />
        分享任务
      </DropdownMenuItem>
      {session.sessionType !== 'sub_agent' && (
        <DropdownMenuItem
          onClick={() => {
            // The panel lies over the conversation.
            onOpen(id);
            openPhoneSharePanel(id);
          }}
        >
          <Smartphone aria-hidden />
          共享到手机
        </DropdownMenuItem>
      )}
      <DropdownMenuItem onClick={() => void copySessionLink(id)}>
        <Link aria-hidden />
        复制深度链接
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      {groups.map((group) => (
        <DropdownMenuItem key={group.id} onClick={() => moveSession(id, group.id)}>
          <FolderInput aria-hidden />
          <span className="truncate">移至 {group.label}</span>
        </DropdownMenuItem>
      ))}
      <DropdownMenuItem onClick={() => void openFolder(workingDir, '无法打开任务文件夹')}>
        <Folder aria-hidden />
        打开文件夹
      </DropdownMenuItem>
      <DropdownMenuItem onClick={() => onSelect(id)}>
        <ListChecks aria-hidden />
        批量操作
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem onClick={() => void archiveSessions([session], '归档任务失败')}>
        <Archive aria-hidden />
        归档
      </DropdownMenuItem>
      <DropdownMenuItem variant="destructive" onClick={() => void askAndDelete(session)}>
        <Trash2 aria-hidden />
        永久删除
      </DropdownMenuItem>
    </>
  );
}

const row =
  'flex h-[30px] items-center gap-2 rounded-md pr-3 has-aria-expanded:bg-background-tertiary';
const rowGround = (isCurrent: boolean) =>
  isCurrent ? 'bg-background-tertiary' : 'hover:bg-row-hover has-focus-visible:bg-row-hover';
/** The whole row belongs to the button that opens the session. */
const openButton =
  'min-w-0 flex-1 truncate text-left after:absolute after:inset-0 after:rounded-md ' +
  'focus-visible:shadow-none focus-visible:outline-none ' +
  'focus-visible:after:outline focus-visible:after:outline-ring-primary';

/**
 * The menu that began the selection has gone with its button: the keyboard goes on from here, once
 * the menu has looked for a place of its own.
 */
function takeLostFocus(checkbox: HTMLInputElement | null): void {
  if (document.activeElement === document.body) setTimeout(() => checkbox?.focus());
}

function showRow(row: HTMLElement | null): void {
  row?.scrollIntoView({ block: 'nearest' });
}

/** One session in the sidebar. */
export const TaskRow = memo(function TaskRow({
  session,
  active,
  isLiveVoiceActive,
  status,
  pinned,
  indented,
  groups,
  selected,
  onOpen,
  onSelect,
}: TaskRowProps) {
  const { formatMessage } = useIntl();
  const { id, name } = session;
  const untitled = formatMessage(messages.untitled);
  const shownName = name || untitled;
  const isStreaming = status?.streamState === 'streaming';
  const marks = (
    <>
      {isLiveVoiceActive && (
        <span
          title={formatMessage(messages.returnToVoice)}
          className="grid size-4 place-items-center"
        >
          <AudioLines className="size-3.5 text-accent-ink" aria-hidden />
          <span className="sr-only">{formatMessage(messages.returnToVoice)}</span>
        </span>
      )}
      {status && <StatusMark statuses={[status]} />}
    </>
  );
  const pin = pinned && (
    <Pin className="size-3 shrink-0 text-text-tertiary" strokeWidth={2} aria-label="已置顶" />
  );
  const padding = indented ? 'pl-9' : 'pl-3';

  if (selected !== undefined) {
    return (
      <li>
        <label className={classes(row, padding, 'cursor-pointer', rowGround(selected))}>
          <Checkbox
            ref={selected ? takeLostFocus : undefined}
            className="mt-0"
            aria-label={`选择 ${shownName}`}
            checked={selected}
            onChange={() => onSelect(id)}
          />
          {pin}
          <span className="min-w-0 flex-1 truncate">{shownName}</span>
          {marks}
        </label>
      </li>
    );
  }
  return (
    <li
      ref={active ? showRow : undefined}
      className={classes(
        'group/row relative scroll-mt-18 scroll-mb-2',
        row,
        // The title ends before the menu, not under it.
        'hover:pr-9 has-aria-expanded:pr-9',
        padding,
        rowGround(active),
      )}
    >
      {pin}
      <InlineEditText
        value={name}
        placeholder={untitled}
        disabled={isStreaming}
        aria-current={active ? 'page' : undefined}
        className={openButton}
        inputClassName="relative z-1 h-6 min-w-0 flex-1 rounded-sm bg-background-primary px-1 -mx-1"
        onSave={(newName) => renameSession(id, newName)}
        onClick={() => onOpen(id)}
      />
      {marks}
      <MenuButton
        label={`${shownName} 更多操作`}
        className="absolute right-2 bg-inherit opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100 aria-expanded:opacity-100"
      >
        <TaskMenu
          session={session}
          pinned={pinned}
          groups={groups}
          onOpen={onOpen}
          onSelect={onSelect}
        />
      </MenuButton>
    </li>
  );
});
