import { readAccountPrompt } from '../../channels/operations/operationsStore.ts';
import { buildTeamPrompt, type TeamMember } from '../../team/expertTeams.ts';
import {
  type KnowledgeBindingTarget,
  readKnowledgeBindings,
} from '../../team/knowledge/knowledgeBindings.ts';
import { registerKnowledgeRequest } from '../../team/knowledge/knowledgeRequests.ts';
import { readSessionTeam } from '../../team/sessionTeam.ts';
import type { ComposerSelection } from './selections.ts';

interface ContextHost {
  /** Null for a chat that the message creates. */
  readonly sessionId: string | null;
  /** The chat is for questions only. */
  readonly ask: boolean;
  /** Given when the message may be looked up in the knowledge bases before it goes out. */
  readonly knowledge?: KnowledgeBindingTarget | undefined;
  readonly selections?: readonly ComposerSelection[];
}

/** The line by which a message asks to be looked up; empty when there is nothing to ask for. */
function requestKnowledge(target: KnowledgeBindingTarget, role: TeamMember | undefined): string {
  const bases = readKnowledgeBindings(target);
  if (!role && bases.length === 0) return '';
  const connected = bases.length > 0 ? bases : undefined;
  return registerKnowledgeRequest({ ...target, role, connected });
}

/** What the agent is told with a message and the conversation does not show, as it is now. */
export function buildMessageContext(host: ContextHost): string {
  const { sessionId, ask, knowledge, selections = [] } = host;
  const team = readSessionTeam(sessionId);
  const role = team ? team.lead : selections.find(({ expert }) => expert)?.expert;
  // The request comes last: what was found takes its place.
  const request = !ask && knowledge ? requestKnowledge(knowledge, role) : '';
  const account = ask ? '' : readAccountPrompt(sessionId);
  return [buildTeamPrompt(team, ask), account, request].filter(Boolean).join('\n');
}
