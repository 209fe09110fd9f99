/*
 * Runs the knowledge screen against a simulated cloud, mostly through lost answers and failed
 * readings. A test changes variables that the answer functions read when called, and so alters
 * what the cloud holds or whether it can be reached. What is checked is the screen's state, the
 * operations it asked for or the documents that the cloud ended up with.
 */
import '../../../tests/window.ts';
import { expect, test } from 'vitest';
import { currentProject, currentTeam, createKnowledgeScreen } from './knowledgeScreen.ts';

const projectOf = (id: string) => ({ id, name: id, documents: [] });
const teamOf = (id: string, ...projects: string[]) => ({
  id,
  name: id,
  role: 'owner',
  projects: projects.map(projectOf),
  members: [],
  history: [],
});

/** A cloud that answers each operation by a function of its own. */
function openScreen(answers: Record<string, (parameters: object) => unknown>) {
  // Operations are noted before they are answered, so those that fail are listed too.
  const asked: string[] = [];
  const screen = createKnowledgeScreen(async (operation, parameters = {}) => {
    asked.push(operation);
    return answers[operation]?.(parameters);
  });
  // The first reading is started but not awaited; tests that need a listing await a refresh of
  // their own.
  screen.open();
  return { screen, asked };
}

/**
 * The throw happens inside the screen's async requester, so the screen sees a rejected promise.
 */
const refuse = (message: string) => () => {
  throw new Error(message);
};

test('what is gone gives way to the first enterprise and project', async () => {
  let teams = [teamOf('a', 'a1'), teamOf('b', 'b1', 'b2')];
  // The text 'true' must not pass for the boolean: isStaff is expected to be false throughout.
  const { screen } = openScreen({ list: () => ({ teams, isStaff: 'true' }) });
  // Resolves the selection as a view would. The stored ids may still name something that is gone.
  const current = () => {
    const state = screen.state.get();
    return [currentTeam(state)?.id, currentProject(state)?.id, state.listing?.isStaff];
  };
  await screen.refresh();
  screen.selectTeam('b');
  screen.selectProject('b2');
  const chosen = current();
  // Without b2 the selection falls back to b1, still in enterprise b. Once b is gone too, it falls
  // back to a and a1.
  teams = [teamOf('a', 'a1'), teamOf('b', 'b1')];
  await screen.refresh();
  const withoutProject = current();
  teams = [teamOf('a', 'a1')];
  await screen.refresh();
  expect([chosen, withoutProject, current()]).toEqual([
    ['b', 'b2', false],
    ['b', 'b1', false],
    ['a', 'a1', false],
  ]);
});

test('after a transfer whose answer was lost, the new balances show beside the failure', async () => {
  let personalBalance = 10;
  const { screen } = openScreen({
    list: () => ({ teams: [], personalBalance }),
    transfer: () => {
      // The balance changes before the failure, as when the transfer was made but its answer was
      // lost.
      personalBalance = 4;
      throw new Error('连接失败，请刷新后检查操作结果。');
    },
  });
  await screen.refresh();
  // mutateEnterprise reads the listing again after a failed transfer and then rethrows. The
  // balance is therefore 4, while the status stays empty because it is set only after an answer.
  await screen.runExclusive(() => screen.mutateEnterprise('transfer', {}, '积分划转成功。'));
  const { listing, status, error } = screen.state.get();
  expect([listing?.personalBalance, status, error]).toEqual([
    4,
    '',
    '连接失败，请刷新后检查操作结果。',
  ]);
});

test('a change that could not be read back is a success with a warning, and not made twice', async () => {
  let list: () => unknown = () => ({ teams: [teamOf('a')] });
  // Wrapped in a function, so that the later assignment to `list` takes effect.
  const { screen, asked } = openScreen({ list: () => list(), project: () => ({ id: 'a1' }) });
  await screen.refresh();
  screen.openDialog('project');
  list = refuse('offline');
  const create = () => screen.runExclusive(() => screen.create('产品', 'a'));
  // The first call marks the screen as busy before it waits for anything. The second finds it busy
  // and returns, so one project is asked for.
  await Promise.all([create(), create()]);
  const { dialog, status, error, projectId } = screen.state.get();
  expect({ dialog, status, error, projectId }).toEqual({
    dialog: null,
    status: '项目已创建。',
    error: '操作已提交，刷新失败。请手动刷新企业资料。',
    projectId: 'a1',
  });
  expect(asked.filter((operation) => operation === 'project')).toHaveLength(1);
});

test('a document whose answer was lost is there once, however often it is saved', async () => {
  const documents: Record<string, string>[] = [];
  let isOffline = false;
  // Looks at isOffline when it is called, so one switch cuts off both operations that read.
  const answer = (work: (parameters: object) => unknown) => (parameters: object) => {
    if (isOffline) throw new Error('连接失败');
    return work(parameters);
  };
  const { screen } = openScreen({
    list: answer(() => ({
      teams: [{ ...teamOf('a'), projects: [{ ...projectOf('a1'), documents }] }],
    })),
    document: answer((parameters) => {
      const { documentId } = parameters as { documentId: string };
      return { revision: '1', ...documents.find(({ id }) => id === documentId) };
    }),
    // Stores the document and then fails every time, online or not: the answer is lost, the
    // document is not.
    import: (parameters) => {
      documents.push({ id: `d${documents.length}`, ...parameters });
      throw new Error('连接失败');
    },
  });
  const draft = { title: '财务报表', source: '一月.csv', text: '收入 1' };
  isOffline = true;
  // The import stores d0 and fails, and looking for it fails as well, so the error comes through
  // and the attempt is remembered as unsure.
  await expect(screen.saveDocument('a1', draft)).rejects.toThrow('连接失败');
  // An unsure document is looked for before it is sent again. That fails offline, so no second
  // import is made.
  await expect(screen.saveDocument('a1', draft)).rejects.toThrow('连接失败');
  isOffline = false;
  // Back online, d0 is found by its title, source and text, and nothing is sent.
  await screen.saveDocument('a1', draft);
  // Another text makes it another document. It is sent as d1, and after the lost answer the search
  // passes over d0, whose text differs, and finds d1.
  await screen.saveDocument('a1', { ...draft, text: '收入 2' });
  expect(documents.map(({ text }) => text)).toEqual(['收入 1', '收入 2']);
});
