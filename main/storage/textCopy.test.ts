/*
 * Plays the platform, its windows and program starts against a TextCopy in a temporary file.
 * Storages are plain objects, and windows are event targets joined to the copy by the real
 * followStorage; a page asks for advice when it opens and, in most tests, tells its changes when
 * it closes. A start is a new TextCopy on the same path. The helpers share a faked clock and
 * stubbed globals, so the work of a window must be synchronous and go through openWindow.
 */
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { followStorage } from '../bridge/changedTexts.ts';
import { TextCopy } from './textCopy.ts';

type Texts = Record<string, string>;

const storageMethods = {
  getItem(this: Texts, key: string) {
    return Object.hasOwn(this, key) ? this[key] : null;
  },
  setItem(this: Texts, key: string, text: string) {
    this[key] = text;
  },
  removeItem(this: Texts, key: string) {
    delete this[key];
  },
};
/** What the platform has of the windows' storage, as it stands or as it was saved. */
const storageWith = (texts: Texts = {}): Texts =>
  Object.assign(Object.create(storageMethods), texts);

function openWindow(copy: TextCopy, storage: Texts) {
  const page = new EventTarget();
  // All windows live in one process, so the globals are pointed at this window's storage and page
  // before its code runs.
  const inPage = (work: () => void) => {
    vi.stubGlobal('localStorage', storage);
    vi.stubGlobal('window', page);
    work();
  };
  let note = (_key: string) => {};
  // Date stands still by itself. Moving it a second per window and per change gives later changes
  // later times, which decides whose text wins.
  vi.advanceTimersByTime(1_000);
  inPage(() => {
    note = followStorage(
      (times) => copy.advise(times),
      (changed) => copy.take(changed),
    );
  });
  return {
    change: (key: string, text?: string) =>
      inPage(() => {
        vi.advanceTimersByTime(1_000);
        if (text === undefined) delete storage[key];
        else storage[key] = text;
        note(key);
      }),
    close: () => inPage(() => page.dispatchEvent(new Event('pagehide'))),
  };
}

let path = '';
beforeEach(() => {
  // Only Date is faked: the copy waits with the timers of node:timers/promises, which have to run
  // for real.
  vi.useFakeTimers({ toFake: ['Date'] });
  // No window here tells anything before it closes.
  vi.stubGlobal('setTimeout', () => {});
  path = join(mkdtempSync(join(tmpdir(), 'text-copy-')), 'texts.json');
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
  rmSync(dirname(path), { recursive: true, force: true });
});

/** Leaves out the times that lie beside the texts. */
const textsIn = (storage: Texts): Texts =>
  Object.fromEntries(Object.entries(storage).filter(([key]) => !key.includes(':')));

/** The texts that the first window of the next start finds, where the platform has saved `saved`. */
function startWith(saved: Texts): Texts {
  const storage = storageWith(saved);
  const copy = new TextCopy(path);
  openWindow(copy, storage).close();
  copy.end();
  return textsIn(storage);
}

/** A first start with a window that has stored two texts. */
function begin() {
  const copy = new TextCopy(path);
  // `old` is put in without a time, whereas `groups` is changed through the window.
  const storage = storageWith({ old: '1' });
  const window = openWindow(copy, storage);
  window.change('groups', 'a');
  window.close();
  return { copy, storage, window };
}

test('what the platform no longer saves, or has emptied, is there at the next start', () => {
  const { copy, storage, window } = begin();
  // Taken before the changes below: the platform has saved `groups` as `a` and still has `old`,
  // whose removal must win too.
  const saved = { ...storage };
  window.change('groups', 'b');
  window.change('old');
  copy.end();
  const expected = { groups: 'b' };
  expect(startWith(saved)).toEqual(expected);
  expect(startWith({})).toEqual(expected);
  expect(statSync(path).mode & 0o777).toBe(process.platform === 'win32' ? 0o666 : 0o600);
});

test('a full storage that the platform has emptied gets all its texts back', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const texts = Object.fromEntries(
    Array.from({ length: 50 }, (_, index) => [`text ${index}`, '1']),
  );
  const copy = new TextCopy(path);
  openWindow(copy, storageWith(texts)).close();
  const emptied = storageWith();
  // Fifty texts with a time beside each would need 100 places, and there are 60. So the texts must
  // all get in, even if times find no room.
  vi.spyOn(storageMethods, 'setItem').mockImplementation(function (this: Texts, key, text) {
    if (Object.keys(this).length === 60) throw new Error('It is full');
    this[key] = text;
  });
  openWindow(copy, emptied);
  expect(textsIn(emptied)).toEqual(texts);
});

test('windows that no longer share a storage lose nothing to each other', () => {
  const { copy, storage, window } = begin();
  const own = storageWith(storage);
  // The platform has emptied its store, and only a window that opens now finds that out.
  const later = storageWith();
  const third = openWindow(copy, later);
  expect(later).toMatchObject({ old: '1', groups: 'a' });
  window.change('groups', 'b');
  third.change('tasks', 'c');
  third.close();
  const all = { old: '1', groups: 'b', tasks: 'c' };
  openWindow(copy, own).close();
  expect(own).toMatchObject(all);
  copy.end();
  for (const saved of [storage, later, own]) expect(startWith(saved)).toEqual(all);
});

test('of two windows that no longer share a storage the later change counts, whoever tells first', () => {
  const { copy, storage } = begin();
  const own = storageWith(storage);
  const [window, other] = [openWindow(copy, storage), openWindow(copy, own)];
  // The earlier change is told last, since the other window closes first. The copy must drop it
  // for its time, not for its order.
  window.change('groups', 'earlier');
  other.change('groups', 'later');
  other.close();
  window.close();
  copy.end();
  for (const saved of [storage, own]) expect(startWith(saved)).toMatchObject({ groups: 'later' });
});

