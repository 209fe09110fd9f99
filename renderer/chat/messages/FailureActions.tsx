import type { ReactNode } from 'react';
import { modelMenus } from '../../models/switching/modelTrigger.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { editLatestMessage } from './messageEditors.ts';
import { userMessageMessages } from './userMessageMessages.ts';

const failureActionMessages = defineMessages({
  switchModels: { id: 'modelSettingsButtons.switchModels', defaultMessage: 'Switch models' },
});

interface FailureActionsProps {
  /** Undefined for a chat that can only be looked at. */
  sessionId: string | undefined;
  /** Another model may answer. */
  isOfModel: boolean;
  children?: ReactNode;
}

/** What can be done about a failed answer, until the conversation goes on. */
export function FailureActions({ sessionId, isOfModel, children }: FailureActionsProps) {
  const { formatMessage } = useIntl();
  if (sessionId === undefined) return children;
  return (
    <div className="flex gap-2 in-[.ov-piece:not(:last-child)]:hidden">
      {children}
      {isOfModel && (
        <Button size="xs" variant="outline" onClick={() => modelMenus.ask(sessionId)}>
          {formatMessage(failureActionMessages.switchModels)}
        </Button>
      )}
      <Button size="xs" variant="outline" onClick={() => editLatestMessage(sessionId)}>
        {formatMessage(userMessageMessages.editButton)}
      </Button>
    </div>
  );
}
