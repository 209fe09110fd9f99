/*
 * Follows a team choice from the setters through memory and localStorage to what the hooks show in
 * a rendered component. The signed-in profile decides which space is read, so the tests switch
 * spaces by changing the account state. The module also keeps choices in memory, which clearing
 * the storage does not reset; a later successful write for the same chat does.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
import { accountState } from '../account/panel/accountState.ts';
import {
  adoptDraftTeam,
  recentTeamIds,
  selectExpertById,
  setPendingSelection,
  setSessionTeam,
  usePendingSelection,
  useSessionTeam,
} from './sessionTeam.ts';
import { useTeamScope } from './teamScope.ts';

/**
 * The text must equal what scopeOf builds for the profile of signIn, since it is part of the
 * storage keys.
 */
const scope = { account: 'lin', scope: '["lin",null]' };
const billing = { teamId: 't1', name: '示例科技', blocked: false };
const signIn = (profile: object = {}) =>
  accountState.set({
    ...accountState.get(),
    profile: { username: 'lin', balance: 0, ...profile },
  });

function Teams() {
  const draftTeam = useSessionTeam(null);
  const { name, members = [] } = useSessionTeam('s1') ?? {};
  return (
    <>
      <p>
        new: {draftTeam?.name ?? 'none'}, s1: {name ?? 'none'} {members.length}
      </p>
      <button onClick={() => adoptDraftTeam(draftTeam, 's1')}>Start</button>
    </>
  );
}

beforeEach(() => {
  localStorage.clear();
  signIn();
});

test("a new task's team goes on with its session; each space has its own", async () => {
  await renderScreen(<Teams />);
  const shown = page.getByRole('paragraph');
  setSessionTeam(scope, null, 'finance');
  // An id that no team has is ignored, so the finance team set before it stays.
  setSessionTeam(scope, null, 'unknown');
  await expect.element(shown).toHaveTextContent('new: 财务团队, s1: none 0');
  await page.getByRole('button').click();
  await expect.element(shown).toHaveTextContent('new: none, s1: 财务团队 2');

  // The billing team makes the scope ["lin","t1"], under whose keys no team was stored. The choice
  // of the personal space is hidden, not lost.
  signIn({ billing });
  await expect.element(shown).toHaveTextContent('new: none, s1: none 0');
  // A blocked payer leaves no scope at all, although a null team id alone would mean the personal
  // space.
  signIn({ billing: { ...billing, teamId: null, blocked: true } });
  await expect.element(shown).toHaveTextContent('new: none, s1: none 0');
  signIn();
  await expect.element(shown).toHaveTextContent('new: none, s1: 财务团队 2');

  // Another window takes the team off.
  localStorage.removeItem('orvane.team.v1.["[\\"lin\\",null]","s1"]');
  // Browsers send this event to other windows but not to the one that made the change, so the test
  // sends it itself.
  window.dispatchEvent(new StorageEvent('storage'));
  await expect.element(shown).toHaveTextContent('new: none, s1: none 0');
});

test('a team that the storage refuses holds as long as the page', async () => {
  await renderScreen(<Teams />);
  setSessionTeam(scope, 's1', 'finance');
  const full = () => {
    throw new Error('Full');
  };
  // Both methods have to fail: one is needed to put a team on, the other to take it off.
  const [write, remove] = (['setItem', 'removeItem'] as const).map((name) =>
    vi.spyOn(Storage.prototype, name).mockImplementation(full),
  );
  setSessionTeam(scope, 's1', 'sales');
  await expect.element(page.getByRole('paragraph')).toHaveTextContent('s1: 销售团队 2');
  // The storage still holds finance here. The null kept in memory outranks it, or the removed team
  // would come back.
  setSessionTeam(scope, 's1', undefined);
  await expect.element(page.getByRole('paragraph')).toHaveTextContent('s1: none 0');
  write?.mockRestore();
  remove?.mockRestore();
});

test('the latest teams come first, and unknown ones are left out', () => {
  localStorage.setItem('orvane.team.recent.v1.["lin",null]', '["gone","sales","finance"]');
  // The stored list is first reduced to known teams, sales and finance. Finance is then taken out
  // and put in front, which gives finance, sales.
  setSessionTeam(scope, 's1', 'finance');
  expect(recentTeamIds(scope)).toEqual(['finance', 'sales']);
});

test('a composer gets what was left for it once; a team drops an expert, not a skill', async () => {
  const received: string[] = [];
  function Composer({ isActive }: { isActive: boolean }) {
    const current = useTeamScope();
    usePendingSelection(current, 's1', isActive, ({ id }) => received.push(id));
    return null;
  }
  const screen = await renderScreen(<Composer isActive={false} />);
  selectExpertById(scope, 's1', 'admin-hr');
  // The team discards the expert waiting for s1, and the selection below waits under the key of
  // s2, so the first activation hands over nothing.
  setSessionTeam(scope, 's1', 'finance');
  setPendingSelection(scope, 's2', { id: 'elsewhere', title: '', instruction: '' });
  await screen.rerender(<Composer isActive />);
  expect(received).toEqual([]);
  await screen.rerender(<Composer isActive={false} />);
  setPendingSelection(scope, 's1', { id: 'skill', title: '', instruction: '' });
  // A skill has no expert, so this team leaves it waiting until the composer becomes active.
  setSessionTeam(scope, 's1', 'sales');
  await screen.rerender(<Composer isActive />);
  // The composer is active and subscribed now, so the expert arrives through the notification,
  // without another render.
  selectExpertById(scope, 's1', 'admin-hr');
  expect(received).toEqual(['skill', 'admin-hr']);
});
