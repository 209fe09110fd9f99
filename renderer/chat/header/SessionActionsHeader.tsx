/*
 * Draws the bar above a chat: the session's name as the button of a menu, and the toggle of the
 * workspace. The menu shares the session to the phone, renames it, duplicates it or shows its
 * JSON. Renaming reports back through `onSessionChange`, while duplicating announces a new session
 * and goes to it. The state of the JSON request lives in one hook, which both the menu entries and
 * the dialog read.
 */
import { Braces, ChevronDown, Copy, MessagesSquare, PencilLine, Smartphone } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import {
  acpForkSession,
  getSessionDisplayName,
  type Session,
} from '../../agent/session/sessions.ts';
import { pairSessionPath } from '../../agent/views.ts';
import { openPhoneSharePanel } from '../../phone/sharing/phoneLinks.ts';
import { classes } from '../../shell/classes.ts';
import { useIntl } from '../../shell/i18n.ts';
import { useNavigationContext } from '../../shell/navigation/NavigationContext.tsx';
import { toastService } from '../../shell/toasts/toasts.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../shell/ui/DropdownMenu.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { WorkspaceToggle } from '../../workspace/WorkspaceToggle.tsx';
import { RenameSessionDialog } from './RenameSessionDialog.tsx';
import { sessionActionsHeaderMessages as texts } from './sessionActionsMessages.ts';
import { SessionJsonDialog } from './SessionJsonDialog.tsx';
import { type SessionJsonKind, useSessionJson } from './useSessionJson.ts';

interface SessionActionsHeaderProps {
  /**
   * Without a session the menu is left out, but the bar and the workspace toggle stay.
   */
  session: Session | undefined;
  onSessionChange: (change: (session: Session) => Session) => void;
  className?: string | undefined;
}

export function SessionActionsHeader({
  session,
  onSessionChange,
  className,
}: SessionActionsHeaderProps) {
  const { isNavExpanded } = useNavigationContext();
  return (
    <header
      className={classes(
        'flex h-12 shrink-0 items-center gap-1 pr-36 pl-4',
        // The window's buttons then stand over the panel.
        'has-[[data-workspace-toggle][aria-pressed=true]]:pr-3',
        // The title stands beside the controls over the corner of the window, on their line.
        !isNavExpanded && 'pb-4 pl-34',
        className,
      )}
    >
      {session && <SessionMenu session={session} onSessionChange={onSessionChange} />}
      <WorkspaceToggle />
    </header>
  );
}

interface SessionMenuProps {
  session: Session;
  onSessionChange: (change: (session: Session) => Session) => void;
}

function SessionMenu({ session, onSessionChange }: SessionMenuProps) {
  const { formatMessage } = useIntl();
  const navigate = useNavigate();
  const [isRenaming, setRenaming] = useState(false);
  const [isDuplicating, setDuplicating] = useState(false);
  // One request state for both JSON entries: opening the second kind takes the place of the first.
  const json = useSessionJson(session.id);
  // `||` and not `??`, so that an empty name is replaced by the untitled text as well.
  const name = getSessionDisplayName(session) || formatMessage(texts.untitled);

  // Forks the session and leads to the copy. The entry is disabled while this runs, so a second
  // click does not start another fork.
  async function duplicate() {
    setDuplicating(true);
    try {
      // The rest needs the id of the copy. If this throws, no event is sent and the chat stays
      // where it is.
      const copyId = await acpForkSession(session.id);
      sendAppEvent(appEvents.SESSION_CREATED);
      // Not waited for: the success message does not depend on the page having changed.
      void navigate(pairSessionPath(copyId));
      toastService.success({ msg: formatMessage(texts.duplicated) });
    } catch (error) {
      const text = getErrorMessage(error, 'Unknown error');
      toastService.error({ msg: formatMessage(texts.duplicateFailed, { error: text }) });
    } finally {
      // Runs after success and failure alike; without it a failed fork would leave the entry
      // disabled.
      setDuplicating(false);
    }
  }

  // A plain function that returns an element, called while drawing. Used as a component it would
  // be a new type with each drawing, and React would mount its entry afresh. The spinner takes the
  // icon's place only in the entry whose kind is loading.
  const jsonItem = (kind: SessionJsonKind, label: string, Icon: typeof Braces) => (
    <DropdownMenuItem onClick={() => void json.open(kind)}>
      {json.loading === kind ? <Spinner /> : <Icon aria-hidden />}
      {label}
    </DropdownMenuItem>
  );

  // The dialogs stand beside the menu and not in its content, so they do not depend on the menu
  // being open. The rename dialog is mounted only while renaming, and so begins with the current
  // name each time.
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger
          aria-label={formatMessage(texts.actionsLabel)}
          className="ov-no-drag flex h-8 min-w-0 items-center gap-1.5 rounded-md px-2 font-semibold hover:bg-background-secondary aria-expanded:bg-background-secondary"
        >
          <span className="truncate">{name}</span>
          <ChevronDown aria-hidden className="size-3.5 shrink-0 text-text-secondary" />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start">
          {session.session_type !== 'sub_agent' && (
            <DropdownMenuItem onClick={() => openPhoneSharePanel(session.id)}>
              <Smartphone aria-hidden />
              共享到手机
            </DropdownMenuItem>
          )}
          <DropdownMenuItem onClick={() => setRenaming(true)}>
            <PencilLine aria-hidden />
            {formatMessage(texts.renameSession)}
          </DropdownMenuItem>
          <DropdownMenuItem disabled={isDuplicating} onClick={() => void duplicate()}>
            {isDuplicating ? <Spinner /> : <Copy aria-hidden />}
            {formatMessage(texts.duplicateSession)}
          </DropdownMenuItem>
          {jsonItem('session', formatMessage(texts.viewJson), Braces)}
          {jsonItem(
            'modelInteractions',
            formatMessage(texts.viewModelInteractions),
            MessagesSquare,
          )}
        </DropdownMenuContent>
      </DropdownMenu>
      {isRenaming && (
        <RenameSessionDialog
          session={session}
          onSessionChange={onSessionChange}
          close={() => setRenaming(false)}
        />
      )}
      <SessionJsonDialog json={json} />
    </>
  );
}
