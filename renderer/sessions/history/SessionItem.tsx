import {
  Clock,
  Copy,
  Download,
  ExternalLink,
  Folder,
  MessageSquare,
  Pencil,
  Trash2,
} from 'lucide-react';
import { memo, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import type { SessionListItem } from '../../agent/session/sessions.ts';
import { projectOf } from '../sidebarGroups.ts';
import { sessionActivityTime, useSidebarState } from '../sidebarState.ts';
import { formatTimestamp } from '../../shell/texts/formats.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../shell/ui/DropdownMenu.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { CARD_PX } from './dayLayout.ts';

const messages = defineMessages({
  openNewWindow: { id: 'sessions.action.openNewWindow', defaultMessage: 'Open in new window' },
  editName: { id: 'sessions.action.editName', defaultMessage: 'Edit session name' },
  duplicate: { id: 'sessions.action.duplicate', defaultMessage: 'Duplicate session' },
  delete: { id: 'sessions.action.delete', defaultMessage: 'Delete session' },
  export: { id: 'sessions.action.export', defaultMessage: 'Export session' },
  json: { id: 'sessions.action.exportJson', defaultMessage: 'JSON' },
  markdown: { id: 'sessions.action.exportMarkdown', defaultMessage: 'Markdown' },
  acp: { id: 'sessions.acpBadge', defaultMessage: 'ACP' },
  untitled: { id: 'navigationPanel.untitledSession', defaultMessage: 'Untitled session' },
});

export interface SessionItemActions {
  readonly open: (session: SessionListItem) => void;
  readonly edit: (session: SessionListItem) => void;
  readonly duplicate: (session: SessionListItem) => void;
  readonly delete: (session: SessionListItem) => void;
  readonly export: (session: SessionListItem, format: 'json' | 'markdown') => void;
}

interface SessionActionsProps {
  session: SessionListItem;
  actions: SessionItemActions;
}

interface SessionItemProps extends SessionActionsProps {
  /** The card is the one at `place` of `count` in its list, counted from 1. */
  place: number;
  count: number;
}

function openInNewWindow({ id, workingDir }: SessionListItem): void {
  desktopBridge.createChatWindow({ dir: workingDir, resumeSessionId: id, viewType: 'pair' });
}

function SessionActions({ session, actions }: SessionActionsProps) {
  const { formatMessage } = useIntl();
  return (
    <div className="absolute right-2 bottom-2 flex rounded-sm bg-background-secondary opacity-0 group-hover/card:opacity-100 has-focus-visible:opacity-100 has-aria-expanded:opacity-100">
      <IconButton
        size="sm"
        label={formatMessage(messages.openNewWindow)}
        onClick={() => openInNewWindow(session)}
      >
        <ExternalLink aria-hidden />
      </IconButton>
      <IconButton
        size="sm"
        label={formatMessage(messages.editName)}
        onClick={() => actions.edit(session)}
      >
        <Pencil aria-hidden />
      </IconButton>
      <IconButton
        size="sm"
        label={formatMessage(messages.duplicate)}
        onClick={() => actions.duplicate(session)}
      >
        <Copy aria-hidden />
      </IconButton>
      <IconButton
        size="sm"
        label={formatMessage(messages.delete)}
        className="text-text-danger hover:text-text-danger"
        onClick={() => actions.delete(session)}
      >
        <Trash2 aria-hidden />
      </IconButton>
      <DropdownMenu>
        <DropdownMenuTrigger
          render={<IconButton size="sm" label={formatMessage(messages.export)} />}
        >
          <Download aria-hidden />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem onClick={() => actions.export(session, 'json')}>
            {formatMessage(messages.json)}
          </DropdownMenuItem>
          <DropdownMenuItem onClick={() => actions.export(session, 'markdown')}>
            {formatMessage(messages.markdown)}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}

const detail =
  'flex items-center gap-1.5 text-xs text-text-secondary [&_svg]:size-3 [&_svg]:shrink-0';

export const SessionItem = memo(function SessionItem({
  session,
  place,
  count,
  actions,
}: SessionItemProps) {
  const { formatMessage } = useIntl();
  // Scrolling draws many cards: each gets its buttons when it is first pointed at.
  const [hasActions, setHasActions] = useState(false);
  const showActions = () => setHasActions(true);
  const { name, messageCount, sessionType } = session;
  const project = projectOf(session, useSidebarState());
  const time = Date.parse(sessionActivityTime(session));
  return (
    <li
      aria-posinset={place}
      aria-setsize={count}
      style={{ height: CARD_PX }}
      className="group/card relative flex flex-col justify-between rounded-lg border bg-background-primary p-3 hover:bg-background-secondary has-focus-visible:bg-background-secondary has-aria-expanded:bg-background-secondary"
      onPointerMove={showActions}
    >
      <div className="flex items-start gap-2">
        <button
          type="button"
          title={name}
          className="line-clamp-2 min-w-0 flex-1 scroll-mt-13 text-left text-sm after:absolute after:inset-0 after:rounded-lg focus-visible:shadow-none focus-visible:outline-none focus-visible:after:outline focus-visible:after:outline-ring-primary"
          onFocus={showActions}
          onClick={() => actions.open(session)}
        >
          {name || formatMessage(messages.untitled)}
        </button>
        {sessionType === 'acp' && (
          <span className="rounded-sm border px-1 text-xs text-text-secondary">
            {formatMessage(messages.acp)}
          </span>
        )}
      </div>
      <div className="grid grid-cols-[minmax(0,1fr)] gap-0.5">
        <span className={detail}>
          <Clock aria-hidden />
          {time > 0 && formatTimestamp(time / 1000)}
          <MessageSquare className="ml-1.5" aria-hidden />
          <span className="font-mono">{messageCount}</span>
        </span>
        <span className={detail}>
          <Folder aria-hidden />
          <span className="truncate" title={project}>
            {project}
          </span>
        </span>
      </div>
      {hasActions && <SessionActions session={session} actions={actions} />}
    </li>
  );
});
