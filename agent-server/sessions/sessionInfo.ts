import type { Session, SessionSummary } from './sessionStore.ts';

export const isoTime = (milliseconds: number) => new Date(milliseconds).toISOString();

/**
 * Whether it is the run of a scheduled job that goes on or was cut off, not what was said in it later.
 * Those of earlier versions tell nothing of their end.
 */
export const isOpenRun = ({ type, extensionData }: Session) =>
  type === 'scheduled' && extensionData['failedAt'] === null;

/** A session as lists and windows know it. */
export function toSessionInfo(session: SessionSummary & { isCutOff?: boolean }) {
  const { archivedAt, projectId, lastMessage, isCutOff, extensionData } = session;
  const hasFailed =
    extensionData['failedAt'] === session.updatedAt || (isCutOff && isOpenRun(session));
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
      ...(hasFailed && { hasFailed }),
      ...(lastMessage && {
        lastMessageAt: isoTime(lastMessage.created * 1000),
        lastMessageSnippet: lastMessage.snippet,
      }),
    },
  };
}
