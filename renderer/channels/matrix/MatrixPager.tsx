/*
 * Draws the foot of a paged list: the total, a reload button and the buttons that turn the page.
 * It holds no state of its own; the page, the data and the functions all come with the query.
 */
import { ChevronLeft, ChevronRight, RefreshCw } from 'lucide-react';
import { classes } from '../../shell/classes.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import type { MatrixPagedQueryState } from './matrixQueries.ts';

export function MatrixPager({ query }: { query: MatrixPagedQueryState }) {
  const { data, former, loading, page, turn, reload } = query;
  // Until the data of the asked page is there, the former result supplies the total, while the
  // button for the next page stays disabled.
  const shown = data ?? former;
  // Zero pages count as one too, so an empty first page reads 1 / 1.
  const pages = shown?.pages || 1;
  return (
    <div className="flex h-8 items-center gap-1 text-xs text-text-tertiary tabular-nums">
      <span className="mr-auto">{shown && `共 ${shown.total} 条`}</span>
      <IconButton label="重新加载" size="sm" aria-busy={loading} onClick={reload}>
        <RefreshCw aria-hidden className={classes(loading && 'animate-spin')} />
      </IconButton>
      <IconButton label="上一页" size="sm" disabled={page <= 1} onClick={() => turn(page - 1)}>
        <ChevronLeft aria-hidden />
      </IconButton>
      <span>
        {page} / {pages}
      </span>
      <IconButton
        label="下一页"
        size="sm"
        disabled={!data || page >= pages}
        onClick={() => turn(page + 1)}
      >
        <ChevronRight aria-hidden />
      </IconButton>
    </div>
  );
}
