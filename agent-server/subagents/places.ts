const DEFAULT_PLACES = 24;

let taken = 0;
const waiting = new Set<() => void>();

function placeCount(): number {
  const count = Number(process.env['NIMBREL_MAX_CONCURRENT_SUBAGENTS']);
  return Number.isInteger(count) && count >= 1 ? count : DEFAULT_PLACES;
}

/** The one who has waited longest takes the place over. */
function leave(): void {
  const [next] = waiting;
  if (next) next();
  else taken--;
}

/** Waits until one more sub-agent may work in this process; gives the way to leave the place. */
export async function takePlace(signal: AbortSignal): Promise<() => void> {
  signal.throwIfAborted();
  if (taken < placeCount()) {
    taken++;
    return leave;
  }
  const { promise, resolve, reject } = Promise.withResolvers<() => void>();
  const enter = () => {
    waiting.delete(enter);
    signal.removeEventListener('abort', giveUp);
    resolve(leave);
  };
  const giveUp = () => {
    waiting.delete(enter);
    reject(signal.reason);
  };
  waiting.add(enter);
  signal.addEventListener('abort', giveUp, { once: true });
  return promise;
}
