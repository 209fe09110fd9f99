import type { JsonObject } from '../../../shared/jsonObject.ts';
import { ORDER_MEMORY_MS, type SorvelOrderRecord, type SorvelOrders } from './contracts.ts';

const isRemembered = ({ at }: SorvelOrderRecord) => Date.now() - at < ORDER_MEMORY_MS;

/** What has been sent in the last day, so that nothing is paid twice. */
export class OrderBook {
  readonly #orders: SorvelOrders;
  readonly #save: (orders: SorvelOrders) => Promise<void>;

  constructor(orders: SorvelOrders, save: (orders: SorvelOrders) => Promise<void>) {
    this.#orders = orders;
    this.#save = save;
  }

  find(digest: string): SorvelOrderRecord | undefined {
    const order = Object.hasOwn(this.#orders, digest) ? this.#orders[digest] : undefined;
    return order && isRemembered(order) ? order : undefined;
  }

  forget(digest: string): void {
    delete this.#orders[digest];
  }

  /** Call it before sending: it is stored once this has resolved. */
  async begin(digest: string, data: JsonObject): Promise<void> {
    for (const [other, order] of Object.entries(this.#orders)) {
      if (!isRemembered(order)) this.forget(other);
    }
    this.#orders[digest] = { at: Date.now(), data };
    await this.#save(this.#orders);
  }

  /** Forgets an order that was surely not taken. */
  async undo(digest: string): Promise<void> {
    this.forget(digest);
    await this.#save(this.#orders);
  }

  /** Keeps the time at which it was sent. */
  async settle(digest: string, data: JsonObject): Promise<void> {
    this.#orders[digest] = { at: this.#orders[digest]?.at ?? Date.now(), data };
    await this.#save(this.#orders);
  }
}
