import { expertTeams, type TeamMember } from './expertTeams.ts';
import type { TeamScope } from './teamScope.ts';

/** Which digital employees an account has hired in one of its spaces. */
export interface EmployeeDirectory {
  /** Ids of members, leads included. */
  readonly hired: readonly string[];
  /** The teams whose hiring the user has changed. Any other is fully staffed. */
  readonly configuredTeams?: readonly string[] | undefined;
  /** The enterprise project that each hired member draws its knowledge from, by the member's id. */
  readonly projects: Readonly<Record<string, string>>;
}

/** Where the workbench of an account keeps its tasks; what belongs to them has longer names. */
export const workbenchTasksKey = (account: string) => `orvane:employee-workbench:v1:${account}`;

export function teamDirectoryKey({ account, scope }: TeamScope): string {
  const key = `${workbenchTasksKey(account)}.directory`;
  return scope === JSON.stringify([account, null]) ? key : `${key}.${scope}`;
}

/**
 * The digital employees that an account has hired for itself, for the marks in a list. Before the
 * first change of its roster that is the first team.
 */
export function hiredExpertIds(owner: string): ReadonlySet<string> {
  if (!owner) return new Set();
  try {
    const stored = localStorage.getItem(`${workbenchTasksKey(owner)}.directory`);
    if (stored === null) return new Set(expertTeams[0]!.members.map(({ id }) => id));
    const { hired }: Partial<EmployeeDirectory> = JSON.parse(stored);
    return new Set(Array.isArray(hired) ? hired : []);
  } catch {
    return new Set();
  }
}

/** Fails for a roster that cannot be read. */
export function readTeamDirectory(scope: TeamScope): EmployeeDirectory {
  const stored = localStorage.getItem(teamDirectoryKey(scope));
  if (stored === null) return { hired: [], projects: {} };
  const directory = parseDirectory(stored);
  const { hired, projects } = directory ?? {};
  if (!Array.isArray(hired) || typeof projects !== 'object' || !projects) {
    throw new Error('无法读取成员绑定，请在管理团队中核对。');
  }
  return { ...directory, hired, projects };
}

/** The enterprise project that the role draws its knowledge from; empty without one. */
export function roleEnterpriseProject(scope: TeamScope, role: TeamMember | undefined): string {
  if (!role) return '';
  const { hired, projects } = readTeamDirectory(scope);
  const project: unknown = hired.includes(role.id) && projects[role.id];
  return typeof project === 'string' ? project : '';
}

function parseDirectory(stored: string): Partial<EmployeeDirectory> | null {
  try {
    return JSON.parse(stored);
  } catch {
    return null;
  }
}

/** The team's executors that take part in its work. */
export function hiredTeamMembers(scope: TeamScope, teamId: string): readonly TeamMember[] {
  const team = expertTeams.find(({ id }) => id === teamId);
  if (!team) return [];
  const [, ...executors] = team.members;
  try {
    const stored = localStorage.getItem(teamDirectoryKey(scope)) ?? '{}';
    const { hired = [], configuredTeams }: Partial<EmployeeDirectory> = JSON.parse(stored);
    if (!Array.isArray(hired)) return [];
    const isHired = ({ id }: TeamMember) => hired.includes(id);
    const isStaffedByHand = configuredTeams?.includes(teamId) || team.members.some(isHired);
    return isStaffedByHand ? executors.filter(isHired) : executors;
  } catch {
    return [];
  }
}
