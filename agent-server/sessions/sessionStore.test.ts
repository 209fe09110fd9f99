/*
 * Tests the session store against a real database, together with export, import and the text that
 * users get to see. Nearly all tests share one store and its sessions stay in it, so they keep
 * apart by session id, session type or the texts they search for. The first listing test expects
 * exactly its own sessions of type `user`, so it has to run before other tests create some. Small
 * helpers build messages and read them back as plain texts, which lets the expectations show order
 * and content at a glance.
 */
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { Database, databasePath, markForeignMessages } from './database.ts';
import { exportJson, exportMarkdown, readImport } from './exchange.ts';
import { type Message, type MessagePart, VISIBLE } from './messages.ts';
import { type Session, SessionStore } from './sessionStore.ts';
import { openTestStore } from './testSessions.ts';
import { replayUpdates } from './updates.ts';
import { titleFrom, visibleText } from './visibleText.ts';

const { root, database, store } = openTestStore();

const settings = {
  workingDir: '/project',
  type: 'user',
  mode: 'approve',
  provider: 'demo',
  model: 'one',
} as const;
/**
 * The count runs on through all tests, so no two messages built by the helper share an id.
 */
let count = 0;
/**
 * A plain string stands for a text part. `created` is in seconds, unlike the times of a session,
 * which are in milliseconds.
 */
const message = (
  role: Message['role'],
  created: number,
  ...parts: (MessagePart | string)[]
): Message => ({
  id: `m${++count}`,
  role,
  created,
  parts: parts.map((part) => (typeof part === 'string' ? { type: 'text', text: part } : part)),
  metadata: VISIBLE,
});
/**
 * Reads from the store, one string per message. The texts of several parts are joined by commas,
 * and a part without text would show up as 'false'.
 */
const textsOf = ({ id }: Session) =>
  store.messages(id).map(({ parts }) => parts.map((part) => 'text' in part && part.text).join());

/**
 * These four imitate what is added to a user's text before it is stored. The blank lines in front
 * of the context and the expert belong to the addition and must vanish with it.
 */
const file = (name: string) =>
  `<orvane-file-v1>\nRead it first.\n{"name":"${name}","text":"secret plan"}</orvane-file-v1>`;
const context = '\n\n<orvane-context-v1>\nteam rules\n</orvane-context-v1>';
const expert = '\n\n<orvane-expert-v1 id="law">\nact as a lawyer\n</orvane-expert-v1>';
const video = '【视频附件：trip.mp4】\nreference\n【视频资料结束】';

// Each row holds the stored text, what is shown of it and the title made from it. A file's name
// makes the title only when nothing else was said. A tag that is never closed is taken as the
// user's own words and stays. Line breaks become single blanks in titles, and 50 characters are
// cut to 39 and an ellipsis, 40 in all.
test.each([
  ['Hello', 'Hello', 'Hello'],
  [`Sum it up\n\n${file('a.pdf')}${expert}${context}`, 'Sum it up\n\n📎 a.pdf', 'Sum it up'],
  [`${file('a.pdf')}${context}`, '📎 a.pdf', 'a.pdf'],
  ['Sum it up\n\n【技能 · 周报】\n先列要点。\n\n再写。', 'Sum it up', 'Sum it up'],
  [`Look\n\n${video}`, 'Look\n\n🎬 trip.mp4', 'Look 🎬 trip.mp4'],
  ['<orvane-file-v1>\nno section', '<orvane-file-v1>\nno section', '<orvane-file-v1> no section'],
  ['字'.repeat(50), '字'.repeat(50), `${'字'.repeat(39)}…`],
])('what the user sees of %j', (stored, visible, title) => {
  expect([visibleText(stored), titleFrom(stored)]).toEqual([visible, title]);
});

