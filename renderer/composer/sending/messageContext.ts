import { buildTeamPrompt } from '../../team/expertTeams.ts';
import { readSessionTeam } from '../../team/sessionTeam.ts';

interface ContextHost {
  /** Null for a chat that the message creates. */
  readonly sessionId: string | null;
  /** The chat is for questions only. */
  readonly ask: boolean;
}

/** What the agent is told with a message and the conversation does not show, as it is now. */
export function buildMessageContext({ sessionId, ask }: ContextHost): string {
  return [buildTeamPrompt(readSessionTeam(sessionId), ask)].filter(Boolean).join('\n');
}
