/*
 * Draws one assistant message from top to bottom: thinking, text with its pictures, tool steps,
 * the warning about the output limit, and a question to the user. AssistantMessage works out from
 * the parts and metadata which sections exist and which of them carries a footer. The two memoized
 * helpers read the growing message themselves through useGrowingMessage, while the rest is drawn
 * from the message passed in. Tool steps pair each request with the state at the same position, so
 * both lists must keep one order.
 */
import { TriangleAlert } from 'lucide-react';
import { memo, type RefObject, useRef } from 'react';
import { isCloudProvider } from '../../../shared/cloudModels.ts';
import type { ToolNotification } from '../../agent/conversation/snapshot.ts';
import {
  getElicitationPart,
  getTextAndImages,
  getThinkingText,
  getToolConfirmationPart,
  getToolRequests,
  type Message,
} from '../../agent/message.ts';
import { formatTimestamp } from '../../shell/texts/formats.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import type { ElicitationAnswer } from '../chatActions.ts';
import { AnswerText } from './AnswerFrame.tsx';
import { CopyMessageButton } from './CopyMessageButton.tsx';
import { ElicitationRequestCard } from '../decisions/ElicitationRequestCard.tsx';
import { ImagePreview } from './ImagePreview.tsx';
import { useGrowingMessage } from '../../agent/conversation/liveSession.ts';
import { MessageFooter } from './MessageFooter.tsx';
import { ThinkingSection } from './ThinkingSection.tsx';
import { ToolConfirmationCard } from '../decisions/ToolConfirmationCard.tsx';
import { ToolStepCard } from '../steps/ToolStepCard.tsx';
import { SubagentResultLine } from '../delegation/SubagentResultLine.tsx';
import {
  isFinalOutputTool,
  isGroupableToolStep,
  type ToolCallState,
} from '../steps/toolStepGroups.ts';
import { UsageFooter } from './UsageFooter.tsx';

/**
 * The keys are the values that outputTokenLimitKind can take. Without a kind, a message that holds
 * only fallback content gets `empty` and one with real content gets `partial`, so `reasoning`
 * appears only when the metadata names it.
 */
const outputLimitTexts = defineMessages({
  partial: {
    id: 'outputLimit.partial',
    defaultMessage: "Response reached the model's output-token limit and may be incomplete.",
  },
  empty: {
    id: 'outputLimit.empty',
    defaultMessage: "Response reached the model's output-token limit before returning content.",
  },
  reasoning: {
    id: 'outputLimit.reasoning',
    defaultMessage:
      "Reasoning used the model's output-token budget before producing an answer. Resend your message or run /compact to continue.",
  },
});

interface AssistantTextProps {
  sessionId: string;
  message: Message;
  isStreaming: boolean;
  /**
   * Created by AssistantMessage and filled by AnswerText; the copy buttons read the drawn element
   * from it.
   */
  contentRef: RefObject<HTMLDivElement | null>;
}

/** The only part of a conversation that is drawn again while an answer grows. */
const AssistantText = memo(function AssistantText({
  sessionId,
  message,
  isStreaming,
  contentRef,
}: AssistantTextProps) {
  // Only the last part can still grow. Once a tool request follows the text, as in [text,
  // toolRequest], the text counts as settled although the message is still streaming.
  const isGrowing = isStreaming && message.content.at(-1)?.type === 'text';
  const { textContent: text } = getTextAndImages(useGrowingMessage(sessionId, message, isGrowing));
  return <AnswerText text={text} growing={isGrowing} contentRef={contentRef} />;
});

/**
 * Works as AssistantText does, for thinking: the first text part behind it ends its growth, and
 * the section is then drawn as finished.
 */
const GrowingThinking = memo(function GrowingThinking({
  sessionId,
  message,
  isStreaming,
}: Omit<AssistantTextProps, 'contentRef'>) {
  const isGrowing = isStreaming && message.content.at(-1)?.type === 'thinking';
  const content = getThinkingText(useGrowingMessage(sessionId, message, isGrowing)) ?? '';
  return <ThinkingSection content={content} growing={isGrowing} />;
});

