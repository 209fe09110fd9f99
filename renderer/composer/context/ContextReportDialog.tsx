/*
 * Shows the context report of a session in a dialog, with buttons to load it again and to compact
 * the conversation. The dialog is a frame around a view that is keyed by session, and the view
 * loads the report through a hook. That hook asks again when the session's token total changes or
 * on request, and keeps the last answer on screen meanwhile. The view tells three states apart: no
 * answer yet, a failed answer and a report.
 */
import { RefreshCw, Shrink } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ContextReport } from '../../agent/records/sessions.ts';
import { classes } from '../../shell/classes.ts';
import { readConfig } from '../../shell/config/config.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../shell/ui/Dialog.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Skeleton } from '../../shell/ui/Skeleton.tsx';
import { formatTokenCount } from '../../shell/texts/usageFormats.ts';
import { getContextReport } from './contextReport.ts';
import { ContextReportBody } from './ContextReportBody.tsx';

const contextXrayMessages = defineMessages({
  title: { id: 'contextXray.title', defaultMessage: 'Context window' },
  modelSummary: {
    id: 'contextXray.modelSummary',
    defaultMessage: '{model} · {limit} token context window',
  },
  refresh: { id: 'contextXray.refresh', defaultMessage: 'Refresh' },
  loadError: {
    id: 'contextXray.loadError',
    defaultMessage: 'Could not load the context report.',
  },
  retry: { id: 'contextXray.retry', defaultMessage: 'Retry' },
  compactNow: { id: 'contextXray.compactNow', defaultMessage: 'Compact now' },
});

/** Answers null for a failed report; the one before stays until there is a new answer. */
function useContextReport(sessionId: string, totalTokens: number) {
  // Only there to make a new question when neither session nor total has changed.
  const [asked, setAsked] = useState(0);
  // Undefined means no answer yet, null a failed one. The question is stored along with the answer
  // to tell whether it is still the latest.
  const [answer, setAnswer] = useState<{ question: string; report: ContextReport | null }>();
  // Names one request. A session s1 goes from "s1 0 0" to "s1 1200 0" when its total is told, and
  // to "s1 1200 1" on a reload; each new text runs the effect again.
  const question = `${sessionId} ${totalTokens} ${asked}`;
  useEffect(() => {
    let isCurrent = true;
    void getContextReport(sessionId)
      .catch((error: unknown) => {
        // Caught before the answer is stored, so a failure also counts as an answer. Otherwise
        // loading would not end, and the disabled buttons would block a second try.
        console.error('Failed to load context report:', error);
        return null;
      })
      .then((report) => isCurrent && setAnswer({ question, report }));
    // An answer to an earlier question that arrives late is ignored and can't replace a newer one.
    return () => {
      isCurrent = false;
    };
  }, [sessionId, question]);
  // Loading is derived by comparing questions, so it is already true in the render in which the
  // question changes, with no flag to set or reset.
  return {
    report: answer?.report,
    isLoading: answer?.question !== question,
    reload: () => setAsked((count) => count + 1),
  };
}

interface ContextReportDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  sessionId: string;
  /** 0 while the session has not told any. A new number is a reason to ask again. */
  totalTokens: number;
  onCompact: () => void;
  compactDisabled: boolean;
}

/** What fills the model's context, and a way to make room in it. */
export function ContextReportDialog({ open, onOpenChange, ...rest }: ContextReportDialogProps) {
  // The key gives each session a view of its own. Without it the hook would go on showing the
  // former session's report until the new one arrived.
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="flex max-h-[85vh] flex-col overflow-hidden sm:max-w-xl">
        <ContextReportView key={rest.sessionId} {...rest} close={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  );
}

type ContextReportViewProps = Omit<ContextReportDialogProps, 'open' | 'onOpenChange'> & {
  /**
   * Lets the view close the dialog without knowing how its open state is kept.
   */
  close: () => void;
};

/** Compacting is asked for by a command; with those switched off it would go to the model as text. */
function useTakesCommands(): boolean {
  // Starts as true, so compacting is not held back while the setting is being read, nor when
  // reading it fails.
  const [takesCommands, setTakesCommands] = useState(true);
  useEffect(() => {
    // Only an explicit false switches commands off; a setting without a value leaves them on. It
    // is read once per mounted view.
    readConfig('NIMBREL_SLASH_COMMANDS_ENABLED').then(
      (value) => setTakesCommands(value !== false),
      () => undefined,
    );
  }, []);
  return takesCommands;
}

/**
 * A reload leaves the current report in place and only turns the icon. If that reload fails, the
 * error takes the report's place, since the new answer is null.
 */
function ContextReportView({
  sessionId,
  totalTokens,
  onCompact,
  compactDisabled,
  close,
}: ContextReportViewProps) {
  const { formatMessage } = useIntl();
  const { report, isLoading, reload } = useContextReport(sessionId, totalTokens);
  const takesCommands = useTakesCommands();
  const refresh = formatMessage(contextXrayMessages.refresh);
  return (
    <>
      <DialogHeader>
        <div className="flex items-center gap-1">
          <DialogTitle className="pr-0">{formatMessage(contextXrayMessages.title)}</DialogTitle>
          <IconButton label={refresh} disabled={isLoading} onClick={reload}>
            <RefreshCw aria-hidden className={classes('size-3.5', isLoading && 'animate-spin')} />
          </IconButton>
        </div>
        <DialogDescription className="tabular-nums">
          {report
            ? formatMessage(contextXrayMessages.modelSummary, {
                model: report.model.modelName,
                limit: formatTokenCount(report.model.contextLimit),
              })
            : '\u00a0'}
        </DialogDescription>
      </DialogHeader>
      <div className="-mx-6 min-h-0 overflow-y-auto px-6" aria-busy={isLoading}>
        {report && <ContextReportBody report={report} />}
        {report === undefined && <ContextReportSkeleton />}
        {report === null && (
          <div role="alert" className="grid justify-items-start gap-3 text-sm">
            {formatMessage(contextXrayMessages.loadError)}
            <Button variant="outline" size="sm" disabled={isLoading} onClick={reload}>
              {formatMessage(contextXrayMessages.retry)}
            </Button>
          </div>
        )}
      </div>
      <div className="flex justify-end">
        <Button
          variant="outline"
          size="sm"
          disabled={!takesCommands || compactDisabled}
          onClick={() => {
            // Compacting is only set off here. The dialog closes at once and does not wait for a
            // result.
            onCompact();
            close();
          }}
        >
          <Shrink aria-hidden />
          {formatMessage(contextXrayMessages.compactNow)}
        </Button>
      </div>
    </>
  );
}

/**
 * Stands in until the first answer only; later loads have a report or an error to show.
 */
function ContextReportSkeleton() {
  return (
    <div className="grid gap-3">
      <Skeleton className="h-8 w-24" />
      <Skeleton className="w-64" />
      <Skeleton className="w-full" />
      {Array.from({ length: 6 }, (_, index) => (
        <Skeleton key={index} className="h-5 w-full" />
      ))}
    </div>
  );
}
