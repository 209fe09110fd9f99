/**
 * Keeps what is meant for a recipient until it can listen, then hands everything over in order.
 *
 * Recipients are numbers: the ids of windows.
 */
export class Deliveries<Item> {
  readonly #ready = new Set<number>();
  readonly #held = new Map<number, Item[]>();
  readonly #deliver: (recipient: number, item: Item) => void;
  readonly #rank: (item: Item) => number;

  /** Held items of a lower rank go first; equal ones keep their order. */
  constructor(
    deliver: (recipient: number, item: Item) => void,
    rank: (item: Item) => number = () => 0,
  ) {
    this.#deliver = deliver;
    this.#rank = rank;
  }

  /** A recipient that listens gets it at once, any other as soon as it does. */
  send(recipient: number, item: Item): void {
    if (this.#ready.has(recipient)) this.#deliver(recipient, item);
    else this.#held.set(recipient, [...(this.#held.get(recipient) ?? []), item]);
  }

  isReady(recipient: number): boolean {
    return this.#ready.has(recipient);
  }

  holds(recipient: number, matches: (item: Item) => boolean): boolean {
    return this.#held.get(recipient)?.some(matches) ?? false;
  }

  markReady(recipient: number): void {
    this.#ready.add(recipient);
    const held = this.#held.get(recipient) ?? [];
    this.#held.delete(recipient);
    for (const item of held.toSorted((one, other) => this.#rank(one) - this.#rank(other))) {
      this.#deliver(recipient, item);
    }
  }

  /** The recipient listens no more, for instance while its page loads again. */
  markAway(recipient: number): void {
    this.#ready.delete(recipient);
  }

  /** Takes back what is still held, for instance to put something newer in its place. */
  withdraw(recipient: number, matches: (item: Item) => boolean): void {
    const held = this.#held.get(recipient);
    if (held)
      this.#held.set(
        recipient,
        held.filter((item) => !matches(item)),
      );
  }

  forget(recipient: number): void {
    this.#ready.delete(recipient);
    this.#held.delete(recipient);
  }
}
