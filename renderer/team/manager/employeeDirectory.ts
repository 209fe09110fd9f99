import { useEffect, useState } from 'react';
import type { EnterpriseTeam } from '../../../shared/enterprise.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { useLoaded } from '../../lib/useLoaded.ts';
import { expertTeams } from '../expertTeams.ts';
import type { EmployeeDirectory } from '../teamRoster.ts';
import { storeText } from '../../lib/localTexts.ts';

/** An enterprise project that a hired employee may draw its knowledge from. */
export interface ProjectOption {
  readonly id: string;
  readonly name: string;
  /** The name of the enterprise that owns it. */
  readonly team: string;
}

type ListProjects = (
  operation: 'list',
  parameters: object,
) => Promise<{ readonly teams: readonly EnterpriseTeam[] }>;

const idsOf = ({ members }: { members: readonly { id: string }[] }) => members.map(({ id }) => id);

/** Fails for a record that cannot be read. Before the first change the first team is hired. */
export function readEmployeeDirectory(key: string): EmployeeDirectory {
  const stored = localStorage.getItem(key);
  if (!stored) return { hired: idsOf(expertTeams[0]!), projects: {} };
  const record = JSON.parse(stored) as EmployeeDirectory;
  if (!Array.isArray(record.hired)) throw new Error('No roster');
  const hired = expertTeams.flatMap(idsOf).filter((id) => record.hired.includes(id));
  const bindings = hired.map((id) => [id, record.projects[id]] as const);
  const configured: readonly string[] = Array.isArray(record.configuredTeams)
    ? record.configuredTeams
    : [];
  return {
    hired,
    configuredTeams: expertTeams.map(({ id }) => id).filter((id) => configured.includes(id)),
    projects: Object.fromEntries(
      bindings.filter((binding): binding is [string, string] => typeof binding[1] === 'string'),
    ),
  };
}

function readOrStartAnew(key: string): EmployeeDirectory {
  try {
    return readEmployeeDirectory(key);
  } catch {
    return { hired: [], configuredTeams: [], projects: {} };
  }
}

export function hireEmployees(
  roster: EmployeeDirectory,
  ids: readonly string[],
): EmployeeDirectory {
  return { ...roster, hired: [...new Set([...roster.hired, ...ids])] };
}

/** The employee's project goes, too. */
export function dismissEmployee(roster: EmployeeDirectory, id: string): EmployeeDirectory {
  const { [id]: _project, ...projects } = roster.projects;
  return { hired: roster.hired.filter((hired) => hired !== id), projects };
}

/** An empty project unbinds the employee. */
export function bindProject(
  roster: EmployeeDirectory,
  id: string,
  projectId: string,
): EmployeeDirectory {
  if (!roster.hired.includes(id)) return roster;
  const { [id]: _former, ...others } = roster.projects;
  return { ...roster, projects: projectId ? { ...others, [id]: projectId } : others };
}

/** A team whose hiring has changed is staffed by hand from then on. */
function noteConfiguredTeams(former: EmployeeDirectory, next: EmployeeDirectory) {
  const changed = expertTeams.filter((team) =>
    idsOf(team).some((id) => former.hired.includes(id) !== next.hired.includes(id)),
  );
  const teams = new Set([...(former.configuredTeams ?? []), ...changed.map(({ id }) => id)]);
  return { hired: next.hired, configuredTeams: [...teams], projects: next.projects };
}

const noProjects: readonly ProjectOption[] = [];

async function listProjectOptions(
  list: ListProjects | undefined,
): Promise<readonly ProjectOption[]> {
  if (!list) return noProjects;
  const { teams } = await list('list', {});
  return teams.flatMap((team) =>
    team.projects.map(({ id, name }) => ({ id, name, team: team.name })),
  );
}

/**
 * The roster under `key`, to be shown and changed. A screen for another key starts anew. `list` must
 * keep its identity, or the projects are loaded without end.
 */
export function useEmployeeDirectory(key: string, list?: ListProjects, isLoadingOff = false) {
  const [roster, setRoster] = useState(() => readOrStartAnew(key));
  const [failed, setFailed] = useState(false);
  const { value, hasFailed } = useLoaded(isLoadingOff ? undefined : list, listProjectOptions);

  useEffect(() => {
    // Each save writes the whole record; one on top of an old reading would undo another window's.
    const follow = (event: StorageEvent) => {
      if (event.key === key || event.key === null) setRoster(readOrStartAnew(key));
    };
    window.addEventListener('storage', follow);
    return () => window.removeEventListener('storage', follow);
  }, [key]);

  function save(record: EmployeeDirectory): void {
    const next = noteConfiguredTeams(roster, record);
    try {
      storeText(key, JSON.stringify(next));
    } catch {
      return setFailed(true);
    }
    setRoster(next);
    setFailed(false);
    sendAppEvent(appEvents.TEAM_CHANGED);
  }

  const projectError = hasFailed ? '企业项目加载失败，请进入企业知识库检查权限后重试。' : '';
  return { roster, projects: value ?? noProjects, projectError, failed, save };
}
