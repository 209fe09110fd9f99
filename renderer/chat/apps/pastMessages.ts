/** An honest app may send a few; more within a second would leave the window no time. */
const MOST_IN_SECOND = 500;
const SECOND_MS = 1_000;
/** How long messages of a closed app may still come in; nobody can tell whose they were. */
const REST_MS = 5_000;

/** For each page around an app: who counts the messages that come past it. */
const counters = new Map<Window, (event: MessageEvent) => void>();
let floodedAt = -Infinity;

function isPast(proxy: Window, source: MessageEventSource | null): boolean {
  // A frame that is gone again belonged to an app that embeds frames.
  if (!source) return proxy.length > 0 && Boolean(proxy[0]?.length);
  const { parent } = source as Window;
  return parent === proxy || (!!parent && parent !== source && isPast(proxy, parent));
}

/** Such a message is for nobody, so that no other listener spends time on it. */
function drop(event: MessageEvent): void {
  if (!event.source) {
    event.stopImmediatePropagation();
    if (event.timeStamp - floodedAt < REST_MS) return;
  }
  for (const [proxy, count] of counters) {
    if (!isPast(proxy, event.source)) continue;
    event.stopImmediatePropagation();
    count(event);
  }
}

/**
 * An app could send to the window itself instead of the page around it, which passes on only so much
 * at a time. `onFlood` hears when it does so without pause. Call it before anything else listens.
 */
export function guardPast(proxy: Window, closed: AbortSignal, onFlood: () => void): void {
  let second = 0;
  let count = 0;
  counters.set(proxy, ({ timeStamp }) => {
    if (timeStamp - second > SECOND_MS) [second, count] = [timeStamp, 0];
    count += 1;
    if (count < MOST_IN_SECOND) return;
    floodedAt = timeStamp;
    onFlood();
  });
  closed.addEventListener('abort', () => counters.delete(proxy));
  window.addEventListener('message', drop);
}
