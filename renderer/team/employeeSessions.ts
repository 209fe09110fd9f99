import { storeIfRoom } from '../lib/localTexts.ts';
import { expertTeams, type TeamMember } from './expertTeams.ts';
import { workbenchTasksKey } from './teamRoster.ts';

/** A chat that a digital employee runs on this computer. */
export interface EmployeeSessionLink {
  /** The account's storage id, else its user name. */
  readonly accountId: string;
  readonly employeeId: string;
  readonly speakerName: string;
}

const MOST_SESSIONS_WITH_FILES = 15;

const links = new Map<string, EmployeeSessionLink>();
const sentFiles = new Map<string, readonly File[]>();

const keyOf = (accountId: string) => `${workbenchTasksKey(accountId)}.localSessions`;

const findMember = (id: unknown) =>
  expertTeams.flatMap(({ members }) => members).find((member) => member.id === id);

function readStoredPairs(accountId: string): unknown[][] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(keyOf(accountId)) ?? '[]');
    return Array.isArray(stored) ? stored.filter(Array.isArray) : [];
  } catch {
    return [];
  }
}

/** The account's links by session. From then on the page knows the stored ones too. */
export function readEmployeeSessionMap(accountId: string): Map<string, EmployeeSessionLink> {
  for (const [sessionId, employeeId] of readStoredPairs(accountId)) {
    const member = findMember(employeeId);
    if (typeof sessionId !== 'string' || !member) continue;
    links.set(sessionId, { accountId, employeeId: member.id, speakerName: member.name });
  }
  return new Map([...links].filter(([, link]) => link.accountId === accountId));
}

export function rememberEmployeeSession(sessionId: string, link: EmployeeSessionLink): void {
  const all = readEmployeeSessionMap(link.accountId).set(sessionId, link);
  links.set(sessionId, link);
  const pairs = Array.from(all, ([id, { employeeId }]) => [id, employeeId]);
  try {
    storeIfRoom(keyOf(link.accountId), JSON.stringify(pairs));
  } catch {
    // The link lasts as long as the page.
  }
}

export function employeeOfSession(sessionId: string): TeamMember | undefined {
  const link = links.get(sessionId);
  return link && findMember(link.employeeId);
}

export const speakerNameOfSession = (sessionId: string) => links.get(sessionId)?.speakerName;

/** The files of the session's latest message, for as long as the page lives. */
export function rememberSentFiles(sessionId: string, files: readonly File[]): void {
  if (files.length === 0) return;
  sentFiles.set(sessionId, files);
  const [oldest = ''] = sentFiles.keys();
  if (sentFiles.size > MOST_SESSIONS_WITH_FILES) sentFiles.delete(oldest);
}

export const sentFilesOf = (sessionId: string): readonly File[] => sentFiles.get(sessionId) ?? [];
