import { ArrowDown } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';

/** The part of a question that scrolls. It says so while something lies below its edge. */
export function ApprovalDetail({ children }: { children: ReactNode }) {
  const area = useRef<HTMLDivElement>(null);
  const end = useRef<HTMLDivElement>(null);
  const [hasMore, setHasMore] = useState(false);
  useEffect(() => {
    const observer = new IntersectionObserver(
      (entries) => setHasMore(entries.at(-1)?.isIntersecting === false),
      { root: area.current, rootMargin: '2px' },
    );
    if (end.current) observer.observe(end.current);
    return () => observer.disconnect();
  }, []);
  return (
    <div className="ov-approval-detail mt-1 mb-2.5 ml-6 flex flex-col">
      <div ref={area} className="max-h-[30vh] overflow-y-auto">
        {children}
        <div ref={end} />
      </div>
      <output className="flex shrink-0 items-center gap-1 text-xs text-text-warning not-empty:mt-1">
        {hasMore && (
          <>
            <ArrowDown aria-hidden className="size-3 shrink-0" />
            下方还有内容，请滚动看完再决定
          </>
        )}
      </output>
    </div>
  );
}
