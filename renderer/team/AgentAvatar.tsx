import { Bot } from 'lucide-react';
import { classes } from '../shell/classes.ts';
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

const memberNames = new Set(expertTeams.flatMap(({ members }) => members.map(({ name }) => name)));

/** A member of a team is shown by its initial, any other agent by a sign. `size` is in pixels. */
export function AgentAvatar({ name, size = 20 }: { name: string; size?: number }) {
  const known = agentNameAliases.get(name.trim()) ?? name.trim();
  const isMember = memberNames.has(known);
  return (
    <span
      aria-hidden
      className={classes(
        'inline-grid shrink-0 place-items-center rounded-[21%] bg-background-tertiary leading-none',
        isMember ? 'font-semibold text-accent-ink' : 'text-text-secondary',
      )}
      style={{ width: size, height: size, fontSize: size * 0.55 }}
    >
      {isMember ? known[0] : <Bot size={Math.round(size * 0.7)} strokeWidth={1.75} />}
    </span>
  );
}
