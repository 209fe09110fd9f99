import { classes } from '../../shell/classes.ts';

interface JobStatusProps {
  text: string;
  isLive: boolean;
  hasFailed: boolean;
}

export function JobStatus({ text, isLive, hasFailed }: JobStatusProps) {
  return (
    <span
      className={classes(
        'flex shrink-0 items-center gap-1.5 text-xs tabular-nums',
        hasFailed ? 'text-text-danger' : 'text-text-secondary',
      )}
    >
      {isLive && <span className="ov-pulse" />}
      {text}
    </span>
  );
}
