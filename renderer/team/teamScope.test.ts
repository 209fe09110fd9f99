/*
 * Checks how the current scope follows the profile, and that a workbench answer is dropped when
 * the account or space changed during the request. The bridge functions are replaced to play the
 * profile and the workbench, and the scope last known lives in module state that outlasts a single
 * test.
 */
import { bridge } from '../../tests/window.ts';
import { beforeEach, expect, test } from 'vitest';
import type { AccountProfile } from '../../shared/account.ts';
import { refreshAccount } from '../account/panel/accountState.ts';
import { currentTeamScope, listScopedEnterpriseTeams } from './teamScope.ts';

const billing = { teamId: 't2', name: '示例科技', blocked: false };
const inTeam: AccountProfile = { username: 'lin', storageId: 'id-1', balance: 0, billing };
const scope = { account: 'id-1', scope: '["id-1","t2"]' };

beforeEach(() => {
  bridge.orvaneGetRewards = async () => null;
  bridge.orvaneProfile = async () => ({ error: '离线' });
});

test('the space stays while the profile cannot be read, and is read anew once it proves wrong', async () => {
  bridge.orvaneGetProfile = async () => inTeam;
  await refreshAccount();
  bridge.orvaneGetProfile = () => Promise.reject(new Error('offline'));
  await refreshAccount();
  expect(currentTeamScope()).toEqual(scope);
  // The profile now names no billing team, so its scope ends in null and no longer matches.
  bridge.orvaneGetProfile = async () => ({ ...inTeam, billing: { ...billing, teamId: null } });
  await expect(listScopedEnterpriseTeams(scope)).rejects.toThrow('账号或空间已改变');
  // The refresh is started but not awaited before the error is thrown, so the new scope shows up a
  // little later.
  await expect.poll(() => currentTeamScope()?.scope).toBe('["id-1",null]');
});

test.each<[string, AccountProfile | null, string[] | string]>([
  ['stays', inTeam, ['t2']],
  ['changes', { ...inTeam, billing: { ...billing, teamId: null } }, 'error'],
  ['is blocked', { ...inTeam, billing: { ...billing, blocked: true } }, 'error'],
  ['is signed out', null, 'error'],
])('an answer counts only when the space %s meanwhile', async (_case, later, expected) => {
  // A request reads the profile before asking and again after the answer. The first reading gets
  // inTeam, the second gets `later`.
  const profiles = [inTeam, later];
  bridge.orvaneGetProfile = async () => profiles.shift() ?? null;
  // The workbench is asked with the user name lin, although the scope is built from the storage id
  // id-1.
  bridge.orvaneWorkbenchRequest = async (area, operation, _parameters, username) =>
    [area, operation, username].join() === 'enterprise,list,lin'
      ? { result: { teams: [{ id: 't1' }, { id: 't2' }] } }
      : { error: 'Not asked as it should be' };
  // Of t1 and t2 only the paying team t2 is kept. An error with another message stays as it is and
  // fails the comparison.
  const outcome = await listScopedEnterpriseTeams(scope).then(
    (teams) => teams.map(({ id }) => id),
    (error: Error) => error.message.replace('账号或空间已改变，请重新打开团队。', 'error'),
  );
  expect(outcome).toEqual(expected);
});
