/*
 * Checks that processes and Locks objects sharing one database agree on who holds a lock. The
 * first test lets real child processes race to open new files; the other two put a holder and a
 * rival on one open database and move a faked clock. Real timers return after each test, so no
 * faked clock leaks into the next.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { Locks } from './locks.ts';
import { openTestStore } from './testSessions.ts';

const { root, database } = openTestStore();

afterEach(() => void vi.useRealTimers());

/** For each path that it is told, it opens the database there and tries to take one lock. */
function startCompetitor(): (path: string) => Promise<string> {
  // Code passed with -e has no file of its own to resolve relative imports from, so absolute URLs
  // are written in as quoted strings.
  const source = (name: string) => JSON.stringify(new URL(name, import.meta.url).href);
  const script = `
    import { createInterface } from 'node:readline';
    import { openDatabase } from ${source('openDatabase.ts')};
    import { Locks } from ${source('locks.ts')};
    for await (const path of createInterface(process.stdin)) {
      const take = (database) => new Locks(database).take('work', () => {});
      console.log(await openDatabase(path).then(take).then(String, String));
    }
  `;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script]);
  onTestFinished(() => void child.kill());
  const answers = createInterface(child.stdout)[Symbol.asyncIterator]();
  // Answers carry no path and are matched by order alone: one line in, one line out. A failed
  // opening comes back as its error text.
  return async (path) => {
    child.stdin.write(`${path}\n`);
    return String((await answers.next()).value);
  };
}

test('processes that meet on a new database all open it, and one of them gets a lock', async () => {
  const competitors = [startCompetitor(), startCompetitor(), startCompetitor()];
  for (let round = 0; round < 15; round += 1) {
    const answers = await Promise.all(competitors.map((ask) => ask(join(root, `${round}.db`))));
    // Any of the three may win, so the answers are sorted first. An error text in place of true or
    // false fails the comparison too.
    expect(answers.toSorted()).toEqual(['false', 'false', 'true']);
  }
});

test('a lock is kept by signs of life; a holder that slept loses it and is told so', () => {
  vi.useFakeTimers();
  const [holder, other] = [new Locks(database), new Locks(database)];
  const lost = vi.fn();
  holder.take('work', lost);
  // The holder's own timers run during this minute, which keeps its lock from going stale.
  vi.advanceTimersByTime(60_000);
  expect(other.take('work', () => {})).toBe(false);

  // Backdating the heartbeat by 21 seconds imitates a holder whose timers stood still. The rival
  // takes over first; only then does the holder's timer run and report the loss, once.
  database.run('UPDATE locks SET heartbeat = ?', Date.now() - 21_000);
  expect(other.take('work', () => {})).toBe(true);
  vi.advanceTimersByTime(5_000);
  expect(lost).toHaveBeenCalledTimes(1);
  // A release by the former holder must leave the row of the new one alone.
  holder.release('work');
  expect(holder.isTaken('work')).toBe(true);
});

test.each([3_600_000, -3_600_000])('a clock that jumps by %i ms frees no lock', (jump) => {
  vi.useFakeTimers();
  const [holder, other] = [new Locks(database), new Locks(database)];
  const lost = vi.fn();
  holder.take('turn', lost);
  // This moves the date without firing timers, so the first round asks before the holder could
  // write a new heartbeat. Eight rounds of 2 seconds then cover 16 seconds after the jump.
  vi.setSystemTime(Date.now() + jump);
  for (let step = 0; step < 8; step += 1) {
    expect([other.isTaken('turn'), other.take('turn', () => {})]).toEqual([true, false]);
    expect(other.isLeft('turn')).toBe(false);
    vi.advanceTimersByTime(2_000);
  }
  expect(lost).not.toHaveBeenCalled();
  holder.release('turn');
});
