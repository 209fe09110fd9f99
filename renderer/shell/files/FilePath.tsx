import { baseName } from '../../agent/paths.ts';
import { redactPath } from '../../../shared/secretPatterns.ts';
import { classes } from '../classes.ts';
import { inPieces } from '../find/searchHighlighter.ts';
import { FileName, withEllipsis } from './FileName.tsx';

/** A path on one line. Where it is too long its folders are cut, and of its name only the middle. */
export function FilePath({ path, className }: { path: string; className?: string }) {
  const shown = redactPath(path);
  const name = baseName(shown);
  return (
    <span
      {...inPieces}
      dir="ltr"
      title={shown}
      // A button that holds it would else be named by its pieces, with blanks between them.
      aria-label={shown}
      className={classes(
        'flex min-w-0 font-mono text-xs whitespace-pre [text-autospace:no-autospace]',
        className,
      )}
    >
      <span className={withEllipsis}>{shown.slice(0, -name.length)}</span>
      <span className="max-w-full shrink-0">
        <FileName name={name} />
      </span>
    </span>
  );
}
