import { useEffect, useMemo, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { z } from '../../agent/records/zod.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { removeText, storeText } from '../../lib/localTexts.ts';

const taskMetadata = z.looseObject({
  title: z.string(),
  /** The prompt in one line. */
  summary: z.string(),
  /** Empty for none. */
  project: z.string(),
  model: z.string(),
  /** Extensions run without a question. */
  localTools: z.boolean().catch(false),
  /** How many local paths the task refers to. */
  sourceCount: z.number().catch(0),
});
/** What this computer knows of a task beside the agent's record. */
export type LocalTaskMetadata = z.infer<typeof taskMetadata>;

export interface TaskMetadata {
  read: (taskId: string) => LocalTaskMetadata | undefined;
  forget: (taskId: string) => void;
}

/** Whose tasks they are: accounts on one computer do not see each other's. */
export async function getTaskOwnerId(): Promise<string> {
  const profile = await desktopBridge.orvaneGetProfile();
  return profile?.storageId || profile?.username || 'local';
}

export const taskMetadataKey = (ownerId: string, taskId: string): string =>
  `orvane.task.v1.${encodeURIComponent(ownerId)}:${taskId}`;

export function saveTaskMetadata(
  ownerId: string,
  taskId: string,
  metadata: LocalTaskMetadata,
): void {
  storeText(taskMetadataKey(ownerId, taskId), JSON.stringify(metadata));
}

export function removeTaskMetadata(ownerId: string, taskId: string): void {
  removeText(taskMetadataKey(ownerId, taskId));
}

export function readTaskMetadata(ownerId: string, taskId: string): LocalTaskMetadata | undefined {
  try {
    const stored = localStorage.getItem(taskMetadataKey(ownerId, taskId));
    return stored === null ? undefined : taskMetadata.safeParse(JSON.parse(stored)).data;
  } catch {
    return undefined;
  }
}

/** The records of whoever is signed in; none until that is known. A new object for each account. */
export function useTaskMetadata(): TaskMetadata {
  const [owner, setOwner] = useState('');
  useEffect(() => {
    const ask = latestOnly();
    const findOwner = () => {
      const isLatest = ask();
      const keep = (id: string) => isLatest() && setOwner(id);
      getTaskOwnerId().then(keep, () => keep(''));
    };
    findOwner();
    // This is also told when any window signs in or out.
    const stop = desktopBridge.onAccessDefaultChanged(findOwner);
    return () => {
      ask();
      stop();
    };
  }, []);
  return useMemo(
    () => ({
      read: (taskId) => (owner ? readTaskMetadata(owner, taskId) : undefined),
      forget: (taskId) => owner && removeTaskMetadata(owner, taskId),
    }),
    [owner],
  );
}
