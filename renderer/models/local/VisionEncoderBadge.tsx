import type { LocalModelEntry } from '../../agent/records/localModels.ts';
import { Badge } from '../../shell/ui/Badge.tsx';

/** Whether a model that sees pictures has the file that it needs for that. */
export function VisionEncoderBadge({ model }: { model: LocalModelEntry }) {
  const { visionCapable, mmprojStatus } = model;
  if (!visionCapable) return null;
  if (mmprojStatus?.state === 'Downloaded') return <Badge tone="success">Vision</Badge>;
  if (mmprojStatus?.state !== 'Downloading') return <Badge>Vision</Badge>;
  const { progressPercent } = mmprojStatus;
  const percent = progressPercent == null ? '' : ` ${Math.round(progressPercent)}%`;
  return <Badge tone="info">Vision encoder downloading…{percent}</Badge>;
}
