import type {
  MatrixAccount,
  MatrixAsset,
  MatrixAssetStatus,
  MatrixLabel,
  MatrixMusicPage,
  MatrixPage,
  MatrixProduct,
  MatrixPublishTask,
  MatrixQrTicket,
  MatrixUploadPlan,
  MatrixWorkspaceSummary,
} from '../../../shared/matrix.ts';
import { hasLists } from '../../lib/hasLists.ts';
import { createWorkbenchRequester } from '../../shell/workbenchRequest.ts';

/** The answers that are read; those of all other operations only tell that it worked. */
interface Answers {
  summary: MatrixWorkspaceSummary;
  qr: MatrixQrTicket;
  buy: { readonly id: string; readonly state: string };
  /** The request to publish, as it stands now. */
  submit: { readonly state?: string } | undefined;
}

type Operation = keyof Answers | 'provider' | 'approve' | 'reject' | 'resolve';

type Answer<Op> = Op extends keyof Answers ? Answers[Op] : unknown;

/** What the operations on the TikTok side answer, as far as it is read. */
export interface ProviderAnswers {
  creators: MatrixPage<MatrixAccount>;
  traffic: MatrixPage<MatrixAccount>;
  labels: readonly MatrixLabel[];
  label_create: unknown;
  label_edit: unknown;
  label_delete: unknown;
  label_assign: unknown;
  products: MatrixPage<MatrixProduct>;
  /** 2 and 3: the synchronisation was accepted. */
  products_sync: readonly { readonly syncStatus?: number }[];
  upload_start: MatrixUploadPlan;
  upload_finish: unknown;
  assets: MatrixPage<MatrixAsset>;
  folder_create: unknown;
  asset_move: unknown;
  asset_delete: unknown;
  asset_status: readonly MatrixAssetStatus[];
  music: MatrixMusicPage;
  videos: MatrixPage<MatrixPublishTask>;
  images: MatrixPage<MatrixPublishTask>;
  video_stop: unknown;
  image_stop: unknown;
}

export type ProviderOperation = keyof ProviderAnswers;

/** The lists of an answer without which its screen cannot be drawn. */
const neededLists: Partial<Record<Operation | ProviderOperation, readonly string[]>> = {
  summary: ['plans', 'orders', 'reviews'],
  creators: ['records'],
  traffic: ['records'],
  products: ['records'],
  assets: ['records'],
  videos: ['records'],
  images: ['records'],
  music: ['music'],
};

/** Fails with the text of the refusal, and for an answer that no screen could show. */
export async function matrixRequest<Op extends Operation>(
  account: string,
  op: Op,
  params: object = {},
): Promise<Answer<Op>> {
  const request = createWorkbenchRequester(account, 'cloud');
  const answer = await request('matrix', { ...params, op });
  const asked = op === 'provider' ? (params as { operation: ProviderOperation }).operation : op;
  if (!hasLists(answer, ...(neededLists[asked] ?? []))) {
    throw new Error('服务返回的内容不完整，请稍后重试。');
  }
  return answer as Answer<Op>;
}

export const matrixErrorText = (error: unknown): string =>
  error instanceof Error ? error.message : '连接中断，请核对操作结果';
