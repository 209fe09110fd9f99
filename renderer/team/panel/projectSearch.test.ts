/*
 * Runs `ProjectSearch` against a stubbed bridge and a team directory in `localStorage`. Each test
 * stores bindings, loads, and then compares the published state with the requests that were
 * recorded.
 */
import { bridge } from '../../../tests/window.ts';
import { beforeEach, expect, test } from 'vitest';
import { ProjectSearch } from './projectSearch.ts';

const scope = { account: 'lin', scope: '["lin",null]' };
/**
 * `finance-finance` is left out, so a project stored for it must not become an option.
 */
const hired = ['finance-director', 'finance-accounting'];
let asked: unknown[];

function store(projects: Record<string, string>): void {
  // The key has to be the one under which the directory of account `lin` is read; otherwise no
  // bindings would be found.
  const key = 'orvane:employee-workbench:v1:lin.directory';
  localStorage.setItem(key, JSON.stringify({ hired, projects }));
}

beforeEach(() => {
  asked = [];
  bridge.orvaneGetProfile = async () => ({ username: 'lin', balance: 0 });
  bridge.orvaneWorkbenchRequest = async (_area, operation, parameters) => {
    // A search is recorded by its parameters, any other request by its operation's name.
    asked.push(operation === 'search' ? parameters : operation);
    const projects = [{ id: 'p1', name: '报表' }];
    const hits = [{ title: '口径', text: '按含税价', position: 2 }];
    // One answer serves both kinds of request: listing uses `teams`, searching uses `hits`.
    return { result: { teams: [{ id: 't1', name: '示例科技', projects }], hits } };
  };
});

test('two members that share a project are two choices; what is found goes with the next word', async () => {
  store({ 'finance-director': 'p1', 'finance-accounting': 'p1', 'finance-finance': 'p1' });
  const search = new ProjectSearch(scope, 'finance');
  await search.load();
  const { options, chosen } = search.state.get();
  expect(options.map(({ member, label }) => [member.id, label])).toEqual([
    ['finance-director', '示例科技 / 报表'],
    ['finance-accounting', '示例科技 / 报表'],
  ]);
  expect(chosen).toBe('finance-director');
  search.choose('finance-accounting');
  search.type('价格');
  await search.search();
  expect(asked.at(-1)).toEqual({ projectId: 'p1', query: '价格' });
  expect(search.state.get()).toMatchObject({ isBusy: false, chosen: 'finance-accounting' });
  expect(search.state.get().result).toContain('[1] 口径 · 片段 2\n按含税价');
  search.type('价格表');
  expect(search.state.get().result).toBe('');
});

test('without a bound project no enterprise is asked; a project that is gone is named', async () => {
  store({ 'finance-finance': 'p1' });
  const search = new ProjectSearch(scope, 'finance');
  await search.load();
  expect(search.state.get()).toMatchObject({ options: [], error: '', isBusy: false });
  // With no hired member bound, the listing ends before it asks for the enterprises.
  expect(asked).toEqual([]);
  store({ 'finance-accounting': 'gone' });
  await search.load();
  const error = '报表分析师的项目当前不可用，请检查空间、项目绑定和成员权限。';
  expect(search.state.get()).toMatchObject({ options: [], error });
});

test('nothing is searched in a project that the member has left meanwhile', async () => {
  store({ 'finance-director': 'p1' });
  const search = new ProjectSearch(scope, 'finance');
  await search.load();
  search.type('价格');
  // The binding moves after loading, so the choice on screen is out of date when the search
  // begins.
  store({ 'finance-accounting': 'p1' });
  await search.search();
  expect(search.state.get()).toMatchObject({ result: '', error: '项目绑定已变化。' });
  // One listing comes from `load` and one from the check inside `search`; no search parameters
  // follow.
  expect(asked).toEqual(['list', 'list']);
});
