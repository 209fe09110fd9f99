import { createStore, type Store } from '../lib/store.ts';

export interface Notice {
  readonly text: string;
  readonly isError?: boolean;
}

export interface ActionRunner {
  readonly isBusy: Store<boolean>;
  /** What came of the last action. */
  readonly notice: Store<Notice | undefined>;
  /**
   * Runs one action of the user and notes its outcome, a success only with a text for it. Tells
   * whether it succeeded. While another action runs, nothing happens.
   */
  readonly perform: (action: () => unknown, success?: string) => Promise<boolean>;
  /** Runs an action that words its own success. */
  readonly report: (action: () => Promise<string>) => Promise<boolean>;
}

export function createActionRunner(explain: (error: unknown) => string): ActionRunner {
  const isBusy = createStore(false);
  const notice = createStore<Notice | undefined>(undefined);
  async function report(action: () => Promise<string>): Promise<boolean> {
    // The store is read, not what is drawn: that lags behind a double click.
    if (isBusy.get()) return false;
    isBusy.set(true);
    notice.set(undefined);
    try {
      const text = await action();
      if (text) notice.set({ text });
      return true;
    } catch (error) {
      notice.set({ text: explain(error), isError: true });
      return false;
    } finally {
      isBusy.set(false);
    }
  }
  return {
    isBusy,
    notice,
    report,
    perform: (action, success = '') =>
      report(async () => {
        await action();
        return success;
      }),
  };
}
