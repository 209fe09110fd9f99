/*
 * Renders the team panel in a browser with delegations parsed from a short made-up chat, and
 * checks review marks, their storage and the roster. The account is switched through the shared
 * account state, which decides under which key marks are kept. Review state lives in a
 * module-level map that clearing localStorage does not empty, so the tests use session ids of
 * their own.
 */
import { MemoryRouter } from 'react-router';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { called, noticed, returned, said } from '../../../tests/delegationMessages.ts';
import { renderScreen } from '../../../tests/screen.tsx';
import { accountState } from '../../account/panel/accountState.ts';
import { parseDelegations } from '../../agent/activity/delegations.ts';
import { expertTeams } from '../../team/expertTeams.ts';
import type { TeamSelection } from '../../team/sessionTeam.ts';
import { TeamPanel } from './TeamPanel.tsx';

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

/**
 * One finished job: the delegate call, its response that names the child session, and the notice
 * that ends the work.
 */
const job = (request: string, child: string) => [
  called(request, 'delegate', { instructions: `【${request}】Check` }),
  returned(request, '', { _meta: { subagent_session_id: child } }),
  noticed(`Subagent ${child} completed Fine`),
];
/**
 * Both jobs ran in child session 'a' after a single user message. They form one round, and 'new'
 * supersedes 'old'.
 */
const delegations = parseDelegations(
  [said('user', 'Go'), ...job('old', 'a'), ...job('new', 'a')],
  false,
);

const signIn = (username: string) =>
  accountState.set({ ...accountState.get(), profile: username ? { username, balance: 0 } : null });
const show = (sessionId: string, team?: TeamSelection) =>
  renderScreen(
    <MemoryRouter>
      <TeamPanel {...{ team, sessionId, delegations }} open={() => {}} quote={undefined} />
    </MemoryRouter>,
  );
const row = (name: string) => page.getByRole('button', { name: new RegExp(`^${name}`) });

test('only the latest result is reviewed, and marks belong to one account', async () => {
  // The scope is itself JSON text, so it stands as a string inside the array and its quotes are
  // escaped a second time, just as teamReviewOf builds the key.
  const key = `orvane-team-review:${JSON.stringify(['["lin",null]', 's'])}`;
  localStorage.setItem(key, '{"old":"other","gone":"拟返工"}');
  signIn('lin');
  await show('s');
  // Two jobs of one sub-agent count as one person and two completions, but only the newer job can
  // still await review.
  await expect.element(row('第 1 轮')).toHaveTextContent('参与 1 人 · 完成 2 · 待审阅 1');
  await row('old.*历史版本').click();
  await expect.element(row('查看后续版本和工作记录')).toBeVisible();
  await expect.element(row('标为已审阅')).not.toBeInTheDocument();
  await row('new').click();
  await row('标为已审阅').click();
  // The value 'other' is no known mark and was dropped on reading, so it is gone after the next
  // write. The mark of 'gone' survives although no job on screen has that id.
  expect(localStorage.getItem(key)).toBe('{"gone":"拟返工","new":"已审阅"}');
  signIn('wu');
  await expect.element(row('new')).toHaveTextContent('待审阅');
});

test.each([
  ['', '未登录，审阅标记仅在本次会话有效。', 0],
  ['lin', '无法保存到本机，审阅标记仅在本次会话有效。', 1],
])(
  'a mark that is not stored for %j is shown with a warning',
  async (username, warning, writes) => {
    signIn(username);
    await show('unstored');
    // The spy is set only after the panel is shown, so the count covers just the writes that
    // marking causes.
    const write = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new Error('Full');
    });
    await row('new').click();
    await row('标为已审阅').click();
    await expect.element(row('new')).toHaveTextContent('已审阅');
    await expect.element(page.getByRole('status')).toHaveTextContent(warning);
    // Signed out, no write is even tried; signed in, one is tried and fails. The mark shows in
    // both cases.
    expect(write).toHaveBeenCalledTimes(writes);
  },
);

test('a team shows its members, or says that it has none', async () => {
  signIn('lin');
  const [lead, ...members] = expertTeams[0]!.members;
  const team = { account: 'lin', scope: '["lin",null]', teamId: 'marketing', name: '市场', lead };
  await show('team', { ...team, members });
  await row('团队成员').click();
  await expect.element(page.getByText('笔记策划与种草')).toBeVisible();
  await show('alone', { ...team, members: [] });
  await expect.element(page.getByText(/^当前仅总监可用/)).toBeVisible();
});
