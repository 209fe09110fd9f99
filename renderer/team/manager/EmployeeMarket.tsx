/*
 * Draws the market as nested parts: a search over the teams, a card for each match, a row for each
 * member and, for those hired, a choice of project. The search text is the one piece of state held
 * here; the roster comes from the parent and is passed down unchanged. A click builds a whole new
 * roster with the helpers of the employee directory and hands it to `onChange`, and the screen
 * changes once the parent passes that roster back. Chats go up separately, as the id of a team's
 * first member.
 */
import { useState } from 'react';
import { Button } from '../../shell/ui/Button.tsx';
import { SearchField } from '../../shell/ui/SearchField.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { EmployeePortrait } from '../EmployeePortrait.tsx';
import type { ExpertTeam, TeamMember } from '../expertTeams.ts';
import type { EmployeeDirectory } from '../teamRoster.ts';
import {
  bindProject,
  dismissEmployee,
  hireEmployees,
  type ProjectOption,
} from './employeeDirectory.ts';
import { type TeamHue, teamHue } from './teamHue.ts';

/** Mixed into the ground, so that text stays readable in every theme. */
const tints: Readonly<Record<TeamHue, string>> = {
  peach: '#e8845c',
  mint: '#2fa37c',
  blue: '#3f7fd0',
  violet: '#8560cf',
  gold: '#c2931f',
};

/**
 * Decides whether a whole team is shown. The wanted text must stand within a single field, so
 * words from a name and a department do not combine. The team's summary is not searched.
 */
function matches({ name, members }: ExpertTeam, query: string): boolean {
  // A blank query becomes an empty string, which any text includes, so the market then shows each
  // team it was given.
  const wanted = query.trim().toLocaleLowerCase();
  return [name, ...members.flatMap((one) => [one.name, one.department, one.expertise])].some(
    (text) => text.toLocaleLowerCase().includes(wanted),
  );
}

/**
 * What the market, the cards and the rows share. `projects` lists what can be chosen now, while
 * `roster` may still hold a binding to a project that is no longer in it.
 */
interface RosterProps {
  roster: EmployeeDirectory;
  projects: readonly ProjectOption[];
  /**
   * Takes the complete next roster, not a change to it, so build it from the `roster` of the same
   * props or other hires are lost.
   */
  onChange: (roster: EmployeeDirectory) => void;
}

interface EmployeeMarketProps extends RosterProps {
  teams: readonly ExpertTeam[];
  /** Takes the lead of a team into a chat. */
  onChat: (leadId: string) => void;
}

/** Where digital employees are hired, dismissed and given the project that they know. */
export function EmployeeMarket({ teams, onChat, ...rosterProps }: EmployeeMarketProps) {
  const [query, setQuery] = useState('');
  // One matching member keeps the full team: the card gets its complete member list, so the hired
  // count and hiring the whole group do not depend on the search.
  const shown = teams.filter((team) => matches(team, query));
  return (
    <section aria-label="员工市场" className="grid gap-4">
      <p className="max-w-[44em] text-pretty text-text-secondary">
        绑定项目后，可在本机会话中按需引用企业知识库。云端托管任务会按岗位绑定检索资料，相关片段会发送给所选模型。
      </p>
      <SearchField
        label="在员工市场搜索"
        placeholder="搜索部门、员工或专长"
        className="w-72"
        value={query}
        onChange={setQuery}
      />
      {shown.length === 0 && (
        <output className="py-12 text-center text-text-secondary">未找到匹配的部门或员工。</output>
      )}
      {shown.map((team) => (
        <TeamCard key={team.id} team={team} onChat={onChat} {...rosterProps} />
      ))}
    </section>
  );
}

interface TeamCardProps extends RosterProps {
  team: ExpertTeam;
  onChat: (leadId: string) => void;
}

/**
 * Shows a team with its hired count, its group actions and its members. Hiring the group passes
 * the ids of those already hired as well, which is harmless because `hireEmployees` drops
 * duplicates.
 */
