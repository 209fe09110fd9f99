import { Settings2 } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { EmployeePortrait } from '../../team/EmployeePortrait.tsx';
import { type ExpertTeam, expertTeams } from '../../team/expertTeams.ts';
import { recentTeamIds, setSessionTeam, useSessionTeam } from '../../team/sessionTeam.ts';
import { hiredTeamMembers } from '../../team/teamRoster.ts';
import { useTeamScope } from '../../team/teamScope.ts';
import { PickItem } from '../PickList.tsx';
import { matchesQuery, Picker } from './Picker.tsx';

interface TeamPickerProps {
  /** Null for a chat that does not exist yet. */
  sessionId: string | null;
  close: () => void;
  onPicked: () => void;
}

/** Puts a team on a chat or takes it off: its own first, then those used last. */
export function TeamPicker({ sessionId, close, onPicked }: TeamPickerProps) {
  const navigate = useNavigate();
  const [query, setQuery] = useState('');
  const scope = useTeamScope();
  const current = useSessionTeam(sessionId)?.teamId;
  const order = [current, ...recentTeamIds(scope), ...expertTeams.map(({ id }) => id)];
  const shown = expertTeams
    .filter(({ name, summary, members }) =>
      matchesQuery(query, name, summary, ...members.map((member) => member.name)),
    )
    .sort((first, second) => order.indexOf(first.id) - order.indexOf(second.id));
  const countOf = ({ id, members }: ExpertTeam) =>
    scope ? hiredTeamMembers(scope, id).length + 1 : members.length;

  const status = [
    ...(shown.length === 0 ? ['没有匹配的团队'] : []),
    ...(scope ? [] : ['请先登录并确认当前空间。']),
  ];
  return (
    <Picker
      label="选择团队"
      search={{ label: '搜索团队或成员', query, change: setQuery }}
      status={status.join(' ')}
      footer={
        <PickItem
          onClick={() => {
            close();
            const state = { manageTeams: true, sourceSession: sessionId };
            void navigate('/apps?tab=experts', { state });
          }}
        >
          <Settings2 aria-hidden />
          管理团队
        </PickItem>
      }
    >
      {shown.map((team) => {
        const {
          id,
          name,
          summary,
          members: [lead],
        } = team;
        const isCurrent = id === current;
        return (
          <li key={id}>
            <PickItem
              className="min-h-11"
              title={summary}
              disabled={!scope}
              isCurrent={isCurrent}
              aria-pressed={isCurrent}
              onClick={() => {
                if (scope) setSessionTeam(scope, sessionId, isCurrent ? undefined : id);
                close();
                onPicked();
              }}
            >
              <EmployeePortrait role={lead.role} employeeId={lead.id} size={28} />
              <span className="min-w-0 flex-1">
                <span className="block truncate">{name}</span>
                <small className="block truncate text-xs text-text-tertiary">
                  {lead.name} · {countOf(team)} 人
                </small>
              </span>
            </PickItem>
          </li>
        );
      })}
    </Picker>
  );
}
