export interface WorldLink {
  /** The function under this number in the other world. Its `first` has number 0. */
  remoteFunction(id: number): (...args: unknown[]) => unknown;
  /** What the other world has given to the call that is being answered. */
  givenArguments(): readonly unknown[];
}

/**
 * Joins the page's scripts with the preload's, which share the document but no variables: values are
 * copied, functions become calls, of an error only the message passes. Both sides run this function
 * from its source text, so it must not use anything from outside its own body.
 */
export function linkWorlds(own: string, other: string, first?: Function): WorldLink {
  type Encoded = { kind: string; value?: any };

  // The page's scripts may replace these later.
  const Message = CustomEvent;
  const dispatch = window.dispatchEvent.bind(window);
  const functions = new Map<number, Function>();
  let functionCount = 0;
  /** Whatever the other world can no longer call need not be kept there. */
  const released = new FinalizationRegistry((id: number) => tell('release', id));
  const promises = new Map<number, PromiseWithResolvers<unknown>>();
  let promiseCount = 0;
  let answer: any;
  let given: readonly unknown[] = [];

  function tell(name: string, detail: unknown) {
    dispatch(new Message(`${other}-${name}`, { detail }));
  }

  function listen(name: string, receive: (detail: any) => void) {
    window.addEventListener(`${own}-${name}`, (event) => {
      event.stopImmediatePropagation();
      if (event instanceof Message) receive(event.detail);
    });
  }

  function messageOf(error: unknown): string {
    return error instanceof Error ? error.message : String(error);
  }

  function offer(func: Function): number {
    functions.set(++functionCount, func);
    return functionCount;
  }

  function watch(promise: Promise<unknown>): number {
    const number = ++promiseCount;
    promise.then(
      (value) => settle(number, () => ({ value: encode(value) })),
      (error) => settle(number, () => ({ error: messageOf(error) })),
    );
    return number;
  }

  function settle(number: number, outcome: () => object) {
    try {
      tell('settle', { number, ...outcome() });
    } catch (error) {
      tell('settle', { number, error: messageOf(error) });
    }
  }

  function isPlain(value: object): boolean {
    return Object.prototype.toString.call(value) === '[object Object]';
  }

  /** Whether the value holds something that the browser's own copying would lose or refuse. */
  function isAlive(value: unknown, seen = new Set<unknown>()): boolean {
    if (typeof value === 'function') return true;
    if (typeof value !== 'object' || value === null || seen.has(value)) return false;
    if (value instanceof Promise || value instanceof Error) return true;
    seen.add(value);
    const hasMembers = Array.isArray(value) || isPlain(value);
    return hasMembers && Object.values(value).some((member) => isAlive(member, seen));
  }

  function encode(value: unknown): Encoded {
    if (typeof value === 'function') return { kind: 'function', value: offer(value) };
    if (typeof value !== 'object' || value === null || !isAlive(value)) {
      return { kind: 'value', value };
    }
    if (value instanceof Promise) return { kind: 'promise', value: watch(value) };
    if (value instanceof Error) return { kind: 'error', value: value.message };
    if (Array.isArray(value)) return { kind: 'list', value: value.map(encode) };
    if (!isPlain(value)) return { kind: 'value', value };
    return {
      kind: 'record',
      value: Object.entries(value).map(([key, item]) => [key, encode(item)]),
    };
  }

  function decode({ kind, value }: Encoded): unknown {
    switch (kind) {
      case 'function':
        return remoteFunction(value);
      case 'promise': {
        const promise = Promise.withResolvers<unknown>();
        promises.set(value, promise);
        return promise.promise;
      }
      case 'error':
        return new Error(value);
      case 'list':
        return value.map(decode);
      case 'record':
        return Object.fromEntries(
          value.map(([key, item]: [string, Encoded]) => [key, decode(item)]),
        );
      default:
        return value;
    }
  }

  function remoteFunction(id: number) {
    const call = (...args: unknown[]): unknown => {
      // The other world has answered when `tell` returns; calls made meanwhile are answered before.
      answer = null;
      tell('call', { id, args: args.map(encode) });
      const outcome = answer;
      answer = null;
      if (!outcome) throw new Error('An object could not be cloned.');
      if (outcome.error !== undefined) throw new Error(outcome.error);
      return decode(outcome.value);
    };
    // The first one is asked for anew each time.
    if (id > 0) released.register(call, id);
    return call;
  }

  listen('answer', (detail) => (answer = detail));
  listen('call', (detail) => {
    let outcome: object;
    const before = given;
    try {
      given = detail.args.map(decode);
      outcome = { value: encode(functions.get(detail.id)?.(...given)) };
    } catch (error) {
      outcome = { error: messageOf(error) };
    }
    given = before;
    tell('answer', outcome);
  });
  listen('release', (id) => functions.delete(id));
  listen('settle', ({ number, error, value }) => {
    const promise = promises.get(number);
    promises.delete(number);
    if (error === undefined) promise?.resolve(decode(value));
    else promise?.reject(new Error(error));
  });
  if (first) functions.set(0, first);
  return { remoteFunction, givenArguments: () => given };
}
