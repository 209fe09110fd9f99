import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { kindIcons } from '../../shell/kindIcons.ts';
import { EmployeePortrait } from '../../team/EmployeePortrait.tsx';
import type { TeamSelection } from '../../team/sessionTeam.ts';
import type { ComposerSelection } from '../sending/selections.ts';

interface ChipProps {
  icon: ReactNode;
  title: string;
  hint: string;
  label: string;
  remove: () => void;
}

/** Something that goes along with a message; a click takes it out again. */
function Chip({ icon, title, hint, label, remove }: ChipProps) {
  return (
    <button
      type="button"
      aria-label={label}
      title={hint}
      onClick={remove}
      className="group inline-flex h-7 max-w-44 min-w-0 items-center gap-1.5 rounded-md bg-background-secondary px-1.5 text-xs text-text-primary transition-colors duration-[120ms] hover:bg-background-tertiary"
    >
      {icon}
      <span className="truncate">{title}</span>
      <X
        aria-hidden
        strokeWidth={2}
        className="size-3 shrink-0 text-text-tertiary group-hover:text-text-primary"
      />
    </button>
  );
}

interface SelectionChipProps {
  item: ComposerSelection;
  remove: () => void;
}

export function SelectionChip({ item: { title, expert }, ...rest }: SelectionChipProps) {
  const icon = expert ? (
    <EmployeePortrait role={expert.role} employeeId={expert.id} size={16} />
  ) : (
    <kindIcons.skill
      aria-hidden
      strokeWidth={2}
      className="size-[13px] shrink-0 text-text-secondary"
    />
  );
  return (
    <Chip
      icon={icon}
      title={title}
      hint={`移除 ${title}`}
      label={`移除${expert ? '专家' : '技能'} ${title}`}
      {...rest}
    />
  );
}

interface TeamChipProps {
  team: TeamSelection;
  remove: () => void;
}

export function TeamChip({ team: { name, lead, members }, ...rest }: TeamChipProps) {
  return (
    <Chip
      icon={<EmployeePortrait role={lead.role} employeeId={lead.id} size={18} />}
      title={name}
      hint={`${name} · ${lead.name} · ${members.length + 1} 人 · 点击移除`}
      label={`移除团队 ${name}`}
      {...rest}
    />
  );
}
