/** Browsers count a click or key as recent for about five seconds. */
const RECENT_MS = 6_000;
const ANSWER_LIMIT_MS = 1_000;
/** An honest page may focus a field of its own when it begins. */
const GRABS_LIMIT = 3;

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/**
 * What the user does in an app. Its page could claim anything, so the page between it and this
 * window is asked: browsers tell the pages around a frame when it was clicked or typed in.
 */
export class AppUse {
  readonly closed: AbortSignal;
  readonly #frame: HTMLIFrameElement;
  #countedAt = -Infinity;
  #grabbedAt = -Infinity;

  /** `onSpying` hears of an app that takes the keyboard again and again. */
  constructor(frame: HTMLIFrameElement, closed: AbortSignal, onSpying: () => void) {
    this.#frame = frame;
    this.closed = closed;
    this.#guardKeyboard(onSpying);
  }

  /** Whether the user has just clicked or typed in the app. */
  async isRecent(): Promise<boolean> {
    // The keys that follow were meant for the place that the app took the keyboard from.
    return performance.now() - this.#grabbedAt > RECENT_MS && (await this.#ask());
  }

  /** Whether there is a recent click or key that no earlier call has counted. */
  async takeRecent(): Promise<boolean> {
    // Until then, a new click or key cannot be told from the one that was counted last.
    await pause(this.#countedAt + RECENT_MS - performance.now());
    const isRecent = await this.isRecent();
    if (isRecent) this.#countedAt = performance.now();
    return isRecent;
  }

  /** Tells the page between the app and this window something. */
  tell(message: object, ...ports: MessagePort[]): void {
    this.#frame.contentWindow?.postMessage(message, '*', ports);
  }

  async #ask(): Promise<boolean> {
    const { port1, port2 } = new MessageChannel();
    const { promise, resolve } = Promise.withResolvers<unknown>();
    port1.addEventListener('message', ({ data }) => resolve(data));
    port1.start();
    this.tell({ method: 'orvane/is-in-use' }, port2);
    const answer = await Promise.race([promise, pause(ANSWER_LIMIT_MS)]);
    port1.close();
    return answer === true;
  }

  /** An app gets the keyboard by a click or the Tab key. It may not take it from somebody who writes. */
  #guardKeyboard(onSpying: () => void): void {
    const signal = this.closed;
    let lastKey = '';
    let grabs = 0;
    const check = async ({ target }: FocusEvent) => {
      await pause(0);
      // What the frame has just lost itself it takes from nobody.
      const isTaken = document.activeElement === this.#frame && target !== this.#frame;
      if (!isTaken || lastKey === 'Tab') return;
      const isClicked = this.#frame.matches(':hover') && (await this.#ask());
      this.#grabbedAt = isClicked ? -Infinity : performance.now();
      if (isClicked) return;
      if (target instanceof HTMLElement) target.focus({ preventScroll: true });
      grabs += 1;
      if (grabs === GRABS_LIMIT) onSpying();
    };
    document.addEventListener('keydown', ({ key }) => (lastKey = key), { signal, capture: true });
    document.addEventListener('focusout', (event) => void check(event), { signal });
  }
}
