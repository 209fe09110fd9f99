import { fileChangesFromToolCall } from './fileChanges.ts';
import type { FileChange } from './lineDiff.ts';
import { getToolRequests, getToolResponses, type Message, startsTurn } from '../message.ts';
import { pathKey, splitUnderRoot } from '../paths.ts';
import { redactSecrets } from '../../../shared/secretPatterns.ts';

/** One file that a turn changed, however often. */
export interface ChangedFileEntry {
  /** The path begins at the project folder when the file lies in it. */
  readonly path: string;
  readonly changes: readonly FileChange[];
  /** The tool call of each change. */
  readonly requests: readonly string[];
  readonly added: number;
  readonly removed: number;
  /** Some change did not tell its numbers of lines. */
  readonly incomplete: boolean;
}

export interface TurnChangeSummary {
  /** Which message of the user it answers, from 1; 0 for changes before the first. */
  readonly number: number;
  /** The tool call that made the first change. */
  readonly id: string;
  readonly files: readonly ChangedFileEntry[];
}

interface OpenTurn {
  readonly number: number;
  readonly id: string;
  readonly files: Map<string, ChangedFileEntry>;
}

function shownPath(root: string, path: string): string {
  const place = splitUnderRoot(root, path);
  return place ? [...place.parts, place.name].join('/') : path;
}

function addChange(
  file: ChangedFileEntry | undefined,
  path: string,
  change: FileChange,
  request: string,
): ChangedFileEntry {
  const isIncomplete = change.added === undefined || change.removed === undefined;
  return {
    path: file?.path ?? path,
    changes: [...(file?.changes ?? []), change],
    requests: [...(file?.requests ?? []), request],
    added: (file?.added ?? 0) + (change.added ?? 0),
    removed: (file?.removed ?? 0) + (change.removed ?? 0),
    incomplete: isIncomplete || (file?.incomplete ?? false),
  };
}

/** The files that each turn of a conversation changed, the latest turn first. */
export function collectTurnFileChanges(
  messages: readonly Message[],
  root: string,
): TurnChangeSummary[] {
  const visible = messages.filter(({ metadata }) => metadata.userVisible);
  const responses = new Map(
    visible.flatMap(getToolResponses).map((response) => [response.id, response] as const),
  );
  const turns: OpenTurn[] = [];
  let number = 0;
  let turn: OpenTurn | undefined;
  for (const message of visible) {
    if (startsTurn(message)) {
      number += 1;
      turn = undefined;
    }
    for (const { id, toolCall } of getToolRequests(message)) {
      if (toolCall.status !== 'success' || !toolCall.value.name) continue;
      const { name, arguments: args } = toolCall.value;
      for (const change of fileChangesFromToolCall(name, args, responses.get(id))) {
        const path = change.path.replaceAll('\\', '/').replace(/^\.\//, '');
        if (!turn) {
          turn = { number, id, files: new Map() };
          turns.push(turn);
        }
        const key = pathKey(root, path);
        turn.files.set(key, addChange(turn.files.get(key), shownPath(root, path), change, id));
      }
    }
  }
  return turns.toReversed().map(({ files, ...rest }) => ({ ...rest, files: [...files.values()] }));
}

/** The old and the new text of a recorded change, for a view that sets them side by side. */
export function splitUnifiedDiff(diff: string): { before: string; after: string } {
  const before: string[] = [];
  const after: string[] = [];
  for (const line of diff.split('\n')) {
    if (line.startsWith('@@')) {
      before.push('⋯');
      after.push('⋯');
      continue;
    }
    if (!line.startsWith('+')) before.push(line.replace(/^[- ]/, ''));
    if (!line.startsWith('-')) after.push(line.replace(/^[+ ]/, ''));
  }
  return { before: redactSecrets(before.join('\n')), after: redactSecrets(after.join('\n')) };
}