test('sessions are listed by activity, page by page, and found by what the user can read', () => {
  // All five share one `updatedAt`, so the time alone cannot say where a page ended: a cursor that
  // held nothing else would skip or repeat sessions.
  const sessions = [1, 2, 3, 4, 5].map((number) =>
    store.create({ ...settings, name: `Number ${number}`, createdAt: number, updatedAt: 10 }),
  );
  const [first, second] = sessions;
  if (!first || !second) throw new Error('No session');
  // The message lifts this session above the four others, which still tie.
  store.saveMessage(first.id, message('user', 20, `100% sure${context}`));
  store.update(second.id, { archivedAt: 5 });

  const seen: string[] = [];
  let cursor: string | undefined;
  do {
    // Five sessions at two a page make pages of two, two and one; the last one brings no cursor
    // and ends the loop.
    const page = store.list({ types: ['user'], limit: 2, ...(cursor && { cursor }) });
    seen.push(...page.sessions.map(({ id }) => id));
    cursor = page.nextCursor;
  } while (cursor);
  // The order among the tied sessions is left open, so only the first place is checked. The sorted
  // comparison finds a missing session as well as a repeated one, and shows that the archived one
  // is listed too.
  expect([seen[0], seen.toSorted()]).toEqual([first.id, sessions.map(({ id }) => id).toSorted()]);

  const find = (text: string, types = ['user']) =>
    store.list({ types, text, limit: 9 }).sessions.map(({ name }) => name);
  // The percent sign must be taken literally, and the case of the letters must not matter.
  expect(find('0% SURE')).toEqual(['Number 1']);
  expect(find('number 2')).toEqual(['Number 2']);
  // Nothing is found by the hidden context, by an underscore meant as a wildcard, or in sessions
  // of another type.
  expect([find('team rules'), find('_umber'), find('Number', ['acp'])]).toEqual([[], [], []]);
});

test('a text is found wherever it was said, also when thousands of messages are like it', () => {
  const sessions = [1, 2, 3].map((number) => store.create({ ...settings, name: `${number}` }));
  // 'ab bc' holds the pairs 'ab' and 'bc' and so has every key of 'abc' without containing it.
  // These 1,500 false candidates must not crowd out the single real hit.
  const said = Array.from({ length: 1_500 }, (_, index) => message('user', index, 'ab bc'));
  const imported = store.import({ ...settings, name: 'Long' }, said);
  store.saveMessage(sessions[1]!.id, message('assistant', 9, 'abc'));
  const find = (text: string) =>
    store.list({ types: ['user'], text, limit: 9 }).sessions.map(({ id }) => id);
  // 'b b' does stand in 'ab bc', across the blank, so this search finds the long session.
  expect([find('abc'), find('b b')]).toEqual([[sessions[1]!.id], [imported.id]]);
});

test('a search follows changed, copied and deleted messages', () => {
  // A type that the listing test does not create keeps its sessions out of these searches.
  const session = store.create({ ...settings, type: 'acp' });
  const said = message('assistant', 100, '毛利率 GROSS');
  store.saveMessage(session.id, said);
  const copy = store.fork(session, {});
  // Saving under the same id replaces the message. The copy was made before and keeps the old
  // text, so each of the two must be found by its own words only.
  store.saveMessage(session.id, { ...said, parts: [{ type: 'text', text: '净利' }] });
  const find = (text: string) =>
    store.list({ types: ['acp'], text, limit: 9 }).sessions.map(({ id }) => id);
  // The single character '率' is found by its own key, as it forms no pair. '率毛' has the right
  // characters in the wrong order and finds nothing.
  expect([find('利率 g'), find('率'), find('净利'), find('率毛')]).toEqual([
    [copy.id],
    [copy.id],
    [session.id],
    [],
  ]);
  store.truncate(session.id, 0);
  store.delete(copy.id);
  expect(database.all('SELECT rowid FROM message_keys WHERE message_keys MATCH ?', 'a')).toEqual(
    [],
  );
  expect([find('净利'), find('利率')]).toEqual([[], []]);
});

test('cutting and forking go by whole seconds', () => {
  const session = store.create(settings);
  // The halved index puts 'a' and 'b' into second 100, 'c' and 'd' into second 101. A cut at 101
  // therefore takes both of the latter.
  const said = ['a', 'b', 'c', 'd'].map((text, index) =>
    message('user', 100 + Math.floor(index / 2), text),
  );
  for (const entry of said) store.saveMessage(session.id, entry);
  expect(textsOf(store.fork(session, { workingDir: '/else' }, 101))).toEqual(['a', 'b']);
  expect(textsOf(store.fork(session, {}))).toEqual(['a', 'b', 'c', 'd']);
  store.truncate(session.id, 101);
  expect(textsOf(session)).toEqual(['a', 'b']);
});

test('cutting and forking at a message keep what was said before it in its second', () => {
  const session = store.create(settings);
  const said = ['a', 'b', 'c'].map((text) => message('user', 100, text));
  for (const entry of said) store.saveMessage(session.id, entry);
  // All three were said in second 100, so only the id can name the place between 'a' and 'b'.
  const at = said[1]!.id;
  expect(textsOf(store.fork(session, {}, at))).toEqual(['a']);
  store.truncate(session.id, at);
  expect(textsOf(session)).toEqual(['a']);
  // The message went with the cut before. An id that is no longer there must raise an error and
  // leave the rest alone, which the last line checks.
  expect(() => store.truncate(session.id, at)).toThrow('这条消息已不在会话中');
  expect(() => store.fork(session, {}, at)).toThrow('这条消息已不在会话中');
  expect(textsOf(session)).toEqual(['a']);
});

