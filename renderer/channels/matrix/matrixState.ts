import type { MatrixWorkspaceSummary } from '../../../shared/matrix.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { createActionRunner } from '../actionRunner.ts';
import { matrixErrorText, matrixRequest } from './matrixRequest.ts';
import type { MatrixTabKey, MatrixWorkspace } from './matrixWorkspace.ts';
import type { PublishDraft } from './publish/publishDraft.ts';

interface LoadedSummary {
  /** Missing before the first load and after a failed one. */
  readonly info?: MatrixWorkspaceSummary | undefined;
  /** The last summary, for the screen that is to come back with what was typed there. */
  readonly former?: MatrixWorkspaceSummary;
  readonly epoch: number;
  readonly isLoading: boolean;
}

/** The workspace of one account, from when it is opened until it is discarded. */
export class MatrixState {
  readonly account: string;
  readonly summary: Store<LoadedSummary> = createStore<LoadedSummary>({
    epoch: 0,
    isLoading: true,
  });
  readonly tab = createStore<MatrixTabKey>('accounts');
  readonly actions = createActionRunner(matrixErrorText);
  readonly #ask = latestOnly();

  constructor(account: string) {
    this.account = account;
  }

  /** The returned function discards what is still under way. */
  open(): () => void {
    void this.refresh();
    // Another space may pay now. Often it is only the balance, so what is on the screen stays meanwhile.
    const stopListening = listenAppEvent(appEvents.BILLING_CHANGED, () => void this.#load(true));
    return () => {
      stopListening();
      this.#ask();
    };
  }

  readonly refresh = (): Promise<void> => this.#load(false);

  /** `keepsKnown`: nobody has asked for it, so a failure changes nothing. */
  async #load(keepsKnown: boolean): Promise<void> {
    const isLatest = this.#ask();
    this.summary.set({ ...this.summary.get(), isLoading: true });
    try {
      const info = await matrixRequest(this.account, 'summary');
      if (!isLatest()) return;
      if (!info?.scope) throw new Error('工作区不可用，请重新登录。');
      const epoch = this.summary.get().epoch + 1;
      this.summary.set({ info, former: info, epoch, isLoading: false });
    } catch (error) {
      if (!isLatest()) return;
      const { info, ...summary } = this.summary.get();
      if (keepsKnown && info) return this.summary.set({ ...summary, info, isLoading: false });
      this.actions.notice.set({ text: matrixErrorText(error), isError: true });
      this.summary.set({ ...summary, isLoading: false });
    }
  }

  readonly go = (tab: MatrixTabKey): void => {
    this.tab.set(tab);
    if (tab === 'reviews') void this.refresh();
  };
}

/** Keeps its identity for one space, so that no list loads again without need. */
export const providerFor =
  (account: string, scope: string): MatrixWorkspace['provider'] =>
  async (operation, payload) =>
    (await matrixRequest(account, 'provider', { scope, operation, payload })) as never;

const drafts = new Map<string, MatrixWorkspace['draft']>();

/** What the account is writing for one space. It waits while they look elsewhere. */
export function draftFor(account: string, scope: string): MatrixWorkspace['draft'] {
  const key = `${account} ${scope}`;
  const draft = drafts.get(key) ?? createStore<PublishDraft | undefined>(undefined);
  drafts.set(key, draft);
  return draft;
}

export const isOpen = ({ configured, active }: MatrixWorkspaceSummary): boolean =>
  configured && active;

/** What can be shown in the space's present condition. */
export function effectiveTab(tab: MatrixTabKey, info: MatrixWorkspaceSummary): MatrixTabKey {
  if (!isOpen(info)) return tab === 'plans' ? tab : 'overview';
  return tab === 'compose' && info.boundCount === 0 ? 'accounts' : tab;
}
