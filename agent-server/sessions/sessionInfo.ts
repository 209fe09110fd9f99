import type { SessionSummary } from './sessionStore.ts';

export const isoTime = (milliseconds: number) => new Date(milliseconds).toISOString();

/** A session as lists and windows know it. */
export function toSessionInfo(session: SessionSummary & { isCutOff?: boolean }) {
  const { archivedAt, projectId, lastMessage, isCutOff, extensionData } = session;
  return {
    sessionId: session.id,
    cwd: session.workingDir,
    title: session.name,
    updatedAt: isoTime(session.updatedAt),
    _meta: {
      createdAt: isoTime(session.createdAt),
      messageCount: session.messageCount,
      providerId: session.provider,
      modelId: session.model,
      userSetName: session.userSetName,
      hasRecipe: session.recipe !== undefined,
      sessionType: session.type,
      ...(archivedAt !== undefined && { archivedAt: isoTime(archivedAt) }),
      ...(projectId !== undefined && { projectId }),
      ...(isCutOff && { isCutOff }),
      ...(extensionData['failedAt'] === session.updatedAt && { hasFailed: true }),
      ...(lastMessage && {
        lastMessageAt: isoTime(lastMessage.created * 1000),
        lastMessageSnippet: lastMessage.snippet,
      }),
    },
  };
}