test('a sub-agent knows the copies of its parent, and their copies', () => {
  const parent = store.create(settings);
  const child = store.create({ ...settings, type: 'sub_agent', parentId: parent.id });
  const other = store.create({
    ...settings,
    type: 'sub_agent',
    parentId: store.create(settings).id,
  });
  // The copy is made after the sub-agent was created, so the child has to learn of it later.
  const copy = store.fork(parent, {});
  // The second entry is a copy of the copy: the whole line of descent counts, not just direct
  // copies.
  const parentCopies = [copy.id, store.fork(copy, {}).id];
  expect(store.get(child.id)?.extensionData).toEqual({ parentCopies });
  expect(store.get(other.id)?.extensionData).toEqual({});
});

test('a copy is not archived, and a shortened conversation no longer counts as full', () => {
  const session = store.create({ ...settings, archivedAt: 1, usedTokens: 900 });
  // Only the copy with a cut loses its token count, even though there is no message to leave out.
  // The whole copy keeps 900.
  const [whole, part] = [store.fork(session, {}), store.fork(session, {}, 101)];
  store.truncate(session.id, 101);
  const seen = [whole, part, session].map(({ id }) => store.get(id));
  expect(seen.map((stored) => [stored?.archivedAt, stored?.usedTokens])).toEqual([
    [undefined, 900],
    [undefined, 0],
    [1, 0],
  ]);
});

test('cutting keeps what was said before the clock was set back', () => {
  const session = store.create(settings);
  // The clock jumps back after 600. What counts is the order of saving: a cut at 401 keeps 500,
  // 600 and 400, where a plain comparison of times would keep 400 alone.
  const times = [500, 600, 400, 401, 700];
  for (const time of times) store.saveMessage(session.id, message('user', time, String(time)));
  expect(textsOf(store.fork(session, {}, 401))).toEqual(['500', '600', '400']);
  store.truncate(session.id, 400);
  expect(textsOf(session)).toEqual(['500', '600']);
});

test('an exported session comes back whole under a new id and shows the same', () => {
  const session = store.create({
    ...settings,
    name: 'Trip',
    mode: 'auto',
    extensionData: { orvane_history_source: 'k1' },
  });
  const step = { name: 'dev__ls', extension: 'dev', title: 'ls', kind: 'read' };
  const content = [{ type: 'content' as const, content: { type: 'text', text: 'a.txt' } }];
  // The parts cover text, image, thinking, a tool call with its result, and notices, so that a
  // kind lost on the way through the export shows up below.
  const messages = [
    {
      ...message('user', 1, `Go${context}`, { type: 'image', data: 'AA==', mimeType: 'image/png' }),
      metadata: { ...VISIBLE, foreign: true as const },
    },
    message('assistant', 1, { type: 'thinking', text: 'Hm' }, 'Yes', {
      ...step,
      type: 'tool_call',
      id: 'c1',
      input: { path: '.' },
    }),
    message('user', 2, {
      ...step,
      type: 'tool_result',
      callId: 'c1',
      content,
      failed: true,
      structured: { count: 1 },
    }),
    message('assistant', 3, { type: 'notice', text: 'Stopped' }),
    message('assistant', 3, {
      type: 'notice',
      text: 'Pay',
      creditsExhausted: { url: 'https://a', isOfTeam: true },
    }),
  ];
  for (const entry of messages) store.saveMessage(session.id, entry);

  const text = exportJson(session, store.messages(session.id));
  const { values, messages: read } = readImport(text);
  // `values` brings no mode along, so the one from `settings` holds: the session exported with
  // 'auto' comes back with 'approve'.
  const copy = store.import({ ...settings, ...values }, read);
  expect(copy).toMatchObject({
    name: 'Trip',
    mode: 'approve',
    extensionData: { orvane_history_source: 'k1' },
  });
  expect(copy.id).not.toBe(session.id);
  const shown = ({ id }: Session) => store.messages(id).flatMap(replayUpdates);
  expect(shown(copy)).toEqual(shown(session));
  // Markdown leaves out the hidden context, the thinking and the tool's result. That result is
  // stored under the user's role but opens no heading, so the three assistant messages stay under
  // one.
  expect(exportMarkdown(session, messages)).toBe(
    '# Trip\n\n## 我\n\nGo\n\n*（图片）*\n\n## Orvane\n\nYes\n\n*（步骤：ls）*\n\n> Stopped\n\n> Pay\n',
  );
});

