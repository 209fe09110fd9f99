/** For how long a request that is sent again counts as the same one. */
const LIFE_MS = 60 * 60 * 1_000;

interface KeptId {
  readonly payload: string;
  readonly id: string;
  readonly at: number;
}

/** Where the storage cannot be used, they last as long as the window. */
const keptInWindow = new Map<string, string>();

function read(place: string): KeptId | undefined {
  try {
    return (
      JSON.parse(keptInWindow.get(place) ?? localStorage.getItem(place) ?? 'null') ?? undefined
    );
  } catch {
    return undefined;
  }
}

function write(place: string, kept: KeptId): void {
  const text = JSON.stringify(kept);
  try {
    localStorage.setItem(place, text);
    keptInWindow.delete(place);
  } catch {
    keptInWindow.set(place, text);
  }
}

/**
 * The id by which the cloud recognises a request that it may have carried out already: the same as
 * long as the payload stays the same. `reset`, once the answer is there, begins a new one.
 */
export type KeyFor = (payload: object, reset?: boolean) => string;

/**
 * The ids outlive the screen, the window and a restart: a lost answer often comes with a lost
 * screen. `name` tells kinds of requests and accounts apart.
 */
export function idempotencyKey(name: string): KeyFor {
  const place = `orvane:matrix-request:${name}`;
  return (payload, reset = false) => {
    const text = JSON.stringify(payload);
    const kept = read(place);
    const isSame = kept?.payload === text && Date.now() - kept.at < LIFE_MS;
    if (isSame && !reset) return kept.id;
    const id = crypto.randomUUID();
    write(place, { payload: text, id, at: Date.now() });
    return id;
  };
}
