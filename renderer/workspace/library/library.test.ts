import { bridge } from '../../../tests/window.ts';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { LibraryFile, LibrarySnapshot } from '../../../shared/library.ts';
import { Library } from './library.ts';
import { deleteItem } from './libraryActions.ts';
import { LibraryHistory, readRecentLibraryItems } from './libraryHistory.ts';
import { libraryItemKey, type LibraryItem, type LibraryLocalEntry } from './libraryItems.ts';
import { findRows, type RowsQuery } from './libraryRows.ts';
import { LocalArtifacts } from './localArtifacts.ts';

const STORED = 'orvane.library.history.v1.lin';

const file = (id: string, more: Partial<LibraryFile> = {}): LibraryFile => {
  return { id, name: `${id}.txt`, size: 1, createdAt: 1, ...more };
};
const local = (name: string, more: Partial<LibraryLocalEntry> = {}): LibraryLocalEntry => {
  return { root: '/projects', parts: [], name, ...more };
};
const snapshot = (...files: LibraryFile[]): LibrarySnapshot => {
  const limits = { maxFileBytes: 10, usedBytes: 0, quotaBytes: 100 };
  return { ...limits, files, folders: [], onlineOffice: false, teamLibraries: false };
};

beforeEach(() => localStorage.clear());

test('stars of two windows are all kept', () => {
  const [one, other] = [new LibraryHistory('lin'), new LibraryHistory('lin')];
  one.change(file('a'), 'star');
  other.change(local('b.md'), 'star');
  expect(readRecentLibraryItems(STORED).map(({ key }) => key)).toEqual([
    '["/projects","b.md"]',
    'cloud:a',
  ]);
});

test('the history keeps what has a star, and the latest of the rest', () => {
  const history = new LibraryHistory('lin');
  const keys = () => history.entries.get().map(({ key }) => key);
  history.change(file('never opened'), 'star');
  history.change(file('never opened'), 'star');
  expect(keys()).toEqual([]);
  history.change(file('starred'), 'star');
  for (let index = 0; index < 101; index += 1) history.change(file(`${index}`), 'open');
  history.change(file('0'), 'open');
  expect(keys()).toHaveLength(101);
  expect([keys()[0], keys().at(-1)]).toEqual(['cloud:0', 'cloud:starred']);
  expect(keys()).not.toContain('cloud:1');
});

test('stored entries that name no file are passed over', () => {
  const entry = (item: LibraryItem, more: object) => {
    return { key: libraryItemKey(item), time: 1, star: true, ...more };
  };
  const kept = entry(local('a.md'), { local: local('a.md') });
  const refused = [
    entry(local('a.md'), { local: local('b.md') }),
    entry(local('a'), { local: local('a', { directory: true }) }),
    entry(local('a.md'), {}),
    entry(file('a'), { time: '1' }),
    null,
  ];
  localStorage.setItem(STORED, JSON.stringify([...refused, kept]));
  expect(readRecentLibraryItems(STORED)).toEqual([kept]);
  localStorage.setItem(STORED, '{');
  expect(readRecentLibraryItems(STORED)).toEqual([]);
});

test('the chosen folder is opened to the window before a file in it is read', async () => {
  const calls: string[] = [];
  bridge.libraryFolder = async (_user, operation) => {
    calls.push(operation);
    return '/projects';
  };
  bridge.composerRead = async (_root, _parts, name) => {
    calls.push(name);
    return { name, path: `/projects/${name}`, type: 'text/markdown', bytes: new Uint8Array(1) };
  };
  const artifacts = new LocalArtifacts('lin');
  await artifacts.read(local('a.md'));
  await artifacts.read(local('b.md'));
  await artifacts.read(local('c.md', { workspace: '周报' }));
  expect(calls).toEqual(['restore', 'a.md', 'b.md', 'c.md']);
  expect(artifacts.state.get().folder).toBeUndefined();
});

test('the choice of the user wins over a folder that is restored late', async () => {
  const restoring = Promise.withResolvers<string | null>();
  bridge.libraryFolder = () => restoring.promise;
  const artifacts = new LocalArtifacts('lin');
  artifacts.show();
  artifacts.showAgentFiles();
  restoring.resolve('/projects');
  await new Promise((resolve) => setTimeout(resolve));
  expect(artifacts.state.get().folder).toBeUndefined();
});

