import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react';
import type { ComposerSelection } from '../composer/sending/selections.ts';
import { buildExpertSelection, expertTeams, type TeamMember } from './expertTeams.ts';
import { hiredTeamMembers } from './teamRoster.ts';
import {
  currentTeamScope,
  notifyTeamScope,
  subscribeTeamScope,
  type TeamScope,
  useTeamScope,
} from './teamScope.ts';
import { removeText, storeIfRoom, storeText } from '../lib/localTexts.ts';

/** The team that works on a chat. */
export interface TeamSelection extends TeamScope {
  readonly teamId: string;
  readonly name: string;
  readonly lead: TeamMember;
  /** The executors that may be given work. */
  readonly members: readonly TeamMember[];
}

/** Null stands for the new task, which has no session yet. */
const chatKey = ({ scope }: TeamScope, sessionId: string | null) =>
  `orvane.team.v1.${JSON.stringify([scope, sessionId])}`;
const recentKey = ({ scope }: TeamScope) => `orvane.team.recent.v1.${scope}`;

/** The teams of new tasks, and those that the storage did not take: null where one was removed. */
const keptTeams = new Map<string, string | null>();
const pendingSelections = new Map<string, ComposerSelection>();

const findTeam = (teamId: unknown) => expertTeams.find(({ id }) => id === teamId);

function readTeamId(scope: TeamScope, sessionId: string | null): string | null {
  const key = chatKey(scope, sessionId);
  const kept = keptTeams.get(key);
  if (kept !== undefined || sessionId === null) return kept ?? null;
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function writeTeamId(scope: TeamScope, sessionId: string | null, teamId: string | null): void {
  const key = chatKey(scope, sessionId);
  keptTeams.set(key, teamId);
  if (sessionId === null) return;
  try {
    if (teamId === null) removeText(key);
    else storeText(key, teamId);
    keptTeams.delete(key);
  } catch {
    // The choice holds as long as the page.
  }
}

/** The team that was used last comes first. */
export function recentTeamIds(scope: TeamScope | undefined): readonly string[] {
  if (!scope) return [];
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(recentKey(scope)) ?? '[]');
    return Array.isArray(stored) ? stored.filter(findTeam) : [];
  } catch {
    return [];
  }
}

function addRecentTeam(scope: TeamScope, teamId: string): void {
  const others = recentTeamIds(scope).filter((id) => id !== teamId);
  try {
    storeIfRoom(recentKey(scope), JSON.stringify([teamId, ...others]));
  } catch {
    // Only the order of a menu depends on it.
  }
}

/** Puts a team on a chat, or takes it off. A team and a picked expert exclude each other. */
export function setSessionTeam(
  scope: TeamScope,
  sessionId: string | null,
  teamId: string | undefined,
): void {
  if (teamId !== undefined && !findTeam(teamId)) return;
  const key = chatKey(scope, sessionId);
  if (pendingSelections.get(key)?.expert) pendingSelections.delete(key);
  writeTeamId(scope, sessionId, teamId ?? null);
  if (teamId !== undefined) addRecentTeam(scope, teamId);
  notifyTeamScope();
}

/** The team chosen for a new task goes on with the session that was made for it. */
export function adoptDraftTeam(team: TeamSelection | undefined, sessionId: string): void {
  if (!team) return;
  if (readTeamId(team, null) === team.teamId) writeTeamId(team, null, null);
  setSessionTeam(team, sessionId, team.teamId);
}

/** The ids of the team and of its members that take part, as one text that can be compared. */
function describeChoice(scope: TeamScope | undefined, sessionId: string | null): string {
  const team = scope && findTeam(readTeamId(scope, sessionId));
  if (!team) return '';
  return [team.id, ...hiredTeamMembers(scope, team.id).map(({ id }) => id)].join(' ');
}

function selectTeam(scope: TeamScope | undefined, choice: string): TeamSelection | undefined {
  const [teamId, ...memberIds] = choice.split(' ');
  const team = findTeam(teamId);
  if (!scope || !team) return undefined;
  const [lead, ...executors] = team.members;
  const members = executors.filter(({ id }) => memberIds.includes(id));
  return { ...scope, teamId: team.id, name: team.name, lead, members };
}

/** The team of a chat as it is now, or of the new task for null. */
export function readSessionTeam(sessionId: string | null): TeamSelection | undefined {
  const scope = currentTeamScope();
  return selectTeam(scope, describeChoice(scope, sessionId));
}

/** The team for a screen, which is drawn again when the team or its members change. */
export function useSessionTeam(sessionId: string | null): TeamSelection | undefined {
  const scope = useTeamScope();
  const choice = useSyncExternalStore(subscribeTeamScope, () => describeChoice(scope, sessionId));
  return useMemo(() => selectTeam(scope, choice), [scope, choice]);
}

/** Leaves an expert or a skill for the composer of a chat, in place of an earlier one. */
export function setPendingSelection(
  scope: TeamScope,
  sessionId: string | null,
  selection: ComposerSelection,
): void {
  pendingSelections.set(chatKey(scope, sessionId), selection);
  notifyTeamScope();
}

export function selectExpertById(
  scope: TeamScope,
  sessionId: string | null,
  memberId: string,
): void {
  const member = expertTeams.flatMap(({ members }) => members).find(({ id }) => id === memberId);
  if (member) setPendingSelection(scope, sessionId, buildExpertSelection(member));
}

/** Hands what was left for a chat to `receive`, once, while `isEnabled`. */
export function usePendingSelection(
  scope: TeamScope | undefined,
  sessionId: string | null,
  isEnabled: boolean,
  receive: (selection: ComposerSelection) => void,
): void {
  const take = useEffectEvent(receive);
  useEffect(() => {
    if (!scope || !isEnabled) return;
    const key = chatKey(scope, sessionId);
    const look = () => {
      const selection = pendingSelections.get(key);
      if (!selection) return;
      pendingSelections.delete(key);
      take(selection);
    };
    look();
    return subscribeTeamScope(look);
  }, [scope, sessionId, isEnabled]);
}
