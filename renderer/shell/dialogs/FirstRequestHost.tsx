import { Fragment, type ReactNode, useSyncExternalStore } from 'react';
import type { Store } from '../../lib/store.ts';

interface FirstRequestHostProps<Request> {
  /** The open requests, the oldest first. */
  requests: Pick<Store<readonly Request[]>, 'get' | 'subscribe'>;
  children: (request: Request) => ReactNode;
}

/** Shows one request at a time. Each gets a dialog of its own, without what was typed before. */
export function FirstRequestHost<Request extends { id: string | number }>({
  requests,
  children,
}: FirstRequestHostProps<Request>) {
  const [first] = useSyncExternalStore(requests.subscribe, requests.get);
  return first && <Fragment key={first.id}>{children(first)}</Fragment>;
}
