/*
 * Joins the stored roster to the market. The directory hook reads and saves the roster and loads
 * the projects for the given scope; its two kinds of failure appear as separate lines above the
 * market, which stays usable under both.
 */
import { useCallback } from 'react';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { expertTeams } from '../expertTeams.ts';
import { teamDirectoryKey } from '../teamRoster.ts';
import { listScopedEnterpriseTeams, type TeamScope } from '../teamScope.ts';
import { EmployeeMarket } from './EmployeeMarket.tsx';
import { useEmployeeDirectory } from './employeeDirectory.ts';

interface TeamManagerProps {
  /** Another scope needs a new manager. */
  scope: TeamScope;
  /** Shows this team alone. */
  teamId?: string | undefined;
  /** Takes a team into a chat. */
  onUse: (teamId: string) => void;
}

export function TeamManager({ scope, teamId, onUse }: TeamManagerProps) {
  // The hook loads again whenever this function changes, so it may change with the scope but not
  // with each render.
  const list = useCallback(
    async () => ({ teams: await listScopedEnterpriseTeams(scope) }),
    [scope],
  );
  const directory = useEmployeeDirectory(teamDirectoryKey(scope), list);
  // An unknown `teamId` leaves no team, and the market then shows its text for no match.
  const teams = teamId ? expertTeams.filter(({ id }) => id === teamId) : expertTeams;

  // The market reports a member, but `onUse` expects a team, so the id is traced back through the
  // teams on show.
  function chatWithLead(leadId: string): void {
    const team = teams.find(({ members }) => members.some(({ id }) => id === leadId));
    if (team) onUse(team.id);
  }

  return (
    <div className="grid gap-3">
      <p className="max-w-[44em] text-pretty text-text-secondary">
        首次选用团队时，负责人可以调度全组。调整聘用名单后，只有已聘用的执行成员参与分工。移除全部执行成员后，仍可向负责人咨询。
      </p>
      <ErrorLine text={directory.failed ? '成员设置未保存，请检查本机存储。' : ''} />
      <ErrorLine text={directory.projectError} />
      <EmployeeMarket
        teams={teams}
        roster={directory.roster}
        projects={directory.projects}
        onChange={directory.save}
        onChat={chatWithLead}
      />
    </div>
  );
}
