/*
 * Draws one progress bar with an optional message above it. A visually hidden `<progress>` tells
 * screen readers the value, and the styled bar, hidden from them, shows the same share.
 */
import { classes } from '../../shell/classes.ts';

interface ToolProgressBarProps {
  progress: number;
  /** Without it the bar only shows that something goes on. */
  total?: number | undefined;
  message?: string | undefined;
}

export function ToolProgressBar({ progress, total, message }: ToolProgressBarProps) {
  // 3 of 4 gives 75, and 5 of 4 is held at 100. A missing or zero total gives undefined, which
  // makes both bars indeterminate.
  const percent =
    total !== undefined && total > 0 ? Math.min((progress / total) * 100, 100) : undefined;
  return (
    <div className="grid gap-1 py-1">
      {message && <div className="text-xs">{message}</div>}
      <progress className="sr-only" max={100} value={percent} aria-label={message ?? '进度'} />
      <div aria-hidden className="h-1 overflow-hidden rounded-full bg-background-tertiary">
        <div
          style={percent === undefined ? undefined : { width: `${percent}%` }}
          className={classes(
            'h-full rounded-full bg-text-info transition-[width] duration-300',
            percent === undefined && 'w-full animate-[ov-pulse_1.6s_ease-in-out_infinite]',
          )}
        />
      </div>
    </div>
  );
}
