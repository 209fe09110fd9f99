/*
 * Draws one row of a conversation. A row with a system notice becomes that notice, a row that
 * merely calls tools draws nothing because its turn lists the steps, and anything else becomes a
 * user or an assistant message, with a model change above it if there was one. The order of these
 * checks matters, as each one returns early. Session data and actions come from the context, while
 * the row brings what belongs to the single message.
 */
import { dequal } from 'dequal';
import { createContext, memo, type ReactNode, use } from 'react';
import type { ToolNotification } from '../../agent/conversation/snapshot.ts';
import {
  getElicitationPart,
  getTextAndImages,
  getThinkingText,
  getToolConfirmationPart,
  getToolRequests,
  isFailure,
  type SystemNotificationPart,
} from '../../agent/message.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { modelDisplayName } from '../../models/predefinedModels.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import type { TeamMember } from '../../team/expertTeams.ts';
import { AssistantMessage } from './AssistantMessage.tsx';
import type { ElicitationAnswer } from '../chatActions.ts';
import type { ConversationRow } from './conversation.ts';
import { InlineNotice } from './InlineNotice.tsx';
import type { RowModelInfo } from './messageRows.ts';
import { isGroupableToolStep } from '../steps/toolStepGroups.ts';
import { type UpdateMessage, UserMessage } from './UserMessage.tsx';

const messageListMessages = defineMessages({
  modelChanged: {
    id: 'messageList.modelChanged',
    defaultMessage: 'Model changed: {previousModel} → {currentModel}',
  },
  requestedModel: { id: 'messageList.requestedModel', defaultMessage: '{model} (requested)' },
});

/**
 * The import stands inside a function, so the failure view is loaded apart from this module.
 */
const FailureNotice = atFirstUse(() =>
  import('./FailureNotice.tsx').then((module) => module.FailureNotice),
);

/** What all rows of a conversation share. It stays the same object as long as the session. */
export interface ConversationScope {
  readonly sessionId: string;
  readonly onMessageUpdate: UpdateMessage | undefined;
  readonly submitElicitationResponse:
    | ((id: string, content: ElicitationAnswer) => Promise<boolean>)
    | undefined;
  /** Open questions are shown elsewhere. */
  readonly hidePendingElicitation: boolean;
  /** The digital employee whose session it is. */
  readonly employee?: TeamMember | undefined;
  /** Another window was at work on the latest turn when the session was loaded. */
  readonly runsElsewhere?: boolean | undefined;
}

/**
 * Without a provider there are no functions to update a message or to answer a question, and open
 * questions are shown in place.
 */
export const ConversationScopeContext = createContext<ConversationScope>({
  sessionId: '',
  onMessageUpdate: undefined,
  submitElicitationResponse: undefined,
  hidePendingElicitation: false,
});

/**
 * A message may carry several notices, of which one is shown. Exhausted credits win wherever they
 * stand: of an inline message followed by `creditsExhausted`, the second is taken. Otherwise it is
 * the first, or undefined if there is none.
 */
function findNotice({ message }: ConversationRow): SystemNotificationPart | undefined {
  const notices = message.content.filter((part) => part.type === 'systemNotification');
  return notices.find((part) => part.notificationType === 'creditsExhausted') ?? notices[0];
}

/** An answer that only calls tools stands in the lists of its turn. */
function isOnlySteps({ message, context, changedModels }: ConversationRow): boolean {
  // Each condition below names something the reader would lose if the row were left out. Blank
  // text such as a single line break does not count, as some models begin their calls with it. An
  // assistant message with no content at all passes too, since `every` holds for an empty list.
  const { textContent, imagePaths } = getTextAndImages(message);
  return (
    message.role === 'assistant' &&
    !changedModels &&
    !message.metadata.outputTokenLimitReached &&
    textContent.trim() === '' &&
    imagePaths.length === 0 &&
    !getThinkingText(message) &&
    !getToolConfirmationPart(message) &&
    !getElicitationPart(message) &&
    getToolRequests(message).every((request, index) => {
      // States and requests are matched by position, so both must keep the same order. A request
      // without a state keeps the row visible.
      const state = context.toolStates[index];
      return state !== undefined && isGroupableToolStep(request, state);
    })
  );
}

function ModelChange({ from, to }: { from: RowModelInfo; to: RowModelInfo }) {
  const { formatMessage } = useIntl();
  // A model not confirmed yet is marked. From a confirmed A to an unconfirmed B, the default text
  // reads "Model changed: A → B (requested)".
  const nameOf = ({ id, confirmed }: RowModelInfo) => {
    const model = modelDisplayName(id);
    return confirmed ? model : formatMessage(messageListMessages.requestedModel, { model });
  };
  const models = { previousModel: nameOf(from), currentModel: nameOf(to) };
  return <InlineNotice>{formatMessage(messageListMessages.modelChanged, models)}</InlineNotice>;
}

interface MessageRowProps {
  row: ConversationRow;
  /** The keys are tool call ids. */
  notifications: ReadonlyMap<string, readonly ToolNotification[]>;
  /** Its turn is over, and has no other answer. */
  isLastWords?: boolean;
}

export const MessageRow = memo(function MessageRow({
  row,
  notifications,
  isLastWords = false,
}: MessageRowProps): ReactNode {
  // Reading the context redraws the row when the scope changes, even if its props are equal. The
  // props themselves are compared by content, so a rebuilt but equal row costs no drawing.
  const scope = use(ConversationScopeContext);
  const { message, context, changedModels } = row;
  const notice = findNotice(row);
  // Undefined where messages cannot be updated, so the failure view gets a session id just where
  // the conversation can be changed.
  const ownSessionId = scope.onMessageUpdate && scope.sessionId;
  // Failure comes before the plain notice, because a failed message that carries a notice would
  // otherwise end as a line of small text. In both cases the rest of the message is not drawn.
  if (notice && isFailure(message))
    return <FailureNotice notification={notice} sessionId={ownSessionId} />;
  if (notice) return <InlineNotice>{notice.msg}</InlineNotice>;
  // Must come after the notices: a message with nothing but a notice has no text or tool calls and
  // would pass as steps.
  if (isOnlySteps(row)) return null;

  return (
    <>
      {changedModels && <ModelChange {...changedModels} />}
      <div data-role={message.role} data-chained={context.isInToolCallChain || undefined}>
        {message.role === 'user' ? (
          <UserMessage
            message={message}
            sessionId={scope.sessionId}
            employee={scope.employee && scope.sessionId}
            onMessageUpdate={scope.onMessageUpdate}
          />
        ) : (
          <AssistantMessage
            sessionId={scope.sessionId}
            message={message}
            hideTimestamp={context.hideTimestamp}
            toolStates={context.toolStates}
            toolNotifications={notifications}
            toolConfirmationShownInline={context.toolConfirmationShownInline}
            isStreaming={row.isStreaming}
            toolsRunning={row.toolsRunning}
            groupExecutions
            showOrvaneFooter={false}
            isLastWords={isLastWords}
            hidePendingElicitation={scope.hidePendingElicitation}
            submitElicitationResponse={scope.submitElicitationResponse}
          />
        )}
      </div>
    </>
  );
}, dequal);
