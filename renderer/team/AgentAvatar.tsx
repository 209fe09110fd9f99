import { Bot } from 'lucide-react';
import { EmployeePortrait } from './EmployeePortrait.tsx';
import { expertTeams } from './expertTeams.ts';

/** What models call some members of the teams. */
const agentNameAliases = new Map([
  ['编剧', '专业编剧'],
  ['编导', '短剧编导'],
  ['摄影师', '摄影指导'],
  ['导演', '总导演'],
  ['剪辑', '剪辑师'],
  ['分镜', '分镜师'],
  ['微信公众号运营专家', '公众号编辑'],
]);

const members = new Map(
  expertTeams.flatMap((team) => team.members).map((member) => [member.name, member]),
);

/** A member of a team is shown by its face, any other agent by a sign. `size` is in pixels. */
export function AgentAvatar({ name, size = 20 }: { name: string; size?: number }) {
  const member = members.get(agentNameAliases.get(name.trim()) ?? name.trim());
  if (member) return <EmployeePortrait role={member.role} employeeId={member.id} size={size} />;
  return (
    <span
      aria-hidden
      className="inline-grid shrink-0 place-items-center rounded-[21%] bg-background-tertiary text-text-secondary"
      style={{ width: size, height: size }}
    >
      <Bot size={Math.round(size * 0.7)} strokeWidth={1.75} />
    </span>
  );
}
