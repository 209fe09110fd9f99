const MOST_CLIENTS = 128;

export function isClientId(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{48}$/.test(value);
}

/** The clients of one bridge, each bound to the account that was signed in when it registered. */
export class ClientRegistry {
  readonly #revisions = new Map<string, number>();

  register(client: string, revision: number): void {
    const [oldest] = this.#revisions.keys();
    if (oldest && this.#revisions.size >= MOST_CLIENTS) this.#revisions.delete(oldest);
    this.#revisions.set(client, revision);
  }

  isBound(client: string, revision: number): boolean {
    return this.#revisions.get(client) === revision;
  }
}
