import { useSyncExternalStore } from 'react';

/** A value that lives outside React. It keeps the same object until `set` is called. */
export interface Store<Value> {
  get: () => Value;
  set: (value: Value) => void;
  /** Calls `listener` after each change; the returned function ends that. */
  subscribe: (listener: () => void) => () => void;
}

export function createStore<Value>(initial: Value): Store<Value> {
  const listeners = new Set<() => void>();
  let current = initial;
  return {
    get: () => current,
    set(value) {
      if (Object.is(value, current)) return;
      current = value;
      listeners.forEach((listener) => listener());
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
  };
}

const same = <Value>(value: Value): Value => value;

/**
 * Draws again when the store's value changes, or, with `select`, when the selected part does.
 * `select` must give the same object for the same value.
 */
export function useStore<Value>(store: Store<Value>): Value;
export function useStore<Value, Part>(store: Store<Value>, select: (value: Value) => Part): Part;
export function useStore<Value>(store: Store<Value>, select: (value: Value) => unknown = same) {
  return useSyncExternalStore(store.subscribe, () => select(store.get()));
}
