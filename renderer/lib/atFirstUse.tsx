import { type ComponentType, type ReactNode, useEffect } from 'react';
import { createStore, useStore } from './store.ts';

/**
 * A dialog or card whose code comes when it is first drawn. Unlike React's `lazy`, which holds back
 * whatever had to wait for a third of a second, it shows as soon as the code is there.
 */
export function atFirstUse<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  waiting: ReactNode = null,
) {
  const loaded = createStore<ComponentType<Props> | null>(null);
  return function AtFirstUse(props: Props) {
    const Component = useStore(loaded);
    useEffect(() => void load().then(loaded.set), []);
    return Component ? <Component {...props} /> : waiting;
  };
}
