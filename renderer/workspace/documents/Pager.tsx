import { ChevronLeft, ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '../../shell/ui/IconButton.tsx';

interface PagerProps {
  label?: string;
  /** What one step is called: "页" makes "上一页" and "下一页". */
  unit: string;
  /** Counts from 0. */
  index: number;
  count: number;
  go: (index: number) => void;
  /** Stands between the two buttons. */
  children: ReactNode;
}

export function Pager({ label, unit, index, count, go, children }: PagerProps) {
  const Box = label ? 'nav' : 'div';
  return (
    <Box
      aria-label={label}
      className="flex min-w-0 items-center gap-1 text-xs whitespace-nowrap text-text-secondary tabular-nums"
    >
      <IconButton
        size="sm"
        label={`上一${unit}`}
        disabled={index <= 0}
        onClick={() => go(index - 1)}
      >
        <ChevronLeft aria-hidden />
      </IconButton>
      {children}
      <IconButton
        size="sm"
        label={`下一${unit}`}
        disabled={index >= count - 1}
        onClick={() => go(index + 1)}
      >
        <ChevronRight aria-hidden />
      </IconButton>
    </Box>
  );
}
