import { randomUUID } from 'node:crypto';
import { TURN_ENDED } from '../contracts.ts';
import type { Message } from '../sessions/messages.ts';
import type { SessionMode } from '../sessions/sessionStore.ts';

/** Unlike a stop, the end of the program is nothing that the user has asked of the turn. */
const PROGRAM_ENDS = new DOMException('The program ends.', 'AbortError');

/** One running turn of a session, as the user steers, pauses and stops it. */
export class Run {
  readonly id = randomUUID();
  readonly #controller = new AbortController();
  readonly signal: AbortSignal;
  readonly #parent: Run | undefined;
  readonly #steers: Message[] = [];
  #takesSteers = true;
  #pause: PromiseWithResolvers<void> | undefined;
  /** What the window showed when its message began the turn: another window cannot allow more. */
  startMode: SessionMode | undefined;
  /** What the user has read of this turn once and need not read again. */
  readonly told = new Set<string>();
  /** Stores what has come of the current answer, for a window that loads the session now. */
  saveAnswer: () => void = () => {};

  readonly #ended = Promise.withResolvers<void>();
  /** Resolves when the turn has been stored whole. */
  readonly ended = this.#ended.promise;

  /** A sub-agent's run pauses and stops with that of its parent, and may do no more than it. */
  constructor(parent?: Run) {
    const { signal } = this.#controller;
    this.signal = parent ? AbortSignal.any([signal, parent.signal]) : signal;
    this.startMode = parent?.startMode;
    this.#parent = parent;
  }

  /** A turn that broke off may leave tools and questions behind: they stop. */
  leave(): void {
    this.#controller.abort(TURN_ENDED);
  }

  end(): void {
    this.#ended.resolve();
  }

  stop(): void {
    this.#controller.abort();
  }

  cutOff(): void {
    this.#controller.abort(PROGRAM_ENDS);
  }

  get isCutOff(): boolean {
    return this.signal.reason === PROGRAM_ENDS;
  }

  /** A window that found the run on loading names it with a prefix. */
  isCalled(id: string): boolean {
    return id === this.id || id === `resume_${this.id}`;
  }

  get paused(): boolean {
    return this.#pause !== undefined || this.#parent?.paused === true;
  }

  set paused(paused: boolean) {
    if (paused) {
      this.#pause ??= Promise.withResolvers();
      return;
    }
    this.#pause?.resolve();
    this.#pause = undefined;
  }

  /** The result of `work`; fails as soon as the run is stopped, whatever `work` does. */
  async unlessStopped<T>(work: Promise<T>): Promise<T> {
    const stopped = Promise.withResolvers<never>();
    const stop = () => stopped.reject(this.signal.reason);
    this.signal.addEventListener('abort', stop, { once: true });
    if (this.signal.aborted) stop();
    try {
      return await Promise.race([stopped.promise, work]);
    } finally {
      this.signal.removeEventListener('abort', stop);
    }
  }

  /** Resolves when the run may go on; fails when it was stopped. */
  async untilResumed(): Promise<void> {
    if (this.#parent) await this.unlessStopped(this.#parent.untilResumed());
    while (this.#pause) await this.unlessStopped(this.#pause.promise);
    this.signal.throwIfAborted();
  }

  /** False once the last model request has been answered. */
  steer(message: Message): boolean {
    if (this.#takesSteers && !this.signal.aborted) this.#steers.push(message);
    return this.#takesSteers && !this.signal.aborted;
  }

  takeSteers(): Message[] {
    return this.#steers.splice(0);
  }

  /** Another answer follows after all: messages are taken again. */
  goOn(): void {
    this.#takesSteers = true;
  }

  /** True when nothing is left to answer; no message is taken from then on. */
  finish(): boolean {
    this.#takesSteers = this.#steers.length > 0;
    return !this.#takesSteers;
  }
}
