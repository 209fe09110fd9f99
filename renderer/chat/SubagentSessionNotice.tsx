/*
 * Shows a fixed notice that progress isn't live, beside a button that asks the parent for the
 * latest state. It keeps no state of its own.
 */
import { Bot, RefreshCw } from 'lucide-react';
import { classes } from '../shell/classes.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { Button } from '../shell/ui/Button.tsx';

const subagentSessionNoticeMessages = defineMessages({
  notice: {
    id: 'subagentSessionNotice.notice',
    defaultMessage: "Subagent progress isn't shown live here.",
  },
  loadLatestProgress: {
    id: 'subagentSessionNotice.loadLatestProgress',
    defaultMessage: 'Load latest progress',
  },
});

interface SubagentSessionNoticeProps {
  /**
   * The parent must set this for as long as a load runs. It turns the icon and disables the
   * button, so that a second click can't ask again meanwhile.
   */
  refreshing: boolean;
  /**
   * Called without waiting for a result; the end of the load shows only through refreshing.
   */
  onRefresh: () => void;
}

/** Takes the place of the composer where nobody can write. */
export function SubagentSessionNotice({ refreshing, onRefresh }: SubagentSessionNoticeProps) {
  const { formatMessage } = useIntl();
  return (
    <div className="flex items-center gap-2.5 rounded-lg border px-3 py-2.5 text-sm text-text-secondary">
      <Bot aria-hidden className="size-4 shrink-0" strokeWidth={1.75} />
      <output className="min-w-0 flex-1">
        {formatMessage(subagentSessionNoticeMessages.notice)}
      </output>
      <Button size="xs" variant="outline" disabled={refreshing} onClick={onRefresh}>
        <RefreshCw aria-hidden className={classes(refreshing && 'animate-spin')} />
        {formatMessage(subagentSessionNoticeMessages.loadLatestProgress)}
      </Button>
    </div>
  );
}
