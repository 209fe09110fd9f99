import { useEffect, useState } from 'react';
import { followPoints, type SettledPoints } from './settlement.ts';
import type { UsageReceipts } from './usageReceipts.ts';

/** What the receipts have cost. The end of the work, and each new `refresh`, asks once more. */
export function useReconciledPoints(
  receipts: UsageReceipts | undefined,
  isRunning: boolean,
  refresh = 0,
): SettledPoints {
  const key = receipts && !receipts.incomplete ? receipts.ids.join(',') : '';
  const [settled, setSettled] = useState<{ key: string; points: SettledPoints }>();
  useEffect(() => {
    if (key) return followPoints(key.split(','), (points) => setSettled({ key, points }));
  }, [key, isRunning, refresh]);
  return settled?.key === key ? settled.points : undefined;
}
