import { useEffect } from 'react';
import { latestOnly } from './latestOnly.ts';
import { createStore, useStore } from './store.ts';

interface LoadedList<Entry> {
  /** Undefined until it could be read for the first time. */
  readonly entries: readonly Entry[] | undefined;
  readonly isLoading: boolean;
  /** Why it could not be read the last time. */
  readonly error: string;
}

/**
 * A hook for a list that lives outside the window. Each screen that shows it reads it anew; until the
 * answer is there, and when there is none, the last one stays.
 */
export function createListHook<Entry, Place = void>(
  read: (place: Place) => Promise<readonly Entry[]>,
  explain: (error: unknown) => string,
) {
  const list = createStore<LoadedList<Entry>>({ entries: undefined, isLoading: true, error: '' });
  const ask = latestOnly();

  async function load(place: Place): Promise<void> {
    const isLatest = ask();
    const finish = (change: Partial<LoadedList<Entry>>) => {
      if (isLatest()) list.set({ ...list.get(), isLoading: false, ...change });
    };
    list.set({ ...list.get(), isLoading: true, error: '' });
    await read(place).then(
      (entries) => finish({ entries }),
      (error: unknown) => finish({ error: explain(error) }),
    );
  }

  return (place: Place) => {
    useEffect(() => void load(place), [place]);
    return { ...useStore(list), reload: () => load(place) };
  };
}
