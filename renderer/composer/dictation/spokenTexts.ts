import { createStore } from '../../lib/store.ts';

type Transcribe = (sound: Float32Array) => Promise<string>;

/** What the user has said in one go, until its text is handed over. */
interface Spoken {
  readonly sound: Float32Array;
  /** Only the answer to this request counts; undefined when nobody waits for one. */
  request?: symbol | undefined;
  text?: string;
}

export interface SpokenTextsHost {
  /** `isHeld`: the user had to help first, so they may no longer mean it as an order. */
  readonly take: (text: string, isHeld: boolean) => unknown;
  readonly tellFailure: (error: unknown) => void;
}

const hasFailed = ({ request, text }: Spoken) => request === undefined && text === undefined;
const isPending = ({ request, text }: Spoken) => request !== undefined && text === undefined;

/**
 * Utterances on their way to become text. Their requests run at the same time, and their texts are
 * handed over in the order in which they were spoken. One that failed holds back those behind it.
 */
export class SpokenTexts {
  readonly state = createStore({ isPending: false, hasFailed: false });
  readonly #host: SpokenTextsHost;
  #waiting: Spoken[] = [];
  #isHeld = false;
  #isHandingOver = false;

  constructor(host: SpokenTextsHost) {
    this.#host = host;
  }

  async add(sound: Float32Array, transcribe: Transcribe): Promise<void> {
    const spoken: Spoken = { sound };
    this.#waiting.push(spoken);
    await this.#ask(spoken, transcribe);
  }

  async retry(transcribe: Transcribe): Promise<void> {
    await Promise.all(
      this.#waiting.filter(hasFailed).map((spoken) => this.#ask(spoken, transcribe)),
    );
  }

  /** What is still on its way counts as failed, so that it can be tried again. */
  stopWaiting(): void {
    for (const spoken of this.#waiting.filter(isPending)) spoken.request = undefined;
    this.#show();
  }

  dropFailed(): void {
    this.#waiting = this.#waiting.filter((spoken) => !hasFailed(spoken));
    void this.#handOver();
  }

  clear(): void {
    for (const spoken of this.#waiting) spoken.request = undefined;
    this.#waiting = [];
    this.#show();
  }

  async #ask(spoken: Spoken, transcribe: Transcribe): Promise<void> {
    const request = Symbol('request');
    spoken.request = request;
    this.#show();
    try {
      const text = await transcribe(spoken.sound);
      if (spoken.request === request) spoken.text = text;
    } catch (error) {
      if (spoken.request !== request) return;
      // The same cause would be told with each sentence.
      const isKnown = this.#waiting.some(hasFailed);
      spoken.request = undefined;
      if (!isKnown) this.#host.tellFailure(error);
    }
    await this.#handOver();
  }

  async #handOver(): Promise<void> {
    this.#show();
    if (this.#isHandingOver) return;
    this.#isHandingOver = true;
    try {
      for (let next = this.#waiting[0]; next?.text !== undefined; next = this.#waiting[0]) {
        // The text stays until it is taken: whoever sends before that would send without it.
        if (next.text) await this.#host.take(next.text, this.#isHeld);
        if (this.#waiting[0] === next) this.#waiting.shift();
      }
    } finally {
      this.#isHandingOver = false;
      this.#show();
    }
  }

  #show(): void {
    const failed = this.#waiting.some(hasFailed);
    this.#isHeld = failed || (this.#isHeld && this.#waiting.length > 0);
    this.state.set({
      isPending: this.#waiting.some(isPending) || this.#waiting[0]?.text !== undefined,
      hasFailed: failed,
    });
  }
}
