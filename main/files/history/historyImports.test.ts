/*
 * Runs scans and reads against a home folder that is made anew for each test and filled with files
 * like those of the other programs. A scan answers keys, and a read takes one of them, so it needs
 * an earlier scan for the same window. Keys come from source and file name alone and may recur
 * from test to test, while the tested module remembers what it handed out; a fresh scan counts as
 * later and may read them again.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Database, databasePath } from '../../../agent-server/sessions/database.ts';
import { readImport } from '../../../agent-server/sessions/exchange.ts';
import { SessionStore } from '../../../agent-server/sessions/sessionStore.ts';
import {
  claudeFolder,
  claudeLine,
  codexFolder,
  codexLine,
  openTessaryDatabase,
  tessaryFolder,
  tessaryLine,
  writeLines,
} from '../../../tests/foreignHistory.ts';
import { readHistoryFor, scanHistoryFor, stopHistoryImport } from './historyImports.ts';

const WINDOW = 1;
let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'orvane-home-'));
});
// The module keeps imports by window beyond the end of a test; stopping a window that has none
// does nothing.
afterEach(() => {
  stopHistoryImport(WINDOW);
  stopHistoryImport(2);
  rmSync(home, { recursive: true });
});

const folders = () => ({
  home,
  agentRoot: join(home, 'agent'),
  documents: join(home, 'Documents'),
});
const scan = (windowId = WINDOW, check = () => {}) =>
  scanHistoryFor(windowId, folders(), async () => check);
const workspaces = () => {
  const root = join(home, 'Documents', 'Orvane', 'Tasks');
  return existsSync(root) ? readdirSync(root) : [];
};

/** Reads all that a scan has found, as a window does; what does not work is told by its reason. */
async function readAll(windowId = WINDOW) {
  const { candidates, ...rest } = await scan(windowId);
  const records = [];
  for (const { key } of candidates) {
    // A failed read becomes text such as "Error: …", which does not begin with a brace and stays
    // unparsed; null passes through too.
    const text = await readHistoryFor(windowId, key).catch(String);
    records.push(text?.startsWith('{') ? JSON.parse(text) : text);
  }
  return { records, ...rest };
}

const told = (record: any) => [
  record.name,
  ...record.conversation.map((message: any) => `${message.role}: ${message.content[0].text}`),
];

test('finds what belongs to the user, and only the conversations themselves', async () => {
  const said = [codexLine('user', '问题')];
  // Both files have the same source and name and so the same key; the second is dropped as seen,
  // not counted as skipped.
  writeLines(join(codexFolder(home), 'twice.jsonl'), said);
  writeLines(join(home, '.codex/archived_sessions/twice.jsonl'), said);
  const subagent = { type: 'session_meta', payload: { source: { subagent: 'review' } } };
  writeLines(join(codexFolder(home), 'helper.jsonl'), [subagent, ...said]);
  // This line exceeds the 131,072 bytes that the scan reads, so the piece is not whole JSON and
  // only a pattern search in it finds the sub-agent.
  const long = `{"type":"session_meta","payload":{"source": {"subagent":1},"text":"${'a'.repeat(140_000)}`;
  writeLines(join(codexFolder(home), 'long.jsonl'), [`${long}"}}`, ...said]);
  // The scan looks at the first line only, so this file is offered; reading it to the second line
  // then gives null.
  writeLines(join(codexFolder(home), 'late.jsonl'), [...said, subagent]);
  writeLines(join(codexFolder(home), 'too/deep.jsonl'), said);
  const claude = claudeFolder(home);
  const asked = [claudeLine('user', '问题')];
  for (const name of ['agent-1', 'subagents/a', 'tool-results/b']) {
    writeLines(join(claude, `${name}.jsonl`), asked);
  }
  writeLines(join(claude, 'empty.jsonl'), []);
  writeLines(join(home, 'secret.jsonl'), asked);
  // Links inside a searched folder are neither files nor folders to the scan, which passes over
  // them without reporting the source.
  symlinkSync(join(home, 'secret.jsonl'), join(claude, 'link.jsonl'));
  symlinkSync(home, join(home, '.claude', 'projects', 'linked'));

  const { records, skipped, unavailable } = await readAll();
  // One of the files tells only later on that it is the work of a sub-agent.
  expect(records).toHaveLength(2);
  expect(records.filter(Boolean).map(told)).toEqual([['[Codex] 问题', 'user: 问题']]);
  // The read that gave null made no folder, so there is one for two candidates.
  expect({ skipped, unavailable, folders: workspaces().length }).toEqual({
    skipped: { Codex: 0, Tessary: 0, 'Claude Code': 0 },
    unavailable: [],
    folders: 1,
  });
});

