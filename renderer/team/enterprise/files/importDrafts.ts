import { accountState } from '../../../account/panel/accountState.ts';
import { createStore, type Store } from '../../../lib/store.ts';
import type { KnowledgeDraft } from '../knowledgeScreen.ts';

export const emptyDraft: KnowledgeDraft = { title: '', source: '', text: '' };

const drafts = new Map<string, Store<KnowledgeDraft>>();

/** What the user has typed to import into a project. It waits while they look elsewhere. */
export function importDraft(projectId: string): Store<KnowledgeDraft> {
  const key = `${accountState.get().profile?.username} ${projectId}`;
  const draft = drafts.get(key) ?? createStore(emptyDraft);
  drafts.set(key, draft);
  return draft;
}
