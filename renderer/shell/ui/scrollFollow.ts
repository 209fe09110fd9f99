/**
 * Decides when a scrolling element jumps to its end. Growth sets a pending mark, and a jump
 * follows in the next frame if auto-scroll is on, the view is following and the user is not
 * scrolling. Scrolling up beyond this distance from the end stops the following; coming back
 * within it starts it again. The owner attaches the element first and then reports each scroll and
 * each possible growth.
 */
const NEAR_END_PX = 200;
/** A view that moved less long ago is still being moved by the user. */
const SETTLE_MS = 100;

/** Keeps a growing text at its end until the user scrolls away from it. */
export class ScrollFollower {
  #autoScroll = false;
  #onFollowingChange: ((following: boolean) => void) | undefined;
  #viewport: HTMLElement | undefined;
  #following = true;
  #pending = false;
  #moving = false;
  #lastTop = 0;
  #lastHeight = 0;
  #frame: number | undefined;
  #settle: ReturnType<typeof setTimeout> | undefined;

  configure(autoScroll: boolean, onFollowingChange?: (following: boolean) => void): void {
    this.#autoScroll = autoScroll;
    this.#onFollowingChange = onFollowingChange;
  }

  /** Returns the function that lets the element go. */
  attach(viewport: HTMLElement): () => void {
    this.#viewport = viewport;
    this.#lastTop = viewport.scrollTop;
    return () => {
      this.#viewport = undefined;
      clearTimeout(this.#settle);
      if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
      // Left set, the cancelled frame would keep #schedule from ever asking for another.
      this.#frame = undefined;
      this.#moving = false;
    };
  }

  get isFollowing(): boolean {
    return this.#following;
  }

  get isAtBottom(): boolean {
    return this.#isNearEnd(this.#viewport?.scrollHeight ?? 0);
  }

  /**
   * With a content height of 1000 and a view of 300, a top of 500 leaves 200 and is near; 499
   * leaves 201 and is not.
   */
  #isNearEnd(contentHeight: number): boolean {
    const view = this.#viewport;
    return !view || contentHeight - view.scrollTop - view.clientHeight <= NEAR_END_PX;
  }

  /**
   * Works without auto-scroll too, and ends the settling time so that new growth is followed at
   * once.
   */
  scrollToBottom(): void {
    clearTimeout(this.#settle);
    this.#moving = false;
    this.#jump();
    this.#following = true;
    this.#onFollowingChange?.(true);
  }

  /** Call it whenever the content may have become taller. */
  checkGrowth(): void {
    const height = this.#viewport?.scrollHeight ?? 0;
    if (height > this.#lastHeight) this.#pending = true;
    this.#lastHeight = height;
    this.#schedule();
  }

  handleScroll(): void {
    const top = this.#viewport?.scrollTop ?? 0;
    // Measured against the last known height: going from 700 to 650 in a view of 300 over 1000
    // leaves 50 and keeps following, even if the text has since grown to 1300.
    const movedUp = top < this.#lastTop;
    if (top !== this.#lastTop) this.#startMoving();
    this.#lastTop = top;
    // Text that grew meanwhile does not make the user's small step a large one.
    if (movedUp && this.#following && !this.#isNearEnd(this.#lastHeight)) {
      this.#pending = false;
      this.#setFollowing(false);
    } else if (!this.#following && this.isAtBottom) {
      this.#setFollowing(true);
    }
    this.checkGrowth();
  }

  #setFollowing(following: boolean): void {
    this.#following = following;
    this.#onFollowingChange?.(following);
  }

  #startMoving(): void {
    this.#moving = true;
    clearTimeout(this.#settle);
    this.#settle = setTimeout(() => {
      this.#moving = false;
      this.#schedule();
    }, SETTLE_MS);
  }

  #mayFollow(): boolean {
    return this.#autoScroll && this.#following && !this.#moving && this.#pending;
  }

  #schedule(): void {
    // One frame serves all growth until it runs. The conditions are asked again inside it, as the
    // user may have scrolled meanwhile.
    if (!this.#mayFollow() || this.#frame !== undefined) return;
    this.#frame = requestAnimationFrame(() => {
      this.#frame = undefined;
      if (this.#mayFollow()) this.#jump();
    });
  }

  #jump(): void {
    const view = this.#viewport;
    if (!view) return;
    view.scrollTo({ top: view.scrollHeight, behavior: 'instant' });
    // Noted at once, so the scroll event that this jump causes shows no change and is not taken
    // for the user's.
    this.#lastTop = view.scrollTop;
    this.#lastHeight = view.scrollHeight;
    this.#pending = false;
  }
}
