import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from '../lib/store.ts';
import { changeTogether, keepList } from './lastingLists.ts';

afterEach(() => vi.restoreAllMocks());

/** Other test files leave theirs in the same storage. */
const CHAT = 'a chat on a full disk';

function keep(name: string) {
  const store = createStore<readonly string[]>([]);
  keepList({ chat: CHAT, account: '', name }, { ...store, restore: store.set });
  return store;
}

/** The items that the next page would find, by the name of their list. */
function stored(): Promise<Record<string, unknown>> {
  // The test watches `indexedDB.open`, not the function behind it.
  const request = IDBFactory.prototype.open.call(indexedDB, 'orvane-composer');
  return new Promise((resolve) => {
    request.addEventListener('success', () => {
      const found: Record<string, unknown> = {};
      const transaction = request.result.transaction('lists');
      const keys = IDBKeyRange.bound([CHAT], [CHAT, []]);
      const cursor = transaction.objectStore('lists').openCursor(keys);
      cursor.addEventListener('success', () => {
        if (!cursor.result) return;
        const [, , , name = ''] = cursor.result.key as string[];
        found[name] = cursor.result.value.items;
        cursor.result.continue();
      });
      transaction.addEventListener('complete', () => {
        request.result.close();
        resolve(found);
      });
    });
  });
}

test('after a full disk lists are kept again, and what found no room is written after all', async () => {
  const open = vi.spyOn(indexedDB, 'open');
  const [from, to] = [keep('from'), keep('to')];
  from.set(['text']);
  await expect.poll(() => open.mock.results.length).toBe(1);
  await expect.poll(stored).toEqual({ from: ['text'] });

  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('No room', 'QuotaExceededError');
  });
  changeTogether(() => {
    to.set(['text']);
    from.set([]);
  });
  await expect.poll(() => put.mock.calls.length).toBeGreaterThan(0);
  put.mockRestore();
  // The platform ends the connection, and refuses the next one as long as the disk is full.
  const [connection] = open.mock.results;
  const { result: database }: IDBOpenDBRequest = connection!.value;
  database.close();
  database.dispatchEvent(new Event('close'));
  open.mockImplementationOnce(() => {
    throw new DOMException('No room', 'UnknownError');
  });

  await expect.poll(stored, { timeout: 20_000 }).toEqual({ to: ['text'] });
});