test("a running program's database tells which conversations there are, and stays as it is", async () => {
  const names = ['custom', 'titled', 'nameless', 'deleted', 'unknown'];
  for (const [index, name] of names.entries()) {
    const path = join(tessaryFolder(home), `${name}.jsonl`);
    // The first of these titles counts, and only where the database gives none, as for `nameless`.
    const titles = [1, 2].map((count) => ({ type: 'ai-title', aiTitle: `标题 ${count}` }));
    const query = '<system-reminder>x</system-reminder><user_query> 排班 </user_query> rest';
    writeLines(path, [...titles, tessaryLine('user', query), '{"broken']);
    // The scan sorts by this time, oldest first, and the expected records rely on that order.
    utimesSync(path, 1_000 + index, 1_000 + index);
  }
  const database = openTessaryDatabase(home, [
    { id: 'custom', customTitle: '我的\n 排班', title: '排班' },
    { id: 'titled', title: '很长'.repeat(60) },
    { id: 'nameless' },
    { id: 'deleted', isDeleted: true },
  ]);
  const before = readdirSync(join(home, '.tessary'));
  const { records } = await readAll();
  // White space in a title shrinks to single spaces, and 120 characters are cut to 75: 37 pairs
  // and one more.
  expect(records.map(told)).toEqual([
    ['[Tessary] 我的 排班', 'user: 排班'],
    [`[Tessary] ${'很长'.repeat(37)}很`, 'user: 排班'],
    ['[Tessary] 标题 1', 'user: 排班'],
  ]);
  database.close();
  // A closed one has no log beside it, and gets none by being read.
  expect(before).toContain('tessary.db-wal');
  const closed = readdirSync(join(home, '.tessary'));
  expect((await scan()).candidates).toHaveLength(3);
  expect(readdirSync(join(home, '.tessary'))).toEqual(closed);
});

test('a source that cannot be read is named, and the others go on', async () => {
  writeLines(join(tessaryFolder(home), 'a.jsonl'), [tessaryLine('user', '问题')]);
  writeFileSync(join(home, '.tessary', 'tessary.db'), 'damaged'.repeat(1_000));
  writeLines(join(home, 'elsewhere', 'b.jsonl'), [codexLine('user', '问题')]);
  mkdirSync(join(home, '.codex'));
  // Here the searched folder itself is a link, which makes the source unavailable, unlike a link
  // found further inside.
  symlinkSync(join(home, 'elsewhere'), join(home, '.codex', 'sessions'));
  writeLines(join(claudeFolder(home), 'c.jsonl'), [claudeLine('user', '问题')]);
  expect(await scan()).toMatchObject({
    candidates: [{ source: 'Claude Code' }],
    unavailable: ['Codex', 'Tessary'],
  });
  rmSync(join(home, '.tessary', 'tessary.db'));
  // Rows of two different users make the scan give up this source as a whole.
  openTessaryDatabase(home, [{ id: 'a' }, { id: 'b', user: 'u2' }]).close();
  expect((await scan()).unavailable).toContain('Tessary');
});

test('what has been imported is not offered again', async () => {
  for (const name of ['a', 'b']) {
    writeLines(join(codexFolder(home), `${name}.jsonl`), [codexLine('user', name)]);
  }
  const { candidates } = await scan();
  const { values, messages } = readImport((await readHistoryFor(WINDOW, candidates[0]!.key))!);
  const database = new Database(databasePath(folders().agentRoot));
  const settings = { provider: 'demo', model: 'demo', extensions: [] };
  // The stored session carries the key in its extension data, where the next scan looks for it.
  new SessionStore(database).import({ ...values, ...settings, mode: 'auto' }, messages);
  expect(await scan()).toMatchObject({
    candidates: [{ key: candidates[1]!.key }],
    skipped: { Codex: 1 },
  });
  database.close();
});

test('a conversation is read once, as it was found, for one window and one account', async () => {
  const paths = ['a', 'b', 'c'].map((name) => join(codexFolder(home), `${name}.jsonl`));
  for (const [index, path] of paths.entries()) {
    writeLines(path, [codexLine('user', '问题')]);
    utimesSync(path, 1_000 + index, 1_000 + index);
  }
  let isActive = true;
  const check = () => {
    if (!isActive) throw new Error('账号已变化');
  };
  const [first, second, third] = (await scan(WINDOW, check)).candidates.map(({ key }) => key);
  // This scan comes before the first window reads, so `first` is handed out later than it began
  // and is refused to window 2.
  await scan(2);
  const outcome = (key = '', windowId = WINDOW) =>
    readHistoryFor(windowId, key).then(
      (text) => typeof text,
      (error: Error) => error.message,
    );
  // This changes the modification time that the scan noted, so reading `second` fails.
  appendFileSync(paths[1]!, '{}\n');
  const outcomes = [await outcome(first), await outcome(first), await outcome(second)];
  outcomes.push(await outcome(first, 2));
  isActive = false;
  // The check throws before the key is used up; after the stop the whole import is gone, hence the
  // different message.
  outcomes.push(await outcome(third));
  stopHistoryImport(WINDOW);
  outcomes.push(await outcome(third));
  expect(outcomes).toEqual([
    'string',
    '请重新检测会话',
    '文件正在变化，请稍后重试',
    '会话已在另一个窗口中迁移',
    '账号已变化',
    '请重新检测会话',
  ]);
});
