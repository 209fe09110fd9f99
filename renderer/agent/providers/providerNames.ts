import { createStore } from '../../lib/store.ts';

/** What the providers are called, by id, as far as the agent has told. Ids are for programs. */
export const providerNames = createStore<Readonly<Record<string, string>>>({});

export function noteProviderName(id: string, name: string): void {
  const known = providerNames.get();
  if (name && known[id] !== name) providerNames.set({ ...known, [id]: name });
}

export const providerName = (id: string): string => providerNames.get()[id] ?? id;
