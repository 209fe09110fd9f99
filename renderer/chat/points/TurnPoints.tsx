import { describePoints } from '../messages/taskTurn.ts';
import type { UsageReceipts } from './usageReceipts.ts';
import { useReconciledPoints } from './useReconciledPoints.ts';

/** A view of its own, so that the sum does not draw its turn again when it arrives. */
export function TurnPoints({
  receipts,
  isRunning,
}: {
  receipts: UsageReceipts;
  isRunning: boolean;
}) {
  const points = useReconciledPoints(receipts, isRunning);
  return (
    <span className="truncate tabular-nums">{describePoints(points, receipts, isRunning)}</span>
  );
}
