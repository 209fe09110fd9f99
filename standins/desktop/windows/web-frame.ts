import type { WebContents } from './web-contents.ts';

/** A page's main frame; frames inside it have no bridge and never speak to the core. */
export class WebFrameMain {
  readonly parent = null;
  readonly name = '';
  url = '';
  readonly #contents: WebContents;

  constructor(contents: WebContents) {
    this.#contents = contents;
  }

  get top(): this {
    return this;
  }

  get origin(): string {
    return URL.parse(this.url)?.origin ?? 'null';
  }

  get detached(): boolean {
    return this.isDestroyed();
  }

  isDestroyed(): boolean {
    return this.#contents.isDestroyed();
  }

  send(channel: string, ...args: unknown[]): void {
    this.#contents.send(channel, ...args);
  }

  executeJavaScript(code: string, userGesture?: boolean): Promise<unknown> {
    return this.#contents.executeJavaScript(code, userGesture);
  }
}
