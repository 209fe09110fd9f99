import { storeText } from '../../lib/localTexts.ts';

interface KeptId {
  readonly payload: string;
  readonly id: string;
}

/** Where the storage cannot be used, ids last as long as the window. */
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
    storeText(place, text);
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
    if (kept?.payload === text && !reset) return kept.id;
    const id = crypto.randomUUID();
    write(place, { payload: text, id });
    return id;
  };
}

/**
 * Carries a request out once, however often its answer is lost. What it finds may be long past: an
 * earlier request that came to nothing in the end (`hasLapsed`) is made anew.
 */
export async function requestOnce<Answer>(
  keyFor: KeyFor,
  payload: object,
  send: (requestId: string) => Promise<Answer>,
  hasLapsed: (answer: Answer) => boolean,
): Promise<Answer> {
  const answer = await send(keyFor(payload));
  const nextId = keyFor(payload, true);
  if (!hasLapsed(answer)) return answer;
  const anew = await send(nextId);
  keyFor(payload, true);
  return anew;
}
