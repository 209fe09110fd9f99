import { Button } from '../../shell/ui/Button.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import type { MatrixQueryState } from './matrixQueries.ts';

interface MatrixQueryStatusProps {
  query: MatrixQueryState;
  empty?: boolean;
  text?: string;
}

/** The line of a list that tells why nothing is there, or not yet. */
export function MatrixQueryStatus({
  query,
  empty = false,
  text = '暂无记录',
}: MatrixQueryStatusProps) {
  if (query.error) {
    return (
      <div className="flex items-start justify-between gap-2 py-2 text-sm">
        <ErrorLine text={query.error} />
        <Button variant="outline" size="xs" onClick={query.reload}>
          重试
        </Button>
      </div>
    );
  }
  // What was there before stays in sight; the pager tells that it loads.
  if (query.loading && query.former === undefined) {
    return (
      <output className="flex items-center gap-2 py-2 text-sm text-text-secondary">
        <Spinner className="size-3.5" />
        正在加载…
      </output>
    );
  }
  if (!empty) return null;
  return <p className="py-4 text-center text-sm text-text-tertiary">{text}</p>;
}
