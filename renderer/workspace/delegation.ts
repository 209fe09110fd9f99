import { type ComponentType, createContext, useEffect, useMemo } from 'react';
import {
  type DelegationJob,
  type DelegationParse,
  NO_DELEGATIONS,
  parseDelegations,
} from '../agent/activity/delegations.ts';
import type { Message } from '../agent/message.ts';
import type { TeamSelection } from '../team/sessionTeam.ts';
import type { Workspace } from './workspace.ts';

/** What the chat has handed to sub-agents. It stays the same object while that is nothing. */
export const DelegationContext = createContext(NO_DELEGATIONS);

/** The team that works on the chat. */
export const TeamContext = createContext<TeamSelection | undefined>(undefined);

export interface TeamPanelProps {
  team?: TeamSelection | undefined;
  sessionId: string;
  delegations: DelegationParse;
  open: (agentId: string) => void;
  /** Puts a text into the chat's text box as a quotation. */
  quote: ((text: string) => void) | undefined;
}

export interface SubagentPaneProps {
  /** The latest job of the sub-agent. */
  job: DelegationJob;
  parent: string;
  /** The chat has a text box that requests can be put into. */
  canDraft: boolean;
}

/** The chat hands these views in: they are made of its pieces. */
export interface DelegationViews {
  TeamPanel: ComponentType<TeamPanelProps>;
  SubagentPane: ComponentType<SubagentPaneProps>;
}

/** The jobs of a chat. Where it has a team tab, the first that start before the user's eyes open it. */
export function useDelegations(
  workspace: Workspace,
  messages: readonly Message[],
  running: boolean,
  hasTeamTab: boolean,
): DelegationParse {
  const delegations = useMemo(() => {
    const parsed = parseDelegations(messages, running);
    return parsed.attempts.size > 0 ? parsed : NO_DELEGATIONS;
  }, [messages, running]);
  useEffect(() => {
    if (hasTeamTab) workspace.noticeJobs(delegations, running);
  }, [workspace, delegations, running, hasTeamTab]);
  return delegations;
}
