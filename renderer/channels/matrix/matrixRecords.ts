import type { MatrixAccount, MatrixAsset } from '../../../shared/matrix.ts';

/** Only such accounts can be chosen for publishing. */
export const hasPublishQuota = ({ subAccountId, quotaStatus }: MatrixAccount): boolean =>
  !subAccountId && quotaStatus === 1;

export const matrixAssetKey = ({ fileId, folderId }: MatrixAsset): string =>
  fileId ? `F${fileId}` : `D${folderId}`;

/** Names a selection of files and folders to the cloud, which refuses empty lists. */
export function matrixAssetIds(selection: readonly MatrixAsset[]): {
  uploadedFileIds?: string[];
  folderIds?: string[];
} {
  const uploadedFileIds = selection.flatMap(({ fileId }) => fileId ?? []);
  const folderIds = selection.flatMap(({ fileId, folderId }) => (fileId ? [] : (folderId ?? [])));
  return {
    ...(uploadedFileIds.length > 0 && { uploadedFileIds }),
    ...(folderIds.length > 0 && { folderIds }),
  };
}

const moment = new Intl.DateTimeFormat('zh-CN', {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});

const format = (milliseconds: number): string =>
  Number.isFinite(milliseconds) ? moment.format(milliseconds) : '—';

export const formatMatrixTime = (seconds?: number): string =>
  seconds ? format(seconds * 1_000) : '—';

/** The milliseconds of a UTC text like "2026-01-31 08:00:00"; nothing for any other text. */
export function parseMatrixUtcTime(text = ''): number | undefined {
  const time = Date.parse(`${text.replace(' ', 'T')}Z`);
  return Number.isNaN(time) ? undefined : time;
}

/** Shows a UTC text in local time. */
export const formatMatrixUtcTime = (text?: string): string =>
  format(parseMatrixUtcTime(text) ?? NaN);

/** The cloud's pictures are shown only from a secure address. */
export const secureUrl = (address?: string): string | undefined =>
  address && URL.parse(address)?.protocol === 'https:' ? address : undefined;