test('a page finds the latest texts, whichever storage the platform gives its window', () => {
  // Here each change is told at once.
  vi.stubGlobal('setTimeout', (work: () => void) => work());
  let seed = 1;
  // A seeded generator, so a failing run repeats exactly. The product stays below 2 ** 53 and so
  // is exact.
  const upTo = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count;
  let copy = new TextCopy(path);
  const open = (storage: Texts) => ({ storage, page: openWindow(copy, storage) });
  let windows = [open(storageWith())];
  const latest: Texts = {};
  for (let step = 0; step < 2_000; step++) {
    const place = upTo(windows.length);
    const { storage, page } = windows[place]!;
    const key = 'abc'[upTo(3)]!;
    // Of the 40 values 20 change a text, 5 remove one, 10 reload a page, 4 open another window and
    // 1 restarts the program. The `delete` can sit in the condition because it yields true and is
    // reached only for 20 to 24.
    const act = upTo(40);
    if (act < 20) page.change(key, (latest[key] = String(step)));
    else if (act < 25 && delete latest[key]) page.change(key);
    else if (act < 35) {
      page.close();
      windows[place] = open(storage);
      expect(textsIn(storage)).toEqual(latest);
    } else if (act < 39) {
      windows.push(open(upTo(2) > 0 ? storage : storageWith()));
      expect(textsIn(windows.at(-1)!.storage)).toEqual(latest);
    } else {
      copy.end();
      copy = new TextCopy(path);
      windows = [open(storage)];
      expect(textsIn(storage)).toEqual(latest);
    }
  }
});

test('a change that a page could not tell any more is told by the next one', () => {
  const { copy, storage } = begin();
  const crashing = openWindow(copy, storage);
  crashing.change('groups', 'b');
  // The crashing window was not closed, so its `b` lies only in the storage. The first start below
  // tells it to the copy, and only then can the start with nothing saved find it there.
  copy.end();
  // Crashed, or killed with the whole program.
  expect(startWith(storage)).toEqual({ old: '1', groups: 'b' });
  expect(startWith({})).toEqual({ old: '1', groups: 'b' });
});

test('windows that tell something at the same moment bring nothing old back', () => {
  const { copy, storage } = begin();
  const [one, other, third] = [1, 2, 3].map(() => openWindow(copy, storage));
  one!.change('pins', 'a');
  other!.change('tasks', 'a');
  // While the first window is telling its change the other one tells its own. The inner call
  // reaches the real `take`, as the mock serves one call only.
  vi.spyOn(copy, 'take').mockImplementationOnce((changed) => {
    other!.close();
    copy.take(changed);
  });
  one!.close();
  third!.change('groups', 'b');
  copy.end();
  // Killed before the third window could tell anything.
  const expected = { old: '1', groups: 'b', pins: 'a', tasks: 'a' };
  expect(startWith(storage)).toEqual(expected);
});

test('a window that opens leaves alone what another one is just changing', () => {
  const { copy, storage, window } = begin();
  const typing = openWindow(copy, storage);
  typing.change('tasks', 'typed');
  // Somebody without this storage has told the core something.
  openWindow(copy, storageWith()).close();
  window.change('groups', 'b');
  openWindow(copy, storage);
  expect(storage).toMatchObject({ old: '1', groups: 'b', tasks: 'typed' });
});

test('a copy that is damaged, missing or older takes what the windows have', () => {
  const { copy, storage, window } = begin();
  copy.end();
  window.change('groups', 'b');
  const texts = { old: '1', groups: 'b' };
  expect(startWith(storage)).toEqual(texts);
  // Cut-off JSON, an object without texts and a list. Starting with the storage writes the file
  // anew, which the start with an empty one then reads.
  for (const content of ['{"number":9', '{"number":9}', '[]']) {
    writeFileSync(path, content);
    expect(startWith(storage)).toEqual(texts);
    expect(startWith({})).toEqual(texts);
  }
});

test('the copy of an earlier version counts, also of one that ran in between', () => {
  const texts = { groups: 'b', old: '1' };
  // The single number 9 is the time of all texts, so it beats both the 5 of `old` and the missing
  // time of `groups`. The entry with the prefix must not come back as a text.
  const content = { number: 9, texts: { ...texts, 'orvane:changed:old': '5' } };
  writeFileSync(path, JSON.stringify(content));
  const storage = storageWith({ groups: 'a', old: '1', 'orvane:changed:old': '5' });
  openWindow(new TextCopy(path), storage);
  const times = { 'orvane:changed:groups': '9', 'orvane:changed:old': '9' };
  expect({ ...storage }).toEqual({ ...texts, ...times });
});

test('after a full disk the copy counts, whatever the platform has saved in the end', async () => {
  const { copy, storage, window } = begin();
  const saved = Object.entries(storage).filter(([key]) => key.endsWith('groups'));
  rmSync(dirname(path), { recursive: true });
  window.change('groups', 'lost by the platform');
  // Real time, long enough for the 500 ms pause and a failed write without the folder.
  await sleep(1_500);
  mkdirSync(dirname(path));
  window.change('old', '2');
  copy.end();
  // The platform has saved the new `old`, but `groups` with its former text and time, so the copy
  // has the later one.
  expect(startWith({ ...storage, ...Object.fromEntries(saved) })).toEqual({
    old: '2',
    groups: 'lost by the platform',
  });
});
