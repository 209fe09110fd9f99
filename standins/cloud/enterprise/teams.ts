import { Refusal, type Service } from '../contract.ts';
import { emptySpace, type Space } from '../library/spaces.ts';
import type { Account, Purse } from '../state.ts';

const MOST_LOG_ENTRIES = 200;

export type Role = 'owner' | 'editor' | 'reader';
export const writers: readonly Role[] = ['owner', 'editor'];
export const everyone: readonly Role[] = [...writers, 'reader'];

export interface StoredDocument {
  id: string;
  title: string;
  source: string;
  text: string;
  /** Counts the changes. */
  revision: number;
  uploadedBy: number;
  /** Seconds since 1970. */
  uploadedAt: number;
}

export interface Project {
  id: string;
  name: string;
  documents: StoredDocument[];
}

export interface Team {
  id: string;
  name: string;
  members: { accountId: number; role: Role }[];
  wallet: Purse;
  /** Quota units by account; those of removed members stay. */
  spent: { [accountId: number]: number };
  projects: Project[];
  library: Space;
  /** Newest first; times are in seconds. */
  history: { accountId: number; action: string; at: number }[];
}

export const allTeams = ({ state }: Service): Team[] =>
  state.section('enterprise', { teams: [] as Team[] }).teams;

export const roleIn = (team: Team, account: Account): Role | undefined =>
  team.members.find(({ accountId }) => accountId === account.id)?.role;

export const teamsOf = (service: Service, account: Account): Team[] =>
  allTeams(service).filter((team) => roleIn(team, account));

const roleRefusals = new Map([
  [writers, '只读成员不能修改企业资料。'],
  [everyone, '你不是这个企业的成员。'],
]);

export function checkRole(team: Team, account: Account, allowed: readonly Role[]): void {
  const role = roleIn(team, account);
  if (role && allowed.includes(role)) return;
  throw new Refusal(403, roleRefusals.get(allowed) ?? '只有企业管理员可以进行此操作。');
}

/** A team that the account does not belong to is as unknown as one that is not there. */
export function findTeam(service: Service, account: Account, teamId: unknown): Team {
  const team = teamsOf(service, account).find(({ id }) => id === teamId);
  if (!team) throw new Refusal(404, '找不到这个企业，或你已不是它的成员。');
  return team;
}

export function newTeam(id: string, name: string, owner: Account): Team {
  return {
    id,
    name,
    members: [{ accountId: owner.id, role: 'owner' }],
    wallet: { quota: 0, ledger: {} },
    spent: {},
    projects: [],
    library: emptySpace(),
    history: [],
  };
}

/** Saves the state too: every change of an enterprise is in its log. */
export function recordChange(
  { state, now }: Service,
  team: Team,
  account: Account,
  action: string,
): void {
  team.history.unshift({ accountId: account.id, action, at: Math.floor(now() / 1_000) });
  team.history.splice(MOST_LOG_ENTRIES);
  state.save();
}
