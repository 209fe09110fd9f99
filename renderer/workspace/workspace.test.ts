/*
 * Drives `Workspace` directly, with no component drawn, and reads the result from its store. The
 * tests cover which tab is pushed out, replaced or brought to the front, when the panel shows or
 * hides, and how unsaved edits hold a tab. Questions to the user are answered through the open
 * message box.
 */
import '../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import { called, returned, said } from '../../tests/delegationMessages.ts';
import { parseDelegations } from '../agent/activity/delegations.ts';
import { messageBoxes } from '../shell/dialogs/messageBox.ts';
import { Workspace } from './workspace.ts';

// A message box notes what has the focus.
vi.stubGlobal('document', {});
vi.stubGlobal('HTMLElement', class {});

const root = '/project';
/**
 * Joined by spaces in tab order, so the names used in these tests must hold none.
 */
const paths = ({ state }: Workspace) =>
  state
    .get()
    .tabs.map(({ path }) => path)
    .join(' ');

/**
 * Each opening activates its tab, so the last name is in front and the panel is visible.
 */
function withTabs(names: string): Workspace {
  const workspace = new Workspace();
  for (const path of names.split(' ')) workspace.openTab({ path, root });
  return workspace;
}

/**
 * Response 1 confirms the closing and 0 keeps the file. With no box open, this does nothing.
 */
const answer = (response: number) =>
  messageBoxes.get()[0]?.finish({ response, checkboxChecked: false });

test('a thirteenth tab pushes out the first one that holds no edits', () => {
  const workspace = withTabs('a b c d e f g h i j k l');
  // `a` is dirty and `b` is busy, so both are pinned and `c` is the first tab that may go.
  workspace.report('a', true, false);
  workspace.report('b', false, true);
  workspace.openTab({ path: 'm', root });
  expect(paths(workspace)).toBe('a b d e f g h i j k l m');
  // Now every tab is pinned. None can be dropped, so the list grows to 13 rather than lose edits.
  for (const { path } of workspace.state.get().tabs) workspace.report(path, true, false);
  workspace.openTab({ path: 'n', root });
  expect(paths(workspace)).toBe('a b d e f g h i j k l m n');
});

// The last column tells whether a clean tab gets a new record. A whole path finds the tab by its
// key within the same root, and the tab keeps its short path `a`.
test.each([
  ['opened again', { root }, false, false],
  ['opened anew', { root }, true, true],
  ['opened with a copy from the chat', { root, fallback: 'data:' }, false, true],
  ['named by its whole path', { root, path: '/project/a' }, false, false],
  ['named in another folder', { root: '/other' }, false, true],
])('a file that is %s keeps its tab, and its edits', (_, change, replace, isReadAgain) => {
  // Each case runs on a clean tab and then on a dirty one. A changed object identity means that
  // the content is read again, which must not happen to the dirty one.
  const seen = [false, true].map((isDirty) => {
    const workspace = withTabs('a b');
    const before = workspace.findTab('a');
    workspace.report('a', isDirty, false);
    workspace.openTab({ path: 'a', ...change }, replace);
    expect([paths(workspace), workspace.state.get().active]).toEqual(['a b', 'a']);
    return workspace.findTab('a') !== before;
  });
  expect(seen).toEqual([isReadAgain, false]);
});

// The columns after the preparing step are the keyboard focus, the expected active tab and whether
// the panel shows.
test.each<[string, (workspace: Workspace) => unknown, hasFocus: boolean, string, boolean]>([
  ['comes to the front', () => {}, false, 'new', true],
  ['leaves the panel to who has the keyboard in it', () => {}, true, 'b', true],
  ['leaves edits in sight', (workspace) => workspace.report('a', true, false), false, 'b', true],
  [
    'leaves an online document open',
    ({ browse }) => browse('https://docs.qq.com/doc/DAbCdEf'),
    false,
    ':cloud/https://docs.qq.com/doc/DAbCdEf',
    true,
  ],
  ['leaves a folded panel folded', ({ toggle }) => toggle(), false, 'b', false],
  ['opens a panel that was opened again', ({ toggle }) => [toggle(), toggle()], false, 'new', true],
])('a document that a run has made %s', (_, before, hasFocus, active, visible) => {
  const workspace = withTabs('a b');
  before(workspace);
  workspace.offerTab({ path: 'new', root }, hasFocus);
  // The new tab is added at the end even where it may not come to the front.
  expect(paths(workspace)).toMatch(/ new$/);
  expect(workspace.state.get()).toMatchObject({ active, visible });
});

test('closing shows the last tab, and at last hides the panel', async () => {
  const workspace = withTabs('a b');
  workspace.browse('https://example.com/');
  // Closing the active `a` must show the last tab, not the neighbour `b`.
  workspace.activate('a');
  await workspace.closeTab('a');
  expect(workspace.state.get().active).toBe(':browser');
  await workspace.closeTab(':browser');
  expect(workspace.state.get()).toMatchObject({ browserTarget: undefined, visible: true });
  await workspace.closeTab('b');
  expect(workspace.state.get()).toMatchObject({ active: '', visible: false });
});

test.each([
  ['the user keeps editing', () => answer(0), 'a'],
  ['the user gives the edits up', () => answer(1), ''],
  [
    'a save has begun meanwhile',
    (workspace: Workspace) => (workspace.report('a', true, true), answer(1)),
    'a',
  ],
])('closing a changed file asks once: %s', async (_, decide, left) => {
  const workspace = withTabs('a');
  workspace.report('a', true, false);
  // The second call finds the path among those being closed and returns at once, so one box serves
  // both.
  const closing = Promise.all([workspace.closeTab('a'), workspace.closeTab('a')]);
  expect(messageBoxes.get()).toHaveLength(1);
  // In the third case the save starts before the answer. The status is read again after it, so the
  // tab stays although the user confirmed.
  decide(workspace);
  await closing;
  // The pin must go with its tab and stay with it.
  expect([paths(workspace), [...workspace.state.get().pinned.keys()].join()]).toEqual([left, left]);
});

const jobs = parseDelegations(
  [
    said('user', 'Go'),
    called('c', 'delegate'),
    returned('c', '', { _meta: { subagent_session_id: 'a' } }),
  ],
  true,
);
// Toggling twice leaves the panel hidden and empty, so only the user's having handled it prevents
// the opening. Jobs noticed while nothing runs are remembered, and are not new afterwards.
test.each<[string, (workspace: Workspace) => unknown, string]>([
  ['opens the team tab', () => {}, ':team'],
  ['leaves an open file in front', (workspace) => workspace.openTab({ path: 'a.md' }), 'a.md'],
  ['does not open a panel that the user has closed', ({ toggle }) => [toggle(), toggle()], ''],
  [
    'opens nothing when it was there before the run',
    (workspace) => workspace.noticeJobs(jobs, false),
    '',
  ],
])('a sub-agent of the running turn %s', (_, before, active) => {
  const workspace = new Workspace();
  before(workspace);
  workspace.noticeJobs(jobs, true);
  expect(workspace.state.get().active).toBe(active);
});
