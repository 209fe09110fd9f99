import { expect, test } from 'vitest';
import { openCloud, uuid } from '../testing/areaClient.ts';

test.each<[string, string, string, object, number]>([
  ['a reader', 'demo-reader', 'import', { title: '报价', source: '', text: '正文' }, 403],
  ['a reader', 'demo-reader', 'delete', {}, 403],
  ['an editor', 'demo-editor', 'project', { name: '新项目' }, 403],
  ['an editor', 'demo-editor', 'member', { username: 'demo-reader', role: 'editor' }, 403],
  [
    'an editor',
    'demo-editor',
    'transfer',
    { points: 1, direction: 'return', requestId: uuid },
    403,
  ],
  ['the owner', 'demo', 'member', { username: 'demo', role: 'reader' }, 403],
  ['the owner', 'demo', 'member', { username: 'demo', role: 'remove' }, 403],
  ['the owner', 'demo', 'member', { username: 'demo-reader', role: 'owner' }, 400],
  ['the owner', 'demo', 'member', { username: 'nobody', role: 'reader' }, 404],
  ['the owner', 'demo', 'staff', { username: 'demo', password: '123456', role: 'reader' }, 409],
  ['the owner', 'demo', 'staff', { username: 'lin', password: '12345', role: 'reader' }, 400],
  ['the owner', 'demo', 'import', { title: '报价', source: '', text: '字'.repeat(24_001) }, 413],
  ['the owner', 'demo', 'edit', { title: '报价', source: '', revision: '0' }, 409],
  ['a stranger', 'stranger', 'document', {}, 404],
  ['a stranger', 'stranger', 'billing', {}, 404],
])('%s, %s: %s %j is refused', async (_case, username, action, data, status) => {
  const { ask, state } = await openCloud('enterprise');
  state.createAccount('stranger', 'secret');
  const [team] = (await ask('demo', 'list')).teams;
  const [project] = team.projects;
  const place = { teamId: team.id, projectId: project.id, documentId: project.documents[0].id };
  expect(await ask(username, action, { ...place, ...data })).toEqual({
    status,
    message: expect.stringMatching(/\p{Script=Han}/u),
  });
});
