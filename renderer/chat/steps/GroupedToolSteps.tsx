/*
 * Sorts the tool steps of a turn into lists by kind of work and draws each list as a disclosure
 * with its counts. groupToolSteps does the sorting and counting; each step is then drawn by
 * ToolStepCard with the response and the notifications that belong to its request id.
 */
import { memo, useMemo } from 'react';
import type { ToolNotification } from '../../agent/conversation/snapshot.ts';
import { Disclosure, DisclosureBody } from '../../shell/ui/Disclosure.tsx';
import { ToolStepCard } from './ToolStepCard.tsx';
import { groupToolSteps, type ToolStepEntry } from './toolStepGroups.ts';

interface GroupedToolStepsProps {
  entries: readonly ToolStepEntry[];
  /**
   * Passed on unchanged to each card.
   */
  sessionId: string;
  /** The keys are tool call ids. */
  notifications: ReadonlyMap<string, readonly ToolNotification[]>;
  /**
   * Affects both the grouping and the cards, which take it as their streaming flag.
   */
  running: boolean;
}

/** The finished steps of a turn, one closed list for each kind of work. */
export const GroupedToolSteps = memo(function GroupedToolSteps({
  entries,
  sessionId,
  notifications,
  running,
}: GroupedToolStepsProps) {
  // Grouping is repeated only when entries or running changes, not when a notification arrives.
  // Entries are compared by identity, so a change made inside the same array would go unnoticed.
  const groups = useMemo(() => groupToolSteps(entries, running), [entries, running]);
  // The category is the key, so a list that the user has opened stays open while steps are added
  // to it. The counts for running and failed steps appear only above zero.
  return groups.map(({ category, steps, runningCount, errorCount }) => (
    <Disclosure
      key={category}
      chevron="start"
      summary={
        <>
          <span className="text-text-primary">{category}</span>
          <span className="tabular-nums">{steps.length} 项</span>
          {runningCount > 0 && <span className="tabular-nums">{runningCount} 项执行中</span>}
          {errorCount > 0 && (
            <span className="text-text-danger tabular-nums">{errorCount} 项失败</span>
          )}
        </>
      }
    >
      <DisclosureBody>
        {steps.map(({ request, state }) => (
          <ToolStepCard
            key={request.id}
            sessionId={sessionId}
            toolRequest={request}
            toolResponse={state.response}
            notifications={notifications.get(request.id)}
            isStreamingMessage={running}
            isCancelledMessage={state.cancelled ?? false}
            defaultCollapsed
          />
        ))}
      </DisclosureBody>
    </Disclosure>
  ));
});
