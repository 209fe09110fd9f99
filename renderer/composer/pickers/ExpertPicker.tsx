import { useMemo, useState } from 'react';
import { useNavigate } from 'react-router';
import { useProfileOwner } from '../../account/profileOwner.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { EmployeePortrait } from '../../team/EmployeePortrait.tsx';
import {
  buildExpertSelection,
  expertDisplayName,
  expertTeams,
  type TeamMember,
} from '../../team/expertTeams.ts';
import { hiredExpertIds } from '../../team/teamRoster.ts';
import { PickItem } from '../PickList.tsx';
import type { ComposerSelection } from '../sending/selections.ts';
import { matchesQuery, Picker } from './Picker.tsx';

const experts = expertTeams.flatMap(({ members }) => members);

interface ExpertPickerProps {
  /** Null for a chat that does not exist yet. */
  sessionId: string | null;
  close: () => void;
  onSelect: (selection: ComposerSelection) => void;
}

/** The members of all teams, those that the account has hired first. */
export function ExpertPicker({ sessionId, close, onSelect }: ExpertPickerProps) {
  const navigate = useNavigate();
  const [query, setQuery] = useState('');
  const owner = useProfileOwner() ?? '';
  const hired = useMemo(() => hiredExpertIds(owner), [owner]);
  const matches = (member: TeamMember) =>
    matchesQuery(
      query,
      expertDisplayName(member),
      member.name,
      member.expertise,
      member.department,
      member.role,
    );
  const [own = [], others = []] = [true, false].map((isHired) =>
    experts.filter((member) => hired.has(member.id) === isHired && matches(member)),
  );
  const shown = [...own, ...others];

  return (
    <Picker
      label="专家"
      search={{ label: '搜索专家', query, change: setQuery }}
      status={shown.length === 0 ? '没有匹配的专家' : undefined}
      footer={
        <PickItem
          onClick={() => {
            close();
            void navigate('/apps?tab=experts', { state: { sourceSession: sessionId } });
          }}
        >
          <kindIcons.expert aria-hidden />
          更多专家
        </PickItem>
      }
    >
      {shown.map((member) => (
        <li key={member.id}>
          <PickItem
            className="min-h-9"
            title={`${member.department} · ${member.expertise}`}
            onClick={() => {
              onSelect(buildExpertSelection(member));
              close();
            }}
          >
            <EmployeePortrait role={member.role} employeeId={member.id} size={28} />
            <span className="flex-1 truncate">{expertDisplayName(member)}</span>
            {hired.has(member.id) && <small className="text-xs text-text-tertiary">已聘</small>}
          </PickItem>
        </li>
      ))}
    </Picker>
  );
}
