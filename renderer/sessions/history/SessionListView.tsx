import { ChevronDown, ChevronRight, CircleAlert, MessagesSquare } from 'lucide-react';
import { useDeferredValue, useEffect, useId, useMemo, useState } from 'react';
import type { SessionListItem } from '../../agent/session/sessions.ts';
import { SearchView } from '../../shell/find/SearchView.tsx';
import { findShortcutLabel } from '../../shell/texts/formats.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { useStore } from '../../lib/store.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { PageLayout } from '../../shell/ui/PageLayout.tsx';
import { ScrollArea } from '../../shell/ui/ScrollArea.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { Switch } from '../../shell/ui/Switch.tsx';
import { NameDialog } from '../../shell/ui/NameDialog.tsx';
import { groupSessionsByDay } from './dayGroups.ts';
import { Days } from './Days.tsx';
import { SessionHistory } from './sessionHistory.ts';
import type { SessionItemActions } from './SessionItem.tsx';
import { SessionSkeleton } from './SessionSkeleton.tsx';
import { useHistoryActions } from './useHistoryActions.ts';

const messages = defineMessages({
  title: { id: 'sessions.chatHistory', defaultMessage: 'Chat history' },
  description: {
    id: 'sessions.chatHistoryDesc',
    defaultMessage: 'View and search your past conversations with Nimbrel. {shortcut} to search.',
  },
  import: { id: 'sessions.import', defaultMessage: 'Import Session' },
  includeAcp: { id: 'sessions.includeAcp', defaultMessage: 'Include ACP sessions' },
  searchPlaceholder: { id: 'sessions.searchPlaceholder', defaultMessage: 'Search history...' },
  failed: {
    id: 'sessions.error.failed',
    defaultMessage: 'Failed to load sessions. Please try again later.',
  },
  errorTitle: { id: 'sessions.error.loading', defaultMessage: 'Error Loading Sessions' },
  tryAgain: { id: 'sessions.error.tryAgain', defaultMessage: 'Try Again' },
  noneTitle: { id: 'sessions.empty.title', defaultMessage: 'No chat sessions found' },
  none: { id: 'sessions.empty.description', defaultMessage: 'Your chat history will appear here' },
  noMatchTitle: { id: 'sessions.search.noResults', defaultMessage: 'No matching sessions found' },
  noMatch: {
    id: 'sessions.search.noResultsDesc',
    defaultMessage: 'Try adjusting your search terms',
  },
  loadingMore: { id: 'sessions.loadingMore', defaultMessage: 'Loading more sessions...' },
  scheduled: { id: 'sessions.scheduledJobs', defaultMessage: 'Scheduled Jobs' },
  scheduledCount: {
    id: 'sessions.scheduledJobsCount',
    defaultMessage: '{count} {count, plural, one {job} other {jobs}}',
  },
  editTitle: { id: 'sessions.edit.title', defaultMessage: 'Edit Session Description' },
  editPlaceholder: { id: 'sessions.edit.placeholder', defaultMessage: 'Enter session description' },
  cancel: { id: 'sessions.cancel', defaultMessage: 'Cancel' },
  save: { id: 'sessions.save', defaultMessage: 'Save' },
  saving: { id: 'sessions.saving', defaultMessage: 'Saving...' },
});

interface ScheduledDaysProps {
  sessions: readonly SessionListItem[];
  actions: SessionItemActions;
}

function ScheduledDays({ sessions, actions }: ScheduledDaysProps) {
  const { formatMessage } = useIntl();
  const [isOpen, setOpen] = useState(false);
  const days = useMemo(() => groupSessionsByDay(sessions), [sessions]);
  const regionId = 'scheduled-job-sessions';
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <section className="border-t pt-2">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={regionId}
        className="flex h-9 w-full items-center gap-2 rounded-md px-2 text-sm hover:bg-background-secondary"
        onClick={() => setOpen(!isOpen)}
      >
        <kindIcons.schedule className="size-4 text-text-secondary" strokeWidth={1.75} aria-hidden />
        {formatMessage(messages.scheduled)}
        <span className="rounded-full bg-background-tertiary px-2 text-xs text-text-secondary">
          {formatMessage(messages.scheduledCount, { count: sessions.length })}
        </span>
        <Chevron className="ml-auto size-4 text-text-secondary" aria-hidden />
      </button>
      <div id={regionId} hidden={!isOpen}>
        {isOpen && <Days days={days} actions={actions} />}
      </div>
    </section>
  );
}

interface HistoryListProps {
  sessions: readonly SessionListItem[];
  isSearch: boolean;
  actions: SessionItemActions;
}

