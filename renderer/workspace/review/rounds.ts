import {
  type ChangedFileEntry,
  collectTurnFileChanges,
  type TurnChangeSummary,
} from '../../agent/activity/turnFileChanges.ts';
import { getToolResponses, type Message } from '../../agent/message.ts';
import { pathKey } from '../../agent/paths.ts';

export type ChangeRound = TurnChangeSummary;

/**
 * Gives the same rounds until they can have changed. What follows the last result of a tool, such
 * as an answer that is arriving, has changed no file.
 */
export function createRoundsReader(root: string): (messages: readonly Message[]) => ChangeRound[] {
  let known: readonly Message[] = [];
  let rounds: ChangeRound[] = [];
  return (messages) => {
    const count = messages.findLastIndex((message) => getToolResponses(message).length > 0) + 1;
    if (count !== known.length || known.some((message, index) => message !== messages[index])) {
      known = messages.slice(0, count);
      rounds = collectTurnFileChanges(known, root);
    }
    return rounds;
  };
}

export interface ReviewChoice {
  /** Absent: the round that was asked for, else the newest. */
  readonly roundId?: string | undefined;
  readonly filter: string;
  /** The file's path. Empty: none. Absent: the first that is listed. */
  readonly expanded?: string | undefined;
}

export function findRound(
  rounds: readonly ChangeRound[],
  roundId: string | undefined,
  request: string | undefined,
): ChangeRound | undefined {
  const isAskedFor = ({ files }: ChangeRound) =>
    request !== undefined && files.some(({ requests }) => requests.includes(request));
  return rounds.find(({ id }) => id === roundId) ?? rounds.find(isAskedFor) ?? rounds[0];
}

export function listFiles(round: ChangeRound | undefined, filter: string): ChangedFileEntry[] {
  const wanted = filter.trim().toLowerCase();
  return round?.files.filter(({ path }) => path.toLowerCase().includes(wanted)) ?? [];
}

/** `expanded` may be written as a tool wrote it. */
export function findExpanded(
  files: readonly ChangedFileEntry[],
  root: string,
  expanded: string | undefined,
): ChangedFileEntry | undefined {
  if (expanded === '') return undefined;
  const key = expanded && pathKey(root, expanded.replaceAll('\\', '/'));
  return files.find(({ path }) => pathKey(root, path) === key) ?? files[0];
}
