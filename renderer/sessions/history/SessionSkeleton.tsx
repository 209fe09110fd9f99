/*
 * Draws a placeholder for the history: three groups of empty cards, each below a short bar where
 * the heading of a day would stand.
 */
import { Skeleton } from '../../shell/ui/Skeleton.tsx';

const cardGrid = 'grid grid-cols-[repeat(auto-fill,minmax(max(220px,(100%-48px)/5),1fr))] gap-3';
/**
 * Each count is also the React key of its group, so no two may be equal.
 */
const cardsPerDay = [5, 6, 3];
const widths = ['w-3/4', 'w-1/2', 'w-2/3', 'w-5/6'];

export function SessionSkeleton() {
  return cardsPerDay.map((cards) => (
    <div key={cards}>
      <Skeleton className="my-3 w-24" />
      <div className={cardGrid}>
        {Array.from({ length: cards }, (_, index) => (
          <div key={index} className="flex h-28 flex-col justify-between rounded-lg border p-3">
            <Skeleton className={widths[index % widths.length]} />
            <Skeleton className="w-1/3" />
          </div>
        ))}
      </div>
    </div>
  ));
}
