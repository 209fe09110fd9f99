/*
 * Lists the log lines of a tool call in a collapsible section, with a spinner in its heading while
 * `working` is set. `parseSubagentLog` decides how a line looks: one without the sub-agent prefix
 * is printed as it stands, while the others are split into a head, a tail and further lines. The
 * same parser supplies the count in the heading.
 */
import { memo } from 'react';
import { classes } from '../../shell/classes.ts';
import { useIntl } from '../../shell/i18n.ts';
import { CollapsibleSection } from './CollapsibleSection.tsx';
import { parseSubagentLog } from './toolCallDetails.ts';
import { toolCallWithResponseMessages } from './toolCallMessages.ts';

/**
 * The only prop is a string, which `memo` compares by value, so adding lines at the end does not
 * draw the earlier rows again.
 */
const ToolLogLine = memo(function ToolLogLine({ log }: { log: string }) {
  const line = parseSubagentLog(log);
  if (!line) return <div className="whitespace-pre-wrap">{log}</div>;
  const [first = '', ...rest] = line.text.split('\n');
  // For `3 tool calls | execute_typescript` the separator is at 12, so the head is `3 tool calls`
  // and the tail starts at 15. Without a separator both stay empty and the whole first line is
  // shown.
  const separator = first.indexOf(' | ');
  const head = separator < 0 ? '' : first.slice(0, separator).trim();
  const tail = separator < 0 ? '' : first.slice(separator + 3).trim();
  return (
    <div>
      <span aria-hidden className="mr-2 inline-block size-1.5 rounded-full bg-border-tertiary" />
      <span className="text-text-primary">{head || first}</span>
      {head && tail && <span> · {tail}</span>}
      {rest.length > 0 && <pre className="pl-3.5 whitespace-pre-wrap">{rest.join('\n')}</pre>}
    </div>
  );
});

interface ToolLogPanelProps {
  logs: readonly string[];
  working: boolean;
  isStartExpanded?: boolean;
}

export function ToolLogPanel({ logs, working, isStartExpanded = false }: ToolLogPanelProps) {
  const { formatMessage } = useIntl();
  // Only lines with the sub-agent prefix count. A log of plain output gives 0, and the heading
  // then uses the general label although the lines are still listed.
  const count = logs.filter((log) => parseSubagentLog(log)).length;
  return (
    <CollapsibleSection
      isStartExpanded={isStartExpanded}
      label={
        <>
          {count > 0
            ? formatMessage(toolCallWithResponseMessages.activityCount, { count })
            : formatMessage(toolCallWithResponseMessages.logs)}
          {working && (
            <output
              aria-label={formatMessage(toolCallWithResponseMessages.loadingSpinner)}
              className="size-3 shrink-0 animate-spin rounded-full border-2 border-border-secondary border-t-text-info"
            />
          )}
        </>
      }
    >
      {/* A reversed column stays at its end without a script. */}
      <div
        className={classes(
          'flex flex-col-reverse overflow-y-auto font-mono text-xs leading-5 [text-autospace:no-autospace]',
          working ? 'max-h-16' : 'max-h-80',
        )}
      >
        <div>
          {logs.map((log, index) => (
            <ToolLogLine key={index} log={log} />
          ))}
        </div>
      </div>
    </CollapsibleSection>
  );
}
