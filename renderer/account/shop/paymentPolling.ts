const orderPollIntervalMs = 5_000;

interface PaymentWatch {
  /** In seconds. */
  expiresAt: number;
  fetchState: () => Promise<string>;
  /** The order is no longer pending. */
  onSettled: (state: string) => void;
  /** The code has run out; `isChecked` when the order was seen to be unpaid after that. */
  onExpired: (isChecked: boolean) => void;
  /** Polling goes on; `isChecked` is false after a failed query. */
  onWaiting: (isChecked: boolean) => void;
}

/** Asks for an order's state until it is settled or its code expires. Returns what ends that. */
export function watchPayment(watch: PaymentWatch): () => void {
  const leftMs = () => Math.max(0, watch.expiresAt * 1_000 - Date.now());
  const schedule = () => setTimeout(() => void poll(), Math.min(orderPollIntervalMs, leftMs()));
  let timer = schedule();
  let isStopped = false;

  async function poll(): Promise<void> {
    // Noted first: only a query begun after the expiry has seen every payment by this code.
    const hasExpired = leftMs() === 0;
    const state = await watch.fetchState().catch(() => undefined);
    if (isStopped) return;
    if (state && state !== 'pending') return watch.onSettled(state);
    if (hasExpired) return watch.onExpired(state !== undefined);
    timer = schedule();
    watch.onWaiting(state !== undefined);
  }

  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}
