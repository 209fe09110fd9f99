import { use } from 'react';
import { DelegationContext, type DelegationViews, TeamContext } from '../delegation.ts';
import { TabNote } from './TabNote.tsx';

interface DelegationTabProps {
  views: DelegationViews;
  sessionId: string;
  /** The sub-agent's session; absent for the tab of the whole team. */
  agent: string | undefined;
  /** Absent in a chat without a text box. */
  quote: ((text: string) => void) | undefined;
  open: (agentId: string) => void;
}

export function DelegationTab({ views, sessionId, agent, quote, open }: DelegationTabProps) {
  const delegations = use(DelegationContext);
  const team = use(TeamContext);
  if (!agent) return <views.TeamPanel {...{ team, sessionId, delegations, open, quote }} />;
  const job = delegations.latest.get(agent);
  if (!job) return <TabNote>当前会话中没有此子代理</TabNote>;
  return (
    <views.SubagentPane
      key={job.request}
      job={job}
      parent={sessionId}
      canDraft={quote !== undefined}
    />
  );
}