function visitLibrary(): Library {
  return new Library({
    profile: { username: 'lin', balance: 0 },
    team: undefined,
    initialPage: '最近',
    selectTeam: vi.fn(),
  });
}

function openLibrary(): Library {
  const library = visitLibrary();
  onTestFinished(library.open());
  return library;
}

test('what was begun before the user left the library shows after the return', async () => {
  bridge.orvaneWorkbenchRequest = async (_area, operation) => ({
    result: operation === 'list' ? snapshot(file('a')) : snapshot(),
  });
  const former = visitLibrary();
  const library = openLibrary();
  await expect.poll(() => library.state.get().snapshot?.files).toHaveLength(1);
  await deleteItem(former, file('a'));
  expect(library.state.get().snapshot?.files).toEqual([]);
});

test('a deletion that was made although its answer was lost shows beside the failure', async () => {
  let files = [file('a')];
  bridge.orvaneWorkbenchRequest = async (_area, operation) => {
    if (operation === 'list') return { result: snapshot(...files) };
    files = [];
    return { error: '连接失败，请刷新后检查操作结果。' };
  };
  const library = openLibrary();
  await expect.poll(() => library.state.get().snapshot?.files).toHaveLength(1);
  await deleteItem(library, file('a'));
  await expect.poll(() => library.state.get().snapshot?.files).toEqual([]);
  expect(library.state.get().error).toBe('连接失败，请刷新后检查操作结果。');
});

test('what a deletion answers is not replaced by an older listing', async () => {
  const listing = Promise.withResolvers<{ result: LibrarySnapshot }>();
  bridge.orvaneWorkbenchRequest = async (_area, operation) =>
    operation === 'list' ? listing.promise : { result: snapshot() };
  const library = openLibrary();
  await deleteItem(library, file('a'));
  listing.resolve({ result: snapshot(file('a')) });
  await new Promise((resolve) => setTimeout(resolve));
  expect(library.state.get()).toMatchObject({ snapshot: { files: [] }, isLoading: false });
});

const shelf: LibrarySnapshot = {
  ...snapshot(
    file('周报', { createdAt: 3 }),
    file('合同', { name: '合同.pdf', folderId: 'inner', createdAt: 5 }),
    file('价格', { name: '价格.csv', createdAt: 4 }),
  ),
  folders: [
    { id: 'outer', name: '客户合同', parentId: null },
    { id: 'inner', name: '存档', parentId: 'outer' },
  ],
};
const query: RowsQuery = {
  section: '我的资料',
  recentView: '最近访问',
  typeFilter: '全部类型',
  search: '',
  folderId: null,
  snapshot: shelf,
};

test.each<[string, Partial<RowsQuery>, string[]]>([
  ['the root', {}, ['客户合同', '周报.txt', '价格.csv']],
  ['a folder in a folder', { folderId: 'inner' }, ['合同.pdf']],
  ['a search, at any depth', { folderId: 'inner', search: ' 合同' }, ['客户合同', '合同.pdf']],
  ['the latest first', { section: '最近' }, ['年报.md', '合同.pdf', '价格.csv', '周报.txt']],
  ['the stars', { section: '最近', recentView: '我的收藏' }, ['周报.txt']],
  ['one kind', { section: '最近', typeFilter: '表格' }, ['价格.csv']],
  ['one kind and all folders here', { section: '本地产物', typeFilter: '表格' }, ['素材']],
])('the table shows %s', (_case, change, names) => {
  const opened = local('年报.md');
  const history = [
    { key: libraryItemKey(opened), time: 9, star: false, local: opened },
    { key: 'cloud:周报', time: 0, star: true },
    { key: 'cloud:deleted', time: 8, star: true },
  ];
  const here = [local('素材', { directory: true }), local('说明.md')];
  const { folders, items } = findRows({ ...query, ...change }, history, here);
  expect([...folders, ...items.map(({ item }) => item)].map(({ name }) => name)).toEqual(names);
});
