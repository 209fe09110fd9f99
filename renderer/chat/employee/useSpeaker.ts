import { useMemo } from 'react';
import { useProfileOwner } from '../../account/profileOwner.ts';
import { readEmployeeSessionMap, speakerNameOfSession } from '../../team/employeeSessions.ts';

const EMPLOYEE_TITLE_END = ' · 本机会话';

/** The digital employee who speaks in a chat. Its recipe's title tells that there may be one. */
export function useSpeaker(sessionId: string, recipeTitle = ''): string | undefined {
  const owner = useProfileOwner();
  const mayBeStored = recipeTitle.endsWith(EMPLOYEE_TITLE_END);
  // Read before the chat is drawn, or its messages would be pushed down afterwards.
  const stored = useMemo(
    () => (mayBeStored && owner ? readEmployeeSessionMap(owner).get(sessionId) : undefined),
    [mayBeStored, owner, sessionId],
  );
  return speakerNameOfSession(sessionId) ?? stored?.speakerName;
}