test('messages of others that an earlier version has stored are marked as such', () => {
  const recipe = { title: '', description: '', prompt: '看看' };
  const chats = [
    store.create({ ...settings, name: '', recipe }),
    store.create({ ...settings, name: '' }),
  ];
  // Both chats get the same ids and differ only in the recipe, so any difference between their
  // marks comes from it.
  for (const { id: chat } of chats) {
    for (const id of ['m1', 'm2', 'foreign_3']) {
      store.saveMessage(chat, { id, role: 'user', created: 1, parts: [], metadata: VISIBLE });
    }
  }
  database.run(markForeignMessages);
  const marks = chats.map(({ id }) =>
    new SessionStore(database).messages(id).map(({ metadata }) => metadata.foreign),
  );
  // With a recipe the first message counts as foreign, without one it does not. The `foreign_` id
  // is marked in both chats.
  expect(marks).toEqual([
    [true, undefined, true],
    [undefined, undefined, true],
  ]);
});

test('an imported message of no possible time is refused: no list could show its session', () => {
  // Taken as seconds, this number lies far beyond what a `Date` can hold, and `toISOString` throws
  // for such a date.
  const said = { role: 'user', created: Number.MAX_SAFE_INTEGER, content: [] };
  const text = JSON.stringify({ working_dir: '/project', conversation: [said] });
  expect(() => readImport(text)).toThrow('无法导入');
});

test('a disk that gets full during an import is told as such, and nothing stays of it', () => {
  const small = new Database(join(root, 'small.db'));
  // With SQLite's usual pages of 4,096 bytes, 60 pages hold about 246,000 bytes, too few for a
  // message of a million characters. The limit holds for this connection only, so the shared store
  // is not affected.
  small.get('PRAGMA max_page_count = 60');
  const sessions = new SessionStore(small);
  const long = message('user', 1, 'x'.repeat(1_000_000));
  expect(() => sessions.import(settings, [long])).toThrow('磁盘空间不足');
  // The session itself would have fitted, so the empty list shows that the import is undone as a
  // whole.
  expect(sessions.list({ types: ['user'], limit: 1 }).sessions).toEqual([]);
  small.close();
});

test('a turn reads again only what has changed, by whichever process', () => {
  const session = store.create(settings);
  const said = message('user', 1, 'one');
  store.saveMessage(session.id, said);
  // A second connection to the same file stands in for another process.
  const beside = new Database(databasePath(root));
  const other = new SessionStore(beside);
  // The spy still runs the real method and only records the rows it returns.
  const all = vi.spyOn(database, 'all');
  // Counts the rows since the last call and then forgets them, so each number belongs to one step.
  const rowsRead = () => {
    const rows = all.mock.results.flatMap(({ value }) => value as unknown[]).length;
    all.mockClear();
    return rows;
  };
  // The order in the array matters: `textsOf` does the reading that `rowsRead` then counts.
  const seen = (change: () => void) => {
    change();
    return [textsOf(session).join(), rowsRead()];
  };
  const endTurn = store.keepMessages(session.id);
  const answer = message('assistant', 2, 'two');
  expect(seen(() => {})).toEqual(['one', 1]);
  expect(seen(() => store.saveMessage(session.id, answer))).toEqual(['one,two', 1]);
  expect(seen(() => {})).toEqual(['one,two', 0]);
  // Changed in memory but not saved: the store must go on showing 'two', so it cannot hand out the
  // caller's own object.
  answer.parts = [{ type: 'text', text: 'TWO' }];
  expect(seen(() => {})).toEqual(['one,two', 0]);
  expect(seen(() => store.saveMessage(session.id, answer))).toEqual(['one,TWO', 1]);
  // A write from the other connection makes the store read all three messages again, as it cannot
  // know which one changed.
  expect(seen(() => other.saveMessage(session.id, message('user', 3, 'three')))).toEqual([
    'one,TWO,three',
    3,
  ]);
  // The other's change comes first and the store's own save right after it. That save must not
  // hide the change, so all four rows are read.
  const both = () => {
    other.saveMessage(session.id, { ...said, parts: [{ type: 'text', text: 'ONE' }] });
    store.saveMessage(session.id, message('user', 4, 'four'));
  };
  expect(seen(both)).toEqual(['ONE,TWO,three,four', 4]);
  expect(seen(() => other.truncate(session.id, answer.id))).toEqual(['ONE', 1]);
  endTurn();
  expect(seen(() => store.truncate(session.id, 0))).toEqual(['', 0]);
  // The database is shared, so the spy must not outlive this test.
  all.mockRestore();
  beside.close();
});
