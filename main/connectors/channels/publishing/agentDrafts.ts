/** What agents have proposed to publish, until the user has looked at it. */
import { readSecureStore, secureStorePath, writeSecureStore } from '../../../cloud/secureStore.ts';
import { isObject, type JsonObject } from '../../../../shared/jsonObject.ts';
import type { PublishingCall } from './publishingOperations.ts';

/**
 * One stored list for each owner; drafts of different accounts share it and are told apart by
 * `isOf`.
 */
const draftsPath = (owner: string) => secureStorePath(owner, '-agent-channel-drafts');

/**
 * Stored data that is not an array counts as an empty list, and entries that are not objects drop
 * out. A removal that finds its draft writes the list back without them.
 */
async function readDrafts(owner: string): Promise<JsonObject[]> {
  const stored = await readSecureStore(draftsPath(owner));
  return Array.isArray(stored) ? stored.filter(isObject) : [];
}

/**
 * Both fields must match, so a draft proposed for the same account under another authorization is
 * neither listed nor removed.
 */
const isOf =
  ({ account, authorization }: JsonObject) =>
  (draft: JsonObject) =>
    draft['account'] === account && draft['authorization'] === authorization;

export async function listAgentDrafts({ owner, data, assertActive }: PublishingCall) {
  assertActive();
  return { items: (await readDrafts(owner)).filter(isOf(data)) };
}

/** The owners whose list is being changed. */
const agentDraftSaves = new Set<string>();

export async function removeAgentDraft({ owner, data, assertActive }: PublishingCall) {
  // The list is read, filtered and written back as a whole. Two removals for one owner could
  // overlap, and the later write would bring back what the earlier one removed; so the second
  // fails at once instead of waiting.
  if (agentDraftSaves.has(owner)) throw new Error('另一个稿件正在保存，请稍后重试。');
  agentDraftSaves.add(owner);
  try {
    const drafts = await readDrafts(owner);
    const isWanted = isOf(data);
    const kept = drafts.filter((draft) => draft['id'] !== data['id'] || !isWanted(draft));
    // Checked between the read and the write, so a call that is stopped here leaves the stored
    // list as it was.
    assertActive();
    const removed = kept.length < drafts.length;
    if (removed) await writeSecureStore(draftsPath(owner), kept);
    return { removed };
  } finally {
    // Runs after a failure too; otherwise one failed write would block this owner until a restart.
    agentDraftSaves.delete(owner);
  }
}
