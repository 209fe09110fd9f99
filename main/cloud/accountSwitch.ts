/** Counts the changes of the signed-in account, so that work begun for one never serves another. */

let revision = 0;
let signedIn = new AbortController();
const listeners = new Set<(newOwner: string | undefined) => void>();

export class AccountChangedError extends Error {
  constructor() {
    super('账号已变化，请重新打开工作台。');
    this.name = 'AccountChangedError';
  }
}

export const accountRevision = (): number => revision;

export function assertAccountRevision(captured: number): void {
  if (captured !== revision) throw new AccountChangedError();
}

/** Aborts as soon as the account that is signed in now no longer is. */
export const accountSignal = (): AbortSignal => signedIn.signal;

/** Listeners drop what belongs to the former account; they run in the order they were added. */
export function onAccountSwitch(listener: (newOwner: string | undefined) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** `newOwner` is the storage id of the account that signed in, nothing after a sign-out. */
export function switchAccount(newOwner?: string): void {
  revision += 1;
  signedIn.abort();
  signedIn = new AbortController();
  for (const listener of listeners) listener(newOwner);
}
