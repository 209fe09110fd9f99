import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { app } from 'electron';
import type { ChangedText, StorageAdvice } from '../../shared/bridge.ts';
import { TIME_PREFIX } from '../bridge/changedTexts.ts';
import type { SomeMessages } from '../bridge/serve.ts';
import { writeFileAtomically, writeFileAtomicallySync } from '../lib/atomicWrite.ts';
import { isMissing } from '../lib/checks.ts';
import { mainLog } from '../lib/log.ts';

/** Windows that close have their say first: then the program's end finds no write half done. */
const PAUSE_MS = 500;
/** Writing holds the core up, the longer the more there is: so it rests afterwards. */
const CHARACTERS_PER_MS = 1_000;

interface StoredCopy {
  /** Earlier versions wrote down the texts by their keys, and one time for all. */
  readonly texts: readonly ChangedText[] | Readonly<Record<string, string>>;
  readonly number: number;
}

/**
 * A copy of what the pages of all windows store. The platform stops saving that when the disk is full for
 * a moment, or empties it, while the open pages notice nothing; from then on each of them may have a
 * storage of its own. So each page compares its storage with this copy when it loads, and of each text
 * the later state counts.
 */
export class TextCopy {
  readonly #path: string;
  /** Removed ones too: another storage may still have them. */
  readonly #texts = new Map<string, ChangedText>();
  #isChanged = false;
  #isWriting = false;

  constructor(path: string) {
    this.#path = path;
    try {
      const { texts, number }: StoredCopy = JSON.parse(readFileSync(path, 'utf8'));
      const all = Array.isArray(texts)
        ? texts
        : Object.entries(texts).map(([key, text]) => ({ key, text, time: number }));
      for (const changed of all) {
        // An earlier version that ran in between took the times for texts.
        if (!changed.key.startsWith(TIME_PREFIX)) this.#texts.set(changed.key, changed);
      }
    } catch (error) {
      // The next window tells all that it has. The error may quote the texts.
      if (!isMissing(error)) mainLog.error('The copy of the stored texts cannot be read');
    }
  }

  /** Asked by a page that is loading; `times` says when each text of its storage was changed. */
  advise(times: ReadonlyMap<string, number>): StorageAdvice {
    const isLater = (time: number, other = -1) => time > other;
    return {
      later: [...this.#texts.values()].filter(({ key, time }) => isLater(time, times.get(key))),
      unknown: [...times]
        .filter(([key, time]) => isLater(time, this.#texts.get(key)?.time))
        .map(([key]) => key),
    };
  }

  take(changed: ChangedText): void {
    const known = this.#texts.get(changed.key)?.time ?? 0;
    // A window with a storage of its own may tell late. What has no time found no room for it.
    if (changed.time > 0 && changed.time < known) return;
    this.#texts.set(changed.key, changed);
    this.#isChanged = true;
    if (!this.#isWriting) void this.#write();
  }

  /** The program ends: what is not written yet is written before this returns. */
  end(): void {
    if (!this.#isWriting) return;
    try {
      writeFileAtomicallySync(this.#path, this.#content(), { mode: 0o600 });
    } catch (error) {
      mainLog.error('The copy of the stored texts could not be written:', error);
    }
  }

  readonly #content = () => JSON.stringify({ texts: [...this.#texts.values()] });

  /** Tries again until there is room. */
  async #write(): Promise<void> {
    this.#isWriting = true;
    while (this.#isChanged) {
      await sleep(PAUSE_MS, undefined, { ref: false });
      this.#isChanged = false;
      const content = this.#content();
      await writeFileAtomically(this.#path, content, { mode: 0o600 }).catch(() => {
        this.#isChanged = true;
      });
      await sleep(content.length / CHARACTERS_PER_MS, undefined, { ref: false });
    }
    this.#isWriting = false;
  }
}

let copy: TextCopy | undefined;

/** Read when the first window asks for it. */
export const textCopy = (): TextCopy =>
  (copy ??= new TextCopy(join(app.getPath('userData'), 'stored-texts.json')));

export const endTextCopy = (): void => copy?.end();

export const textMessages = {
  changedText: (_window, changed) => textCopy().take(changed),
} satisfies SomeMessages;
