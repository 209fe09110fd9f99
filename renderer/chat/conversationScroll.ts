/** Nearer to the end than this counts as being at the end. */
const NEAR_END_PX = 200;
/** A view that moved less long ago is still being moved by the user. */
const SETTLE_MS = 100;

/**
 * Keeps a conversation at its end while it grows, until the user scrolls away from it. The view
 * counts from its end, so at the end nothing has to be done; only after a small step up the text
 * has to be caught up with.
 */
export class ConversationFollower {
  readonly #view: HTMLElement;
  readonly #growth: ResizeObserver;
  readonly #content: Element;
  #settle: ReturnType<typeof setTimeout> | undefined;
  #isFollowing = true;
  #isFirstSize = false;

  constructor(view: HTMLElement, content: Element) {
    this.#view = view;
    this.#content = content;
    this.#growth = new ResizeObserver(() => this.#catchUp());
  }

  scrollToBottom(): void {
    clearTimeout(this.#settle);
    this.#settle = undefined;
    this.#view.scrollTop = 0;
    this.#follow(true);
  }

  /** To be called just before `line` folds something out or away: it stays where the user sees it. */
  holdStill(line: Element, isOpening: boolean): void {
    const { top: viewTop, height } = this.#view.getBoundingClientRect();
    const { top } = line.getBoundingClientRect();
    // What comes out below the lowest lines would not be seen.
    const wanted = isOpening ? Math.min(top, viewTop + height / 2) : top;
    this.#growth.disconnect();
    requestAnimationFrame(() => {
      this.#view.scrollTop += line.getBoundingClientRect().top - wanted;
      this.handleScroll();
    });
  }

  readonly handleScroll = (): void => {
    const distance = -this.#view.scrollTop;
    this.#follow(distance <= NEAR_END_PX);
    this.#growth.disconnect();
    clearTimeout(this.#settle);
    if (!this.#isFollowing || distance < 1) return;
    this.#settle = setTimeout(() => {
      this.#settle = undefined;
      // The first call tells the size as it is; the conversation has to grow before it is followed.
      this.#isFirstSize = true;
      this.#growth.observe(this.#content);
    }, SETTLE_MS);
  };

  /** Text that grows below what the user reads must not move it; at the end it moves. */
  #follow(isFollowing: boolean): void {
    if (isFollowing === this.#isFollowing) return;
    this.#isFollowing = isFollowing;
    this.#view.style.overflowAnchor = isFollowing ? 'none' : 'auto';
  }

  #catchUp(): void {
    if (this.#isFirstSize) this.#isFirstSize = false;
    else if (this.#isFollowing) this.#view.scrollTop = 0;
  }

  close(): void {
    clearTimeout(this.#settle);
    this.#growth.disconnect();
  }
}