interface AssistantMessageProps {
  sessionId: string;
  message: Message;
  /**
   * Takes the time out of the footer under thinking and tool steps; the footer under a text from a
   * provider outside the cloud shows it regardless.
   */
  hideTimestamp: boolean;
  /** One for each tool call of the message. */
  toolStates: readonly ToolCallState[];
  /** The keys are tool call ids. */
  toolNotifications: ReadonlyMap<string, readonly ToolNotification[]>;
  /** The question of the message stands in the step that it is about. */
  toolConfirmationShownInline: boolean;
  /**
   * Holds back time, usage and the copy buttons until the message is complete, and stands in for
   * `toolsRunning` when that is not given.
   */
  isStreaming: boolean;
  /** Tool calls of this message may still work. */
  toolsRunning?: boolean;
  /** The turn lists the finished tool calls. */
  groupExecutions?: boolean;
  /** Answers that cost points say so themselves. */
  showOrvaneFooter?: boolean;
  /** The text is the answer of its turn, though it stands beside a tool call. */
  isLastWords?: boolean;
  /** Open questions are shown elsewhere. */
  hidePendingElicitation?: boolean;
  /**
   * Without it no elicitation card is drawn, not even for a question already answered.
   */
  submitElicitationResponse?:
    | ((id: string, content: ElicitationAnswer) => Promise<boolean>)
    | undefined;
}

/**
 * memo compares the props by identity, so a caller that builds a new `toolStates` array or
 * notifications map on each draw makes every message draw again.
 */