function TeamCard({ team, onChat, ...rosterProps }: TeamCardProps) {
  const { id, name, summary, members } = team;
  const { roster, onChange } = rosterProps;
  // The first member counts as the lead, so the order of `members` matters and the list must not
  // be empty. The chat button stays disabled until this member is hired, even if others in the
  // team are.
  const [lead] = members;
  // `roster.hired` mixes the ids of different teams, so its length would not do. With six members
  // of this team hired and one of another, a team of six shows 6 / 6.
  const count = members.filter((member) => roster.hired.includes(member.id)).length;
  const isComplete = count === members.length;
  return (
    <article aria-label={name} className="overflow-hidden rounded-lg border bg-background-primary">
      <header
        className="flex flex-wrap items-center gap-x-3 gap-y-2 px-4 py-3"
        style={{
          backgroundColor: `color-mix(in srgb, ${tints[teamHue(id)]} 8%, var(--color-background-primary))`,
        }}
      >
        <EmployeePortrait role={lead.role} employeeId={lead.id} size={44} />
        <div className="min-w-56 flex-1">
          <h3 className="flex items-baseline gap-2 text-md font-semibold">
            {name}
            <span className="text-xs font-normal text-text-secondary tabular-nums">
              {count} / {members.length} 已聘用
            </span>
          </h3>
          <p className="text-pretty text-text-secondary">{summary}</p>
        </div>
        <div className="flex gap-2">
          <Button
            size="sm"
            variant="outline"
            aria-label={isComplete ? `${name}已全员聘用` : `聘用${name}整组`}
            disabled={isComplete}
            onClick={() =>
              onChange(
                hireEmployees(
                  roster,
                  members.map((member) => member.id),
                ),
              )
            }
          >
            {isComplete ? '已全员聘用' : '聘用整组'}
          </Button>
          <Button
            size="sm"
            variant="outline"
            aria-label={`与${lead.name}开始对话`}
            disabled={!roster.hired.includes(lead.id)}
            onClick={() => onChat(lead.id)}
          >
            {id === 'film' ? '导演对话' : '总监对话'}
          </Button>
        </div>
      </header>
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(280px,1fr))] gap-x-8 gap-y-4 border-t px-4 py-4">
        {members.map((member) => (
          <Employee key={member.id} member={member} {...rosterProps} />
        ))}
      </ul>
    </article>
  );
}

/**
 * One button serves both ways: it dismisses a hired member and hires one who is not. The project
 * choice appears with the hire, since `bindProject` ignores anyone who is not on the roster.
 */
function Employee({ member, ...rosterProps }: RosterProps & { member: TeamMember }) {
  const { id, role, name, expertise } = member;
  const { roster, onChange } = rosterProps;
  const isHired = roster.hired.includes(id);
  return (
    <li className="grid grid-cols-[auto_minmax(0,1fr)_auto] content-start items-start gap-x-3 gap-y-2">
      <EmployeePortrait role={role} employeeId={id} size={36} />
      <div>
        <b className="block truncate">{name}</b>
        <span className="line-clamp-2 text-xs text-pretty text-text-secondary" title={expertise}>
          {expertise}
        </span>
      </div>
      <Button
        size="xs"
        variant={isHired ? 'ghost' : 'outline'}
        aria-label={`${isHired ? '解聘' : '聘用'}${name}`}
        onClick={() =>
          onChange(isHired ? dismissEmployee(roster, id) : hireEmployees(roster, [id]))
        }
      >
        {isHired ? '解聘' : '聘用'}
      </Button>
      {isHired && <ProjectChooser member={member} {...rosterProps} />}
    </li>
  );
}

function ProjectChooser({
  member: { id, name },
  roster,
  projects,
  onChange,
}: RosterProps & { member: TeamMember }) {
  // The empty string stands for no project. It is also the value of the first option, and choosing
  // that makes `bindProject` remove the entry.
  const bound = roster.projects[id] ?? '';
  // True for a binding that the current list does not contain, which includes the case of an empty
  // list. The old id then gets a disabled option of its own, so the select still has an entry for
  // its value; the user can leave it but not choose it again.
  const isGone = bound !== '' && !projects.some((project) => project.id === bound);
  return (
    <div className="col-span-2 col-start-2 grid gap-1">
      <div className="flex items-center gap-2">
        <span aria-hidden className="shrink-0 text-xs text-text-secondary">
          企业项目知识
        </span>
        <Select
          aria-label={`${name}的企业项目`}
          className="h-7 flex-1 px-2 text-xs"
          value={bound}
          options={[
            { value: '', label: '仅岗位公共知识' },
            ...(isGone ? [{ value: bound, label: '原绑定项目已不可访问', disabled: true }] : []),
            ...projects.map((project) => ({
              value: project.id,
              label: `${project.team} / ${project.name}`,
            })),
          ]}
          onValueChange={(projectId) => onChange(bindProject(roster, id, projectId))}
        />
      </div>
      {isGone && (
        <p className="text-xs text-text-warning">可解除旧绑定，或改选一个已授权的项目。</p>
      )}
    </div>
  );
}
