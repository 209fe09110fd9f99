import { type ReactNode, startTransition, useEffect, useRef, useState } from 'react';

interface LongListProps<Item> {
  items: readonly Item[];
  /** How many are drawn together. */
  batchSize: number;
  /** About how high one is, in pixels. */
  itemHeight: number;
  draw: (item: Item, index: number) => ReactNode;
  /** The items are rows of a table. */
  isTable?: boolean;
}

function Batch<Item>({ start, ...list }: LongListProps<Item> & { start: number }) {
  const { items, batchSize, itemHeight, draw, isTable } = list;
  const [isDrawn, setDrawn] = useState(start === 0);
  const ref = useRef<HTMLDivElement & HTMLTableSectionElement>(null);
  useEffect(() => {
    if (isDrawn || !ref.current) return;
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some((entry) => entry.isIntersecting)) startTransition(() => setDrawn(true));
      },
      { scrollMargin: '600px' },
    );
    observer.observe(ref.current);
    return () => observer.disconnect();
  }, [isDrawn]);
  const own = items.slice(start, start + batchSize);
  const [Box, Filler] = isTable ? (['tbody', 'tr'] as const) : (['div', 'div'] as const);
  return (
    <Box ref={ref}>
      {isDrawn ? (
        own.map((item, index) => draw(item, start + index))
      ) : (
        <Filler style={{ height: own.length * itemHeight }} />
      )}
    </Box>
  );
}

/** Thousands of items at once would hold the window up: each batch is drawn when it comes near. */
export function LongList<Item>(props: LongListProps<Item>) {
  const { items, batchSize } = props;
  return Array.from({ length: Math.ceil(items.length / batchSize) }, (_, index) => (
    <Batch key={index} {...props} start={index * batchSize} />
  ));
}