/** Scheduled runs come after all others, but are found among them. */
function HistoryList({ sessions, isSearch, actions }: HistoryListProps) {
  const [days, scheduled] = useMemo(() => {
    const isApart = ({ sessionType }: SessionListItem) => !isSearch && sessionType === 'scheduled';
    const others = sessions.filter((session) => !isApart(session));
    return [groupSessionsByDay(others), sessions.filter(isApart)];
  }, [sessions, isSearch]);
  return (
    <>
      <Days days={days} actions={actions} />
      {scheduled.length > 0 && <ScheduledDays sessions={scheduled} actions={actions} />}
    </>
  );
}

interface SessionListViewProps {
  onSelectSession: (sessionId: string) => void;
}

/** Every session there is, by day, with what can be done with it. */
export function SessionListView({ onSelectSession }: SessionListViewProps) {
  const { formatMessage } = useIntl();
  const [history] = useState(() => new SessionHistory());
  useEffect(() => history.start(), [history]);
  const state = useStore(history.state);
  const { keyword, includeAcp } = state.query;
  // The list may be long: typing goes first.
  const sessions = useDeferredValue(state.sessions);
  const does = useHistoryActions();
  const [edited, setEdited] = useState<SessionListItem>();
  const acpSwitchId = useId();
  const actions = useMemo<SessionItemActions>(
    () => ({
      open: ({ id }) => onSelectSession(id),
      edit: setEdited,
      duplicate: (session) => void does.duplicate(session),
      delete: (session) => void does.askAndDelete(session),
      export: (session, format) => void does.export(session, format),
    }),
    [does, onSelectSession],
  );
  const rename = async (name: string) => {
    if (!edited || name === edited.name || (await does.rename(edited, name))) setEdited(undefined);
  };

  const emptyTexts = keyword
    ? { title: messages.noMatchTitle, text: messages.noMatch }
    : { title: messages.noneTitle, text: messages.none };
  return (
    <PageLayout>
      <header className="grid gap-1 px-6 pt-4 pb-2">
        <div className="flex items-center justify-between">
          <h1 className="text-heading-lg font-semibold">{formatMessage(messages.title)}</h1>
          <Button size="sm" variant="outline" onClick={() => void does.import()}>
            {formatMessage(messages.import)}
          </Button>
        </div>
        <p className="text-sm text-text-secondary">
          {formatMessage(messages.description, { shortcut: findShortcutLabel() })}
        </p>
        <label htmlFor={acpSwitchId} className="mt-1 flex items-center gap-2 text-sm">
          <Switch
            id={acpSwitchId}
            checked={includeAcp}
            onCheckedChange={(isOn) => history.includeAcp(isOn)}
          />
          {formatMessage(messages.includeAcp)}
        </label>
      </header>
      <SearchView
        className="flex min-h-0 flex-1 flex-col [&>search]:px-6"
        placeholder={formatMessage(messages.searchPlaceholder)}
        showCaseSensitive={false}
        showNavigation={false}
        highlightMatches={false}
        onSearch={(term) => history.search(term)}
      >
        {/* What another search finds is seen from its beginning. */}
        <ScrollArea key={keyword} className="min-h-0 flex-1" paddingX={6}>
          {state.hasFailed ? (
            <EmptyState
              icon={CircleAlert}
              title={formatMessage(messages.errorTitle)}
              actions={
                <Button size="sm" variant="outline" onClick={() => void history.load()}>
                  {formatMessage(messages.tryAgain)}
                </Button>
              }
            >
              {formatMessage(messages.failed)}
            </EmptyState>
          ) : sessions.length > 0 ? (
            <HistoryList sessions={sessions} isSearch={keyword !== ''} actions={actions} />
          ) : state.isLoading || state.sessions.length > 0 ? (
            <SessionSkeleton />
          ) : (
            <EmptyState icon={MessagesSquare} title={formatMessage(emptyTexts.title)}>
              {formatMessage(emptyTexts.text)}
            </EmptyState>
          )}
          {state.isLoadingMore && (
            <output className="flex items-center justify-center gap-2 py-3 text-sm text-text-secondary">
              <Spinner />
              {formatMessage(messages.loadingMore)}
            </output>
          )}
        </ScrollArea>
      </SearchView>
      {edited && (
        <NameDialog
          title={formatMessage(messages.editTitle)}
          label={formatMessage(messages.editTitle)}
          placeholder={formatMessage(messages.editPlaceholder)}
          initialName={edited.name}
          maxLength={200}
          cancelLabel={formatMessage(messages.cancel)}
          saveLabel={formatMessage(messages.save)}
          savingLabel={formatMessage(messages.saving)}
          onSave={rename}
          onClose={() => setEdited(undefined)}
        />
      )}
    </PageLayout>
  );
}
