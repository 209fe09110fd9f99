/*
 * Draws one tool request as a `ToolCallView` and, when the request is answered here, puts a border
 * around it and adds the prompt and the approval buttons. It is memoised with `hasSameProps`, so a
 * new `notifications` array holding the same items does not draw the card again. That comparison
 * goes by item identity, so a changed notification has to arrive as a new object.
 */
import { memo } from 'react';
import type { ToolNotification } from '../../agent/conversation/snapshot.ts';
import {
  calledTool,
  type ToolConfirmation,
  type ToolRequestPart,
  type ToolResponsePart,
} from '../../agent/message.ts';
import { classes } from '../../shell/classes.ts';
import { ApprovalButtons } from '../decisions/ApprovalButtons.tsx';
import { hasSameProps } from './sameProps.ts';
import { ApprovalWarning } from '../decisions/ApprovalWarning.tsx';
import { ToolCallView } from './ToolCallView.tsx';

export interface ToolStepCardProps {
  sessionId: string;
  toolRequest: ToolRequestPart;
  toolResponse?: ToolResponsePart | undefined;
  notifications?: readonly ToolNotification[] | undefined;
  isStreamingMessage?: boolean;
  isCancelledMessage?: boolean;
  isPendingApproval?: boolean;
  /** Given where a pending request is answered inside the conversation. */
  confirmationContent?: ToolConfirmation | undefined;
  isApprovalClicked?: boolean;
  defaultCollapsed?: boolean;
}

export const ToolStepCard = memo(function ToolStepCard({
  sessionId,
  toolRequest,
  toolResponse,
  notifications,
  isStreamingMessage = false,
  isCancelledMessage = false,
  isPendingApproval = false,
  confirmationContent,
  isApprovalClicked = false,
  defaultCollapsed = false,
}: ToolStepCardProps) {
  const call = calledTool(toolRequest);
  // Without a call that can be read from the request there is nothing to draw, not even an empty
  // frame.
  if (!call) return null;
  // The question needs a pending request, a session id that is not empty and the confirmation
  // itself. If one is missing, the border and the buttons go together, while `ToolCallView` still
  // learns that the call is pending.
  const question = isPendingApproval && sessionId ? confirmationContent : undefined;
  return (
    <div
      className={classes('min-w-0', question && 'rounded-lg border border-border-warning p-2.5')}
    >
      <ToolCallView
        toolCall={call}
        toolResponse={toolResponse}
        notifications={notifications}
        isStreamingMessage={isStreamingMessage}
        isPendingApproval={isPendingApproval}
        isCancelledMessage={isCancelledMessage}
        defaultCollapsed={defaultCollapsed}
      />
      {question && (
        <div className="mt-2 grid gap-2 border-t pt-2.5">
          {question.prompt && <ApprovalWarning text={question.prompt} />}
          <ApprovalButtons
            sessionId={sessionId}
            generation={question.generation}
            id={question.id}
            toolName={question.toolName}
            prompt={question.prompt}
            isClicked={isApprovalClicked}
          />
        </div>
      )}
    </div>
  );
}, hasSameProps);
