/*
 * Asks the agent whether a run is paused as soon as the button appears, and shows what the agent
 * answers, never a guess made ahead of it. The first question and each press go through the same
 * handling of answers. After a failure the state counts as unknown, and the next press asks again
 * without changing anything.
 */
import { Pause, Play } from 'lucide-react';
import { type MouseEvent, type ReactNode, useEffect, useState } from 'react';
import { getAcpClient } from '../../agent/connection/acpConnection.ts';
import { classes } from '../../shell/classes.ts';

/** Pauses a run or lets it go on; without `paused` it only asks. Answers whether it is paused. */
async function pauseSessionRun(
  sessionId: string,
  runId: string,
  paused?: boolean,
): Promise<boolean> {
  const { nimbrel } = await getAcpClient();
  // `paused` is left out entirely when only asking, so that a question is not taken for a change.
  // `expectedRunId` ties the request to this run.
  const request = { sessionId, expectedRunId: runId, ...(paused !== undefined && { paused }) };
  return (await nimbrel.sessionPause_unstable(request)).paused;
}

interface RunPauseButtonProps {
  sessionId: string;
  runId: string;
  stop: () => void;
  /** Stands in place of the button while the run is known to go on. */
  queuedSend?: ReactNode;
}

/** Pauses the session's run. Give it a key of its own for each run. */
export function RunPauseButton({ sessionId, runId, stop, queuedSend }: RunPauseButtonProps) {
  // Undefined until the first answer has come.
  const [isPaused, setPaused] = useState<boolean>();
  // Starts true because the effect asks right after mounting.
  const [isLoading, setLoading] = useState(true);
  const [hasFailed, setFailed] = useState(false);

  function take(answer: Promise<boolean>, isCurrent = () => true): void {
    const settle = (failed: boolean) => {
      setFailed(failed);
      setLoading(false);
    };
    answer.then(
      (paused) => {
        // An answer for an earlier run, or one that comes after unmounting, must not overwrite the
        // present state.
        if (!isCurrent()) return;
        setPaused(paused);
        settle(false);
      },
      () => isCurrent() && settle(true),
    );
  }

  useEffect(() => {
    let isCurrent = true;
    take(pauseSessionRun(sessionId, runId), () => isCurrent);
    return () => {
      isCurrent = false;
    };
  }, [sessionId, runId]);

  function press(event: MouseEvent): void {
    // Checked before the loading state, so a run can be ended even while an answer is awaited.
    // That is also why the button is marked `aria-disabled` and not `disabled`, which would
    // swallow the click.
    if (event.shiftKey) return stop();
    if (isLoading) return;
    setLoading(true);
    // A known state is reversed: false asks for true. After a failure or without an answer,
    // undefined makes it a mere question.
    const wanted = hasFailed || isPaused === undefined ? undefined : !isPaused;
    take(pauseSessionRun(sessionId, runId, wanted));
  }

  // Sending replaces pausing just when the run is confirmed to go on; in doubt, the pause button
  // stays.
  if (queuedSend && isPaused === false && !isLoading && !hasFailed) return queuedSend;
  const label = hasFailed ? '重新检查任务状态' : isPaused ? '继续任务' : '暂停任务';
  return (
    <>
      {hasFailed && (
        <span role="alert" className="text-xs text-text-danger">
          未确认状态
        </span>
      )}
      <button
        type="button"
        aria-label={label}
        title={`${label}。已发出的请求可能继续完成并计费。Shift + 单击可结束任务。`}
        aria-disabled={isLoading}
        aria-busy={isLoading}
        onClick={press}
        className={classes(
          'grid size-7 shrink-0 place-items-center rounded-full bg-background-tertiary text-text-primary',
          'transition-colors duration-[120ms] hover:bg-border-secondary aria-busy:cursor-wait',
          isPaused && 'bg-background-info text-text-inverse hover:bg-background-info/90',
        )}
      >
        {isPaused ? (
          <Play aria-hidden className="size-3.5 fill-current" />
        ) : (
          <Pause aria-hidden className="size-3.5 fill-current" />
        )}
      </button>
    </>
  );
}
