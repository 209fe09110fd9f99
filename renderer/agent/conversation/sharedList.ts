const TAIL_LENGTH = 64;
/** A full tail keeps so many items: an answer may go on growing behind a notice. */
const STILL_CHANGING = 16;

/**
 * A list that never changes: `append` and `replace` give a new one. Near its end, where a
 * conversation changes, this costs the same in a short list and in a very long one.
 */
export class SharedList<Item> {
  /** Shared by the lists that differ only in their last items. */
  readonly #head: readonly Item[];
  readonly #tail: readonly Item[];
  #items: readonly Item[] | undefined;

  private constructor(head: readonly Item[], tail: readonly Item[]) {
    this.#head = head;
    this.#tail = tail;
  }

  static of<Item>(items: readonly Item[] = []): SharedList<Item> {
    const start = Math.max(0, items.length - TAIL_LENGTH);
    return new SharedList(items.slice(0, start), items.slice(start));
  }

  get length(): number {
    return this.#head.length + this.#tail.length;
  }

  at(index: number): Item | undefined {
    return index < this.#head.length ? this.#head[index] : this.#tail[index - this.#head.length];
  }

  append(item: Item): SharedList<Item> {
    const tail = [...this.#tail, item];
    if (tail.length <= TAIL_LENGTH) return new SharedList(this.#head, tail);
    const settled = tail.splice(0, tail.length - STILL_CHANGING);
    return new SharedList(this.#head.concat(settled), tail);
  }

  replace(index: number, item: Item): SharedList<Item> {
    const start = this.#head.length;
    return index < start
      ? new SharedList(this.#head.with(index, item), this.#tail)
      : new SharedList(this.#head, this.#tail.with(index - start, item));
  }

  /** Answers the same array each time. */
  toArray(): readonly Item[] {
    this.#items ??= this.#head.length > 0 ? this.#head.concat(this.#tail) : this.#tail;
    return this.#items;
  }
}
