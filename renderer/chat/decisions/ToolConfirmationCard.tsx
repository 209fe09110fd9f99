import type { ActionRequiredPart, ToolConfirmationData } from '../../agent/message.ts';
import { titleCase, toolShortName } from '../../agent/activity/toolActivity.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { ApprovalButtons } from './ApprovalButtons.tsx';
import { ApprovalWarning } from './ApprovalWarning.tsx';
import { ToolArgumentsView } from './ToolArgumentsView.tsx';

const toolConfirmationMessages = defineMessages({
  allowToolCallWithName: {
    id: 'toolConfirmation.allowToolCallWithName',
    defaultMessage: 'Allow {toolName}?',
  },
  wouldLikeToCallWithName: {
    id: 'toolConfirmation.nimbrelWouldLikeToCallWithName',
    defaultMessage: 'Nimbrel would like to call {toolName}. Allow?',
  },
});

/** "weather__show_forecast" is "Show Forecast". */
export function toolDisplayName(name: string): string {
  return titleCase(toolShortName(name));
}

interface ToolConfirmationCardProps {
  sessionId: string;
  actionRequiredContent: ActionRequiredPart<ToolConfirmationData>;
  isClicked?: boolean;
}

/**
 * The question whether a tool may run, as a part of the conversation. No screen shows it, or any other
 * use of `ApprovalButtons` and `ToolArgumentsView`: every chat asks above its text box
 * (`ToolApprovalCard`) and sets `hidePendingElicitation`. They are for a conversation that has none.
 */
export function ToolConfirmationCard({
  sessionId,
  actionRequiredContent: { data },
  isClicked = false,
}: ToolConfirmationCardProps) {
  const { formatMessage } = useIntl();
  const { generation, id, toolName, arguments: args, prompt } = data;
  const title =
    toolConfirmationMessages[prompt ? 'allowToolCallWithName' : 'wouldLikeToCallWithName'];
  return (
    <section className="my-2 grid gap-2 rounded-lg border border-border-warning/55 p-3 text-sm">
      <b>{formatMessage(title, { toolName: toolDisplayName(toolName) })}</b>
      {prompt && <ApprovalWarning text={prompt} />}
      <ToolArgumentsView args={args} />
      <ApprovalButtons
        sessionId={sessionId}
        generation={generation}
        id={id}
        toolName={toolName}
        prompt={prompt || undefined}
        isClicked={isClicked}
      />
    </section>
  );
}
