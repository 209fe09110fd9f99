/*
 * Shows what became of the selected assets: a card for each uploaded one with its publishing
 * state, and in it a block of figures for each of its videos. AssetFigures asks for the statuses
 * by the ids of the selection and gives each one to an AssetCard, which hands its videoData on to
 * VideoFigures. Nothing here keeps state of its own, so the selection alone decides what is asked
 * for. A count, amount or rate that did not come back is drawn as a dash, not as zero.
 */
import type { ReactNode } from 'react';
import type {
  MatrixAsset,
  MatrixAssetStatus,
  MatrixVideoFigures,
} from '../../../../shared/matrix.ts';
import { Badge } from '../../../shell/ui/Badge.tsx';
import { useMatrixQuery } from '../matrixQueries.ts';
import { MatrixQueryStatus } from '../MatrixQueryStatus.tsx';
import { formatMatrixUtcTime, matrixAssetIds } from '../matrixRecords.ts';

/** The keys are values of `postStatus`. */
const matrixPostStatusLabels = new Map([
  [0, '未发布'],
  [1, '已发布'],
  [2, '发布中'],
  [-1, '发布失败'],
]);
/**
 * 0 has no entry and falls back to the neutral tone. So does an unknown code, which the badge then
 * shows as its bare number.
 */
const tones = new Map<number, 'success' | 'info' | 'danger'>([
  [1, 'success'],
  [2, 'info'],
  [-1, 'danger'],
]);

/** An asset that was uploaded here, not one of the platform's own. */
const UPLOADED = 2;

/**
 * The rate is a fraction: 0.0734 gives 7.34%. A rate of 0 gives 0.00% and not the dash, since the
 * test is for a number and not for a truthy value.
 */
const formatRate = (rate?: number): string =>
  typeof rate === 'number' ? `${(rate * 100).toFixed(2)}%` : '—';

/** How the selected assets were published, and what they sold. */
export function AssetFigures({ selected }: { selected: readonly MatrixAsset[] }) {
  const query = useMatrixQuery('asset_status', matrixAssetIds(selected));
  // While data is undefined, the former answer is used. With neither, statuses is undefined and
  // not an empty list, so the empty notice waits for a real answer.
  const statuses = (query.data ?? query.former)?.filter(
    ({ sourceType }) => sourceType === UPLOADED,
  );
  return (
    <section aria-label="发布状态与带货表现" className="grid gap-2">
      <MatrixQueryStatus query={query} empty={statuses?.length === 0} />
      {statuses?.map((status) => (
        <AssetCard key={status.assetId} status={status} />
      ))}
    </section>
  );
}

function AssetCard({
  status: { assetId, postStatus, videoData = [] },
}: {
  status: MatrixAssetStatus;
}) {
  return (
    <article className="grid gap-2 rounded-lg border px-3 py-2">
      <div className="flex items-center justify-between gap-2">
        <h4 className="truncate tabular-nums">上传 · {assetId}</h4>
        <Badge tone={tones.get(postStatus) ?? 'neutral'}>
          {matrixPostStatusLabels.get(postStatus) ?? postStatus}
        </Badge>
      </div>
      {videoData.map((figures, index) => (
        <VideoFigures key={figures.tiktokVideoId ?? index} figures={figures} />
      ))}
    </article>
  );
}

function VideoFigures({ figures }: { figures: MatrixVideoFigures }) {
  // Without a currency the amount stands alone.
  const { tiktokUsername, tiktokVideoId, amount, currency = '' } = figures;
  return (
    <div className="border-t pt-2">
      <p className="text-xs wrap-anywhere text-text-secondary tabular-nums select-text">
        {tiktokUsername} · {tiktokVideoId}
      </p>
      <dl className="my-1.5 grid grid-cols-3 gap-x-3 gap-y-1.5">
        <Figure name="订单">{figures.orderNum ?? '—'}</Figure>
        <Figure name="销量">{figures.itemSoldCount ?? '—'}</Figure>
        <Figure name="成交">{amount === undefined ? '—' : `${amount} ${currency}`}</Figure>
        <Figure name="锚点展示率">{formatRate(figures.anchorDisplayRate)}</Figure>
        <Figure name="点击率">{formatRate(figures.clickThroughRate)}</Figure>
      </dl>
      <p className="text-xs text-text-tertiary tabular-nums">
        {formatMatrixUtcTime(figures.startTime)} 至 {formatMatrixUtcTime(figures.endTime)}
      </p>
    </div>
  );
}

const Figure = ({ name, children }: { name: string; children: ReactNode }) => (
  <div>
    <dt className="text-xs text-text-tertiary">{name}</dt>
    <dd className="truncate tabular-nums">{children}</dd>
  </div>
);
