import { useMemo, useSyncExternalStore } from 'react';
import { appEvents, listenAppEvent, sendAppEvent } from '../../agent/appEvents.ts';
import { z } from '../../agent/records/zod.ts';
import type { TeamScope } from '../teamScope.ts';
import { removeText, storeText } from '../../lib/localTexts.ts';

export const mostKnowledgeBases = 3;

const knowledgeBaseList = z
  .array(z.object({ id: z.string(), name: z.string() }))
  .max(mostKnowledgeBases);

/** An enterprise project whose documents a chat draws on. */
export type KnowledgeBaseRef = z.infer<typeof knowledgeBaseList>[number];

/** Where a choice of knowledge bases holds: in a chat, or in all chats of a project. */
export interface KnowledgeBindingTarget {
  readonly scope: TeamScope;
  /** The key of the chat's project; absent for a chat without one. */
  readonly project?: string | undefined;
  /** Absent for a chat that its first message creates. */
  readonly session?: string | undefined;
}

/** The choices for chats that do not exist yet, and those that the storage did not take. */
const keptTexts = new Map<string, string>();

const keyOf = (
  { scope, project }: KnowledgeBindingTarget,
  level: 'project' | 'chat',
  session?: string,
) =>
  `orvane.knowledge.v1.${JSON.stringify([scope.scope, project ?? null, level, session ?? null])}`;
const chatKey = (target: KnowledgeBindingTarget) => keyOf(target, 'chat', target.session);

/** An empty list of a chat is a choice, too: it keeps the default of the project out. */
function readText(target: KnowledgeBindingTarget): string | null {
  const key = chatKey(target);
  try {
    const own = keptTexts.get(key) ?? localStorage.getItem(key);
    if (own !== null || target.project === undefined) return own;
    return localStorage.getItem(keyOf(target, 'project'));
  } catch {
    return null;
  }
}

function parseBindings(text: string | null): readonly KnowledgeBaseRef[] {
  if (text === null) return [];
  try {
    return knowledgeBaseList.parse(JSON.parse(text));
  } catch {
    return [];
  }
}

/** The knowledge bases that the messages of a chat are looked up in, as they are now. */
export const readKnowledgeBindings = (
  target: KnowledgeBindingTarget,
): readonly KnowledgeBaseRef[] => parseBindings(readText(target));

function subscribe(listener: () => void): () => void {
  const stop = listenAppEvent(appEvents.KNOWLEDGE_CHANGED, listener);
  window.addEventListener('storage', listener);
  return () => {
    stop();
    window.removeEventListener('storage', listener);
  };
}

/** The knowledge bases for a screen, which is drawn again when they change. */
export function useKnowledgeBindings(
  target: KnowledgeBindingTarget | undefined,
): readonly KnowledgeBaseRef[] {
  const text = useSyncExternalStore(subscribe, () => (target ? readText(target) : null));
  return useMemo(() => parseBindings(text), [text]);
}

/** Fails when the storage takes nothing; the earlier choice then stands. */
export function setKnowledgeBindings(
  target: KnowledgeBindingTarget,
  bases: readonly KnowledgeBaseRef[],
  projectLevel = false,
): void {
  const key = chatKey(target);
  const text = JSON.stringify(bases);
  if (projectLevel && target.project !== undefined) {
    storeText(keyOf(target, 'project'), text);
    removeText(key);
    keptTexts.delete(key);
  } else if (target.session === undefined) {
    keptTexts.set(key, text);
  } else {
    storeText(key, text);
    keptTexts.delete(key);
  }
  sendAppEvent(appEvents.KNOWLEDGE_CHANGED);
}

export const knowledgeBindingsEqual = (
  target: KnowledgeBindingTarget,
  bases: readonly KnowledgeBaseRef[],
): boolean => JSON.stringify(readKnowledgeBindings(target)) === JSON.stringify(bases);

/** The choice made for a new task goes on with the session that was made for it. */
export function migrateDraftKnowledgeBindings(
  { scope, project }: KnowledgeBindingTarget,
  sessionId: string,
): void {
  const draftKey = chatKey({ scope, project });
  const text = keptTexts.get(draftKey);
  if (text === undefined) return;
  const key = chatKey({ scope, project, session: sessionId });
  keptTexts.delete(draftKey);
  try {
    storeText(key, text);
  } catch {
    // The choice holds as long as the page.
    keptTexts.set(key, text);
  }
  sendAppEvent(appEvents.KNOWLEDGE_CHANGED);
}
