import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { app } from 'electron';
import type { ChangedTexts, StorageAdvice } from '../../shared/bridge.ts';
import type { SomeMessages } from '../bridge/serve.ts';
import { writeFileAtomically, writeFileAtomicallySync } from '../lib/atomicWrite.ts';
import { isMissing, isRecord } from '../lib/checks.ts';
import { mainLog } from '../lib/log.ts';

/** Windows that close have their say first: then the program's end finds no write half done. */
const PAUSE_MS = 500;
const RETRY_MS = 5_000;
/** So long a window may not know yet of what another one has stored, although they share a storage. */
const MOMENT_MS = 300;

/**
 * A copy of what the pages of all windows store. The platform stops saving that when the disk is full
 * for a moment, or empties it, while the open pages notice nothing; from then on each of them may have
 * a storage of its own. The number of a storage is the time of its latest message to the core, and the
 * copy has that of the latest one: whoever has a lower one gets the copy when its page loads.
 */
export class TextCopy {
  readonly #path: string;
  /** Undefined until a window has told all that it finds. */
  #texts: Map<string, string> | undefined;
  #number = 0;
  /** The number before the messages of the last moment. */
  #settled = 0;
  /** What the platform has on the disk may lack something, whatever its number. */
  #isAhead = false;
  /** The latest program has ended by itself, so that nothing it was told is missing. */
  #isWhole = false;
  #isFirst = true;
  #changes = 0;
  #written = 0;
  #isWriting = false;

  constructor(path: string) {
    this.#path = path;
    try {
      const stored: unknown = JSON.parse(readFileSync(path, 'utf8'));
      const { texts, number, isAhead, isWhole } = isRecord(stored) ? stored : {};
      if (!isRecord(texts) || typeof number !== 'number') throw new Error('It holds no texts');
      this.#texts = new Map(Object.entries(texts as Record<string, string>));
      this.#number = this.#settled = number;
      this.#isAhead = isAhead === true;
      this.#isWhole = isWhole === true;
    } catch (error) {
      // The next window tells all that it has. The error may quote the texts.
      if (!isMissing(error)) mainLog.error('The copy of the stored texts cannot be read');
    }
  }

  /** For a page that is loading; `found` is the number of its storage. */
  advise(found: number): StorageAdvice {
    const isFirst = this.#isFirst;
    this.#isFirst = false;
    if (!this.#texts) return 'tell all';
    if (!this.#lacksSomething(found) && !(isFirst && this.#isAhead)) {
      // A crash may have kept something from the copy.
      return isFirst && !(this.#isWhole && found === this.#number) ? 'tell all' : 'keep';
    }
    // In a running program the platform may go on without saving anything.
    this.#isAhead = !isFirst;
    this.#number = Math.max(Date.now(), this.#number + 1, found + 1);
    this.#save();
    return { texts: Object.fromEntries(this.#texts), number: this.#number, isFirst };
  }

  take({ texts, isAll, found, number }: ChangedTexts): void {
    if (isAll) this.#texts = new Map();
    if (!this.#texts) return;
    for (const [key, text] of Object.entries(texts)) {
      if (text === null) this.#texts.delete(key);
      else this.#texts.set(key, text);
    }
    // Another window has told something that this one's storage does not know of.
    if (this.#lacksSomething(found) && !isAll) this.#isAhead = true;
    this.#settled = this.#latestSettled();
    this.#number = Math.max(this.#number, number);
    this.#save();
  }

  /** Windows often answer the same event by storing something, and none has heard of the others then. */
  readonly #latestSettled = () =>
    Date.now() - this.#number < MOMENT_MS ? this.#settled : this.#number;
  readonly #lacksSomething = (found: number) => found < this.#latestSettled() - MOMENT_MS;

  /** What the core itself has put into a page's storage. */
  add(texts: Iterable<readonly [key: string, text: string]>): void {
    if (!this.#texts) return;
    for (const [key, text] of texts) this.#texts.set(key, text);
    this.#save();
  }

  /** The program ends: what is not written yet is written before this returns. */
  end(): void {
    if (this.#changes === 0) return;
    this.#isWhole = true;
    try {
      writeFileAtomicallySync(this.#path, this.#content(), { mode: 0o600 });
      this.#written = this.#changes;
    } catch (error) {
      mainLog.error('The copy of the stored texts could not be written:', error);
    }
  }

  #content(): string {
    const texts = Object.fromEntries(this.#texts ?? []);
    return JSON.stringify({
      number: this.#number,
      isAhead: this.#isAhead,
      isWhole: this.#isWhole,
      texts,
    });
  }

  #save(): void {
    this.#changes += 1;
    this.#isWhole = false;
    if (!this.#isWriting) void this.#write();
  }

  async #write(): Promise<void> {
    this.#isWriting = true;
    let waitMs = PAUSE_MS;
    while (this.#written !== this.#changes) {
      await sleep(waitMs, undefined, { ref: false });
      const changes = this.#changes;
      try {
        await writeFileAtomically(this.#path, this.#content(), { mode: 0o600 });
        this.#written = changes;
        waitMs = PAUSE_MS;
      } catch {
        // The platform has probably found no room either, and does not try again.
        this.#isAhead = true;
        waitMs = RETRY_MS;
      }
    }
    this.#isWriting = false;
  }
}

let copy: TextCopy | undefined;

/** Read when the first window asks for it. */
export const textCopy = (): TextCopy =>
  (copy ??= new TextCopy(join(app.getPath('userData'), 'stored-texts.json')));

/** Nothing to do for a program that has opened no window. */
export const endTextCopy = (): void => copy?.end();

export const textMessages = {
  changedTexts: (_window, changed) => textCopy().take(changed),
} satisfies SomeMessages;
