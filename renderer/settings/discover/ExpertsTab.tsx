/*
 * Lets the user pick a single expert or a whole team for a chat, and switches to the team manager
 * when the location state asks for it. The chosen team is local state, first taken from the
 * location, and it limits the expert list together with the query. Each choice runs through
 * `choose`, which needs a team scope, stores the selection for the source session and then returns
 * to the chat. Both views share one error line.
 */
import { ArrowRight, ChevronRight, SearchX } from 'lucide-react';
import { useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { anyMap } from '../../agent/records/zod.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { EmployeePortrait } from '../../team/EmployeePortrait.tsx';
import {
  expertDisplayName,
  type ExpertTeam,
  expertTeams,
  type TeamMember,
} from '../../team/expertTeams.ts';
import { selectExpertById, setSessionTeam } from '../../team/sessionTeam.ts';
import { type TeamScope, useTeamScope } from '../../team/teamScope.ts';
import { useChoicePlace } from './choicePlace.ts';

/**
 * The dynamic import keeps the manager's code out of this module's static imports; the `output`
 * element is the text for the time until it is there.
 */
const TeamManager = atFirstUse(
  async () => (await import('../../team/manager/TeamManager.tsx')).TeamManager,
  <output className="py-16 text-center text-text-secondary">正在读取团队…</output>,
);

/**
 * Without a team the members of all teams are searched, in the order of the teams. The fields are
 * joined by spaces before the search, so one query can match the name, department or expertise; a
 * blank query keeps everyone.
 */
function findExperts(team: ExpertTeam | undefined, query: string): readonly TeamMember[] {
  const wanted = query.trim().toLowerCase();
  return (team ? [team] : expertTeams)
    .flatMap(({ members }) => members)
    .filter((member) =>
      [expertDisplayName(member), member.name, member.department, member.expertise]
        .join(' ')
        .toLowerCase()
        .includes(wanted),
    );
}

export function ExpertsTab({ query }: { query: string }) {
  // Location state is null on a plain visit and may hold anything else, so it is parsed without
  // throwing. `state` is then undefined, hence the optional access below.
  const state = anyMap.safeParse(useLocation().state).data;
  // The location gives only the initial value. Later picks live here, and a new location state
  // does not change the team while the tab stays mounted.
  const [teamId, setTeamId] = useState(state?.['teamId']);
  // An unknown or absent id gives undefined, which the rest of the component reads as "all
  // experts".
  const team = expertTeams.find(({ id }) => id === teamId);
  const experts = findExperts(team, query);
  const scope = useTeamScope();
  const { sourceSession, returnToChat } = useChoicePlace();
  const [error, setError] = useState('');
  const navigate = useNavigate();
  // The view is switched by navigation, so going back in the history leaves the manager again. The
  // old state is spread in because `useChoicePlace` reads `sourceSession` from it; without that,
  // the choice would no longer belong to the chat the user came from.
  const showManager = (manageTeams: boolean) =>
    void navigate('/apps?tab=experts', { state: { ...state, manageTeams } });

  // Hands the current scope to `put` and leaves the tab afterwards. Without a scope nothing is
  // stored and the user stays here with the message.
  function choose(put: (scope: TeamScope) => void): void {
    if (!scope) return setError('请登录并确认当前空间后重试。');
    put(scope);
    returnToChat();
  }

  // This early return must stay below all hooks, since React needs them to run in the same order
  // on each render. In the manager, the `key` on the scope mounts it afresh when the scope
  // changes, so no state is carried from one scope to another.
  if (state?.['manageTeams'] === true) {
    return (
      <div className="grid gap-3 text-sm">
        <Button
          size="sm"
          variant="ghost"
          className="-ml-2 justify-self-start px-2"
          onClick={() => showManager(false)}
        >
          ← 返回专家与团队
        </Button>
        <ErrorLine text={error} />
        {scope ? (
          <TeamManager
            key={scope.scope}
            scope={scope}
            teamId={team?.id}
            onUse={(id) => choose((owner) => setSessionTeam(owner, sourceSession, id))}
          />
        ) : (
          <p className="py-16 text-center text-text-secondary">请登录 Orvane 并确认当前空间。</p>
        )}
      </div>
    );
  }
  // A search hides the team covers, but a chosen team still limits the results; its heading and
  // the button that shows everyone remain, so the limit can be seen and lifted. Clicking the cover
  // of the chosen team also lifts it.
  return (
    <div className="grid gap-6 text-sm">
      <ErrorLine text={error} />
      {!query.trim() && (
        <fieldset
          aria-label="团队分类"
          className="grid grid-cols-[repeat(auto-fill,minmax(200px,1fr))] gap-3"
        >
          {expertTeams.map((one) => (
            <TeamCover
              key={one.id}
              team={one}
              isChosen={one === team}
              onClick={() => setTeamId(one === team ? undefined : one.id)}
            />
          ))}
        </fieldset>
      )}
      <section aria-labelledby="experts-heading" className="grid gap-3">
        <header className="flex min-h-8 flex-wrap items-center gap-2">
          <h2 id="experts-heading" className="text-md font-semibold">
            {team?.name ?? '全部专家'}
          </h2>
          {team && (
            <>
              <span className="mr-auto text-text-secondary">{team.members[0].name}统筹</span>
              <Button size="sm" variant="outline" onClick={() => setTeamId(undefined)}>
                显示全部
              </Button>
              <Button size="sm" variant="outline" onClick={() => showManager(true)}>
                管理成员
              </Button>
              <Button
                size="sm"
                onClick={() => choose((owner) => setSessionTeam(owner, sourceSession, team.id))}
              >
                在对话中使用团队
              </Button>
            </>
          )}
        </header>
        {experts.length === 0 && (
          <EmptyState icon={SearchX} title="没有匹配的专家" className="py-16" />
        )}
        <ul className="grid grid-cols-[repeat(auto-fill,minmax(264px,1fr))] gap-3">
          {experts.map((member) => (
            <li key={member.id} className="grid">
              <ExpertTile
                member={member}
                onClick={() => choose((owner) => selectExpertById(owner, sourceSession, member.id))}
              />
            </li>
          ))}
        </ul>
      </section>
    </div>
  );
}

interface TeamCoverProps {
  team: ExpertTeam;
  /**
   * Decided by object identity, which works because `team` is looked up in the same array that the
   * covers are made from. It drives `aria-pressed`, and the pressed colours hang on that
   * attribute.
   */
  isChosen: boolean;
  onClick: () => void;
}

/**
 * At most three portraits are shown, while the count covers the whole team: five members give
 * three portraits and "5 位专家".
 */
function TeamCover({ team: { name, members }, isChosen, onClick }: TeamCoverProps) {
  const count = `${members.length} 位专家`;
  return (
    <button
      type="button"
      aria-label={`${name} ${count}`}
      aria-pressed={isChosen}
      className="grid gap-2 rounded-lg border px-4 py-3 text-left hover:bg-background-secondary aria-pressed:border-border-tertiary aria-pressed:bg-background-tertiary"
      onClick={onClick}
    >
      <span className="flex gap-1.5">
        {members.slice(0, 3).map(({ id, role }) => (
          <EmployeePortrait key={id} role={role} employeeId={id} size={52} />
        ))}
      </span>
      <span>
        <b className="block truncate text-md">{name}</b>
        <span className="flex items-center text-xs text-text-secondary">
          {count}
          <ChevronRight aria-hidden className="size-3.5" />
        </span>
      </span>
    </button>
  );
}

/**
 * The label names only the expert, so the visible expertise and department are not part of the
 * button's accessible name.
 */
function ExpertTile({ member, onClick }: { member: TeamMember; onClick: () => void }) {
  const name = expertDisplayName(member);
  return (
    <button
      type="button"
      aria-label={`选择${name}`}
      className="group flex items-start gap-3 rounded-lg border px-4 py-3 text-left hover:bg-background-secondary"
      onClick={onClick}
    >
      <EmployeePortrait role={member.role} employeeId={member.id} size={41} />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-1">
          <b className="min-w-0 flex-1 truncate text-md">{name}</b>
          <ArrowRight
            aria-hidden
            className="size-4 shrink-0 text-text-tertiary group-hover:text-text-primary"
            strokeWidth={1.75}
          />
        </span>
        <span
          className="mb-1.5 line-clamp-2 text-pretty text-text-secondary"
          title={member.expertise}
        >
          {member.expertise}
        </span>
        <Badge>{member.department}</Badge>
      </span>
    </button>
  );
}
