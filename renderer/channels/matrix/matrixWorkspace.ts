import { createContext, useContext, useMemo } from 'react';
import type { MatrixWorkspaceSummary } from '../../../shared/matrix.ts';
import type { Store } from '../../lib/store.ts';
import type { ProviderAnswers, ProviderOperation } from './matrixRequest.ts';
import type { PublishDraft } from './publish/publishDraft.ts';
import { idempotencyKey, type KeyFor } from './requestIds.ts';

export type MatrixTabKey =
  | 'overview'
  | 'accounts'
  | 'products'
  | 'assets'
  | 'compose'
  | 'reviews'
  | 'calendar'
  | 'reports'
  | 'plans';

/** What every tab of the workspace works with. */
export interface MatrixWorkspace {
  /** The signed-in user name. */
  readonly account: string;
  readonly info: MatrixWorkspaceSummary;
  readonly go: (tab: MatrixTabKey) => void;
  /** Asks the TikTok side for the current space. */
  readonly provider: <Operation extends ProviderOperation>(
    operation: Operation,
    payload: object,
  ) => Promise<ProviderAnswers[Operation]>;
  /** Runs one action at a time and shows its outcome. False if it failed or another one runs. */
  readonly perform: (action: () => unknown, success?: string) => Promise<boolean>;
  readonly busy: boolean;
  /** Loads the summary again, and with it every query on the screen. */
  readonly refresh: () => Promise<void>;
  /** Raised with every loaded summary. */
  readonly epoch: number;
  /**
   * The request to publish that is being written for this space. It outlives a look at another tab,
   * where people find and synchronise the products that it names, and at another screen.
   */
  readonly draft: Store<PublishDraft | undefined>;
}

export const MatrixWorkspaceContext = createContext<MatrixWorkspace | null>(null);

export function useMatrixWorkspace(): MatrixWorkspace {
  const workspace = useContext(MatrixWorkspaceContext);
  if (!workspace) throw new Error('缺少矩阵工作区');
  return workspace;
}

/** The request ids of the account, for one kind of request. */
export function useIdempotencyKey(kind: 'buy' | 'submit'): KeyFor {
  const { account } = useMatrixWorkspace();
  return useMemo(() => idempotencyKey(`${kind}:${account}`), [kind, account]);
}