export const AssistantMessage = memo(function AssistantMessage({
  sessionId,
  message,
  hideTimestamp,
  toolStates,
  toolNotifications,
  toolConfirmationShownInline,
  isStreaming,
  toolsRunning = isStreaming,
  groupExecutions = false,
  showOrvaneFooter = true,
  isLastWords = false,
  hidePendingElicitation = false,
  submitElicitationResponse,
}: AssistantMessageProps) {
  const { formatMessage } = useIntl();
  const bubble = useRef<HTMLDivElement>(null);
  // `limit` takes whatever metadata is left after the three named fields; only its output limit
  // fields are used below.
  const { usage, operationLogs, inference, ...limit } = message.metadata;
  // True when the limit was hit and the content is merely a fallback. Text, pictures and thinking
  // are then all suppressed and the warning speaks for them; tool calls are still drawn.
  const isFallbackOnly = Boolean(limit.outputTokenLimitReached && limit.fallbackContent);
  const { textContent, imagePaths } = getTextAndImages(message);
  const hasText = !isFallbackOnly && textContent.trim() !== '';
  const images = isFallbackOnly ? [] : imagePaths;
  const hasThinking = !isFallbackOnly && getThinkingText(message) !== null;
  const requests = getToolRequests(message);
  // Keeps the calls that this message draws itself. A call without a state is dropped, and with
  // `groupExecutions` so is one that can be grouped, since the turn lists it. With three requests,
  // two states and the first call groupable, only the second remains.
  const calls = requests.flatMap((request, index) => {
    const state = toolStates[index];
    const isListed = !state || (groupExecutions && isGroupableToolStep(request, state));
    return isListed ? [] : [{ request, state }];
  });

  const provider = inference?.provider;
  const isCloud = isCloudProvider(provider ?? '');
  // Usage from other providers has a footer in any case; `showOrvaneFooter` can switch it off only
  // for cloud answers.
  const hasFooter = showOrvaneFooter || !isCloud;
  const usageFooter = !isStreaming && hasFooter && (
    <UsageFooter usage={usage} operationLogs={operationLogs} provider={provider} />
  );
  const time = !isStreaming && <time>{formatTimestamp(message.created)}</time>;
  // Belongs under thinking that stands alone, or under the tool steps. It is drawn during
  // streaming too, with nothing in it, so its minimum height is already taken when time and usage
  // arrive.
  const stepFooter = hasFooter && (
    <footer className="flex min-h-6 items-center gap-3 text-xs text-text-tertiary">
      {showOrvaneFooter && !hideTimestamp && time}
      {usageFooter}
    </footer>
  );
  // hidePendingElicitation removes this question from both places where it can stand: the card at
  // the end of the message and the tool step, which gets its own copy through
  // `state.confirmation`.
  const confirmation = getToolConfirmationPart(message);
  const elicitation = getElicitationPart(message);
  // An answered or cancelled question stays visible even with `hidePendingElicitation`, which is
  // meant for open ones.
  const isAnswered = Boolean(elicitation?.data.isSubmitted || elicitation?.data.isCancelled);

  // Footers depend on `requests`, not on `calls`, so a call that the turn lists still counts. Text
  // beside one grouped call has one request and no calls: neither the text nor the steps get a
  // footer here, unless `isLastWords` gives one to a text from outside the cloud. With
  // `isLastWords` the steps leave theirs out, which keeps usage from appearing twice.
  return (
    <div className="group/message min-w-0">
      {hasThinking && (
        <>
          <GrowingThinking sessionId={sessionId} message={message} isStreaming={isStreaming} />
          {!hasText && images.length === 0 && requests.length === 0 && stepFooter}
        </>
      )}
      {(hasText || images.length > 0) && (
        <>
          <AssistantText
            sessionId={sessionId}
            message={message}
            isStreaming={isStreaming}
            contentRef={bubble}
          />
          {images.map((source, index) => (
            <ImagePreview key={index} src={source} />
          ))}
          {requests.length === 0 && isCloud && showOrvaneFooter && !isStreaming && (
            <footer className="mt-2 flex h-7 items-center gap-2 text-xs text-text-tertiary">
              {hasText && <CopyMessageButton compact text={textContent} contentRef={bubble} />}
              {usageFooter}
              <span>{inference?.resolvedModel || inference?.requestedModel}</span>
            </footer>
          )}
          {(requests.length === 0 || isLastWords) && !isCloud && (
            <MessageFooter resting={time} className="mt-1 justify-items-start">
              {!isStreaming && hasText && (
                <CopyMessageButton text={textContent} contentRef={bubble} />
              )}
              {usageFooter}
            </MessageFooter>
          )}
        </>
      )}
      {calls.length > 0 && (
        <>
          {calls.map(({ request, state }) =>
            isFinalOutputTool(request) ? (
              <SubagentResultLine
                key={request.id}
                toolResponse={state.response}
                isStreaming={toolsRunning}
              />
            ) : (
              <ToolStepCard
                key={request.id}
                sessionId={sessionId}
                toolRequest={request}
                toolResponse={state.response}
                notifications={toolNotifications.get(request.id)}
                isStreamingMessage={toolsRunning}
                isCancelledMessage={state.cancelled ?? false}
                isPendingApproval={state.isPending}
                confirmationContent={hidePendingElicitation ? undefined : state.confirmation}
                isApprovalClicked={Boolean(
                  state.confirmation && !state.isPending && state.response,
                )}
              />
            ),
          )}
          {!isLastWords && stepFooter}
        </>
      )}
      {limit.outputTokenLimitReached && (
        <p className="mt-2 flex items-start gap-2 text-sm text-text-warning">
          <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0" />
          {formatMessage(
            outputLimitTexts[limit.outputTokenLimitKind ?? (isFallbackOnly ? 'empty' : 'partial')],
          )}
        </p>
      )}
      {confirmation && !hidePendingElicitation && !toolConfirmationShownInline && (
        <ToolConfirmationCard sessionId={sessionId} actionRequiredContent={confirmation} />
      )}
      {elicitation && submitElicitationResponse && (isAnswered || !hidePendingElicitation) && (
        <ElicitationRequestCard
          actionRequiredContent={elicitation}
          isCancelledMessage={elicitation.data.isCancelled === true}
          isClicked={elicitation.data.isSubmitted === true}
          onSubmit={submitElicitationResponse}
        />
      )}
    </div>
  );
});
