import { baseName } from '../../agent/paths.ts';
import { redactPath } from '../../../shared/secretPatterns.ts';
import { classes } from '../classes.ts';

/** A path on one line. Where it is too long its folders are cut, not its name. */
export function FilePath({ path, className }: { path: string; className?: string }) {
  const shown = redactPath(path);
  const name = baseName(shown);
  return (
    <span
      dir="ltr"
      title={shown}
      className={classes(
        'flex min-w-0 font-mono text-xs whitespace-pre [text-autospace:no-autospace]',
        className,
      )}
    >
      <span className="truncate">{shown.slice(0, -name.length)}</span>
      <span className="max-w-full shrink-0 truncate">{name}</span>
    </span>
  );
}
