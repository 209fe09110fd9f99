/*
 * Checks that the hook for local task records gives a window the records of the signed-in account
 * alone and follows a change of account. A small component prints the titles, and the test keeps
 * the callback given to the bridge so that it can announce the change itself.
 */
import { expect, test } from 'vitest';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { saveTaskMetadata, taskMetadataKey, useTaskMetadata } from './taskMetadata.ts';

/**
 * Falls back to the id, so a record that cannot be read shows up in the text.
 */
function Titles({ ids }: { ids: string[] }) {
  const { read } = useTaskMetadata();
  return <p>{ids.map((id) => read(id)?.title ?? id).join(' ')}</p>;
}

test('a window shows the names of the tasks of whoever is signed in, and of nobody else', async () => {
  let changeAccount = () => {};
  const signIn = (username: string, storageId = '') => {
    bridge.orvaneGetProfile = async () => ({ username, storageId, balance: 0 });
  };
  bridge.onAccessDefaultChanged = (callback) => {
    changeAccount = callback;
    return () => undefined;
  };
  const record = { summary: '', model: 'm', project: '', localTools: false, sourceCount: 0 };
  saveTaskMetadata('team/01', 'ov-1', { ...record, title: '晨报' });
  saveTaskMetadata('wang', 'ov-2', { ...record, title: '对账' });
  // Lacks required fields such as `summary` and `model`, so it reads as no record, even for
  // `wang`.
  localStorage.setItem(taskMetadataKey('wang', 'ov-3'), '{"title":"半条记录"}');
  expect(localStorage.getItem('orvane.task.v1.team%2F01:ov-1')).toContain('晨报');

  signIn('lin', 'team/01');
  const screen = await renderScreen(<Titles ids={['ov-1', 'ov-2', 'ov-3']} />);
  await expect.element(screen.getByRole('paragraph')).toHaveTextContent('晨报 ov-2 ov-3');
  signIn('wang');
  // Swapping the profile alone changes nothing on screen; the hook asks for the owner again only
  // when told.
  changeAccount();
  await expect.element(screen.getByRole('paragraph')).toHaveTextContent('ov-1 对账 ov-3');
});
