/*
 * Shows one phone conversation at its own route. PhoneConversationRoute checks the id and waits
 * for access, then mounts PhoneConversationView for that account and conversation. The view gets a
 * shared model, mounts it and follows the active run; Messages, GrowingAnswer and PhoneComposer
 * read the same model through its view and draft stores. Loading, sending and attaching go through
 * that model as well, so the parts need no callbacks between them.
 */
import { CircleAlert, RotateCw, Smartphone } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useParams } from 'react-router';
import type { SystemNotificationPart } from '../../agent/message.ts';
import {
  ConversationScrollArea,
  type ConversationScrollHandle,
} from '../../chat/ConversationScrollArea.tsx';
import { FailureNotice } from '../../chat/messages/FailureNotice.tsx';
import { useAttachmentDropSurface } from '../../composer/attachments/dropSurface.ts';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { explainSystemErrors } from '../../shell/failures/systemErrors.ts';
import { useNavigationContext } from '../../shell/navigation/NavigationContext.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { refreshPhoneAccess, usePhoneChatAccess } from './phoneAccess.ts';
import type { PhoneChatAccount, PhoneChatConfig } from './phoneChat.ts';
import { PhoneComposer } from './PhoneComposer.tsx';
import { type PhoneConversationModel, phoneConversationOf } from './phoneConversation.ts';
import { attachToDraft, sendDraft } from './phoneDraft.ts';
import { phoneRunStatusText } from './phoneMessages.ts';
import { followPhoneRun } from './phoneRun.ts';
import { PhoneMessage } from './PhoneMessage.tsx';

/** The answer that is being written: the only part that is drawn again while it grows. */
function GrowingAnswer({ model, runId }: { model: PhoneConversationModel; runId: string }) {
  const { stream, run } = useStore(model.view);
  // The stream counts only when it belongs to this run; text left from an earlier run would
  // otherwise show under the new one. Until the first text comes in, the content is empty.
  const content = stream?.runId === runId ? stream.text : '';
  // The status follows the same rule: a run with another id is treated as no run.
  const status = phoneRunStatusText(run?.runId === runId ? run : undefined);
  // This answer is not in the conversation's messages, so it has no number of its own there.
  // Infinity places it after every finite seq.
  return (
    <PhoneMessage message={{ seq: Infinity, role: 'assistant', content, runId }} status={status} />
  );
}

/**
 * Wraps an error text in the notification shape that FailureNotice draws, after
 * explainSystemErrors has worded it.
 */
const failureOf = (error: string): SystemNotificationPart => ({
  type: 'systemNotification',
  notificationType: 'inlineMessage',
  msg: explainSystemErrors(error),
});

function Messages({ model }: { model: PhoneConversationModel }) {
  // Each value is selected on its own, so that growth of the stream, which none of them reads,
  // does not draw the whole list again. Selecting the full view here would undo that.
  const conversation = useStore(model.view, (view) => view.conversation);
  const isLoading = useStore(model.view, (view) => view.isLoading);
  const isSending = useStore(model.draft, (draft) => draft.isSending);
  // An empty string stands for no error and draws nothing. The error appears only once there is no
  // activeRunId; until then the growing answer takes that place.
  const error = useStore(model.view, ({ run }) => run?.error ?? '');
  // Without a conversation and without loading nothing is drawn here, because the view shows the
  // notice in an EmptyState of its own.
  if (!conversation) {
    return isLoading ? (
      <p className="flex items-center gap-2 py-8 text-text-secondary">
        <Spinner />
        正在读取会话…
      </p>
    ) : null;
  }
  // nextCursor is undefined when there is nothing earlier to load, and the button goes away with
  // it.
  const { messages, nextCursor, activeRunId } = conversation;
  return (
    <>
      {nextCursor !== undefined && (
        // What is read stays in its place when older messages come in, not this button.
        <div className="pb-4 text-center [overflow-anchor:none]">
          <Button
            size="sm"
            variant="ghost"
            disabled={isLoading || isSending}
            onClick={() => void model.load('earlier')}
          >
            加载更早消息
          </Button>
        </div>
      )}
      {messages.map((message) => (
        <PhoneMessage key={message.seq} message={message} />
      ))}
      {activeRunId ? (
        <GrowingAnswer model={model} runId={activeRunId} />
      ) : (
        error && (
          // The notice stands close to the turn that it speaks of.
          <div role="alert" className="-mt-4 pb-7">
            <FailureNotice notification={failureOf(error)} sessionId={undefined} />
          </div>
        )
      )}
    </>
  );
}

interface PhoneConversationViewProps {
  account: PhoneChatAccount;
  config: PhoneChatConfig;
  conversationId: string;
}

function PhoneConversationView({ account, config, conversationId }: PhoneConversationViewProps) {
  // This runs on each render, and the effects below depend on the identity of the result. It has
  // to be the same object for the same account, conversation and config, or each render would
  // mount the model anew.
  const model = phoneConversationOf(account, conversationId, config);
  const conversation = useStore(model.view, (view) => view.conversation);
  const isLoading = useStore(model.view, (view) => view.isLoading);
  const notice = useStore(model.view, (view) => view.notice);
  const { isSending, retry } = useStore(model.draft);
  const { isNavExpanded } = useNavigationContext();
  const scroll = useRef<ConversationScrollHandle>(null);
  const [isScrolled, setScrolled] = useState(false);
  const activeRunId = conversation?.activeRunId;
  // The callback reads scroll.current only when it is called, so it does nothing while the
  // EmptyState stands in place of the scroll area. What mount returns serves as the cleanup.
  useEffect(() => model.mount(() => scroll.current?.scrollToBottom()), [model]);
  useEffect(
    () => (activeRunId ? followPhoneRun(model, activeRunId) : undefined),
    [model, activeRunId],
  );

  // Either reason is enough: an archived conversation, or an account whose config lacks
  // durableChat. The composer then gives way to a line of text.
  const isReadOnly = conversation?.archived || !config.durableChat;
  // Files are dropped into the draft, so they are refused before the conversation is there, when
  // it is read-only, while a message is being sent and while a retry is pending.
  const takesFiles = conversation && !isReadOnly && !isSending && !retry;
  const dropSurface = useAttachmentDropSurface(
    (files) => void attachToDraft(model, files),
    !takesFiles,
  );
  // Only the label beside the title depends on this: a sourceShareId marks a conversation shared
  // from a computer.
  const kind = conversation?.sourceShareId ? '电脑共享' : '手机会话';
  return (
    <div className="flex h-full min-h-0 flex-col" {...dropSurface}>
      <header
        className={classes(
          'flex h-12 shrink-0 items-center gap-2 border-b pr-36 pl-6',
          !isScrolled && 'border-transparent',
          !isNavExpanded && 'pb-4 pl-36',
        )}
      >
        <h1 className="truncate font-semibold">{conversation?.title || '手机会话'}</h1>
        <span className="max-w-1/2 shrink-0 truncate text-xs text-text-tertiary">
          {config.billingName} · {kind}
        </span>
        <IconButton
          className="ov-no-drag"
          label="重新加载手机会话"
          disabled={isLoading || isSending}
          onClick={() => void model.load()}
        >
          <RotateCw aria-hidden />
        </IconButton>
      </header>
      {!conversation && notice ? (
        <EmptyState
          icon={CircleAlert}
          title={<span role="alert">{explainSystemErrors(notice)}</span>}
          className="min-h-0 flex-1 content-center"
          actions={
            <Button size="sm" variant="outline" onClick={() => void model.load()}>
              重新加载
            </Button>
          }
        />
      ) : (
        <ConversationScrollArea
          ref={scroll}
          className="min-h-0 flex-1"
          onScrolledChange={setScrolled}
        >
          <div className="mx-auto w-full max-w-[808px] px-6 pt-2 pb-3">
            <Messages model={model} />
          </div>
        </ConversationScrollArea>
      )}
      <div className="ov-dock">
        <div className="mx-auto w-full max-w-[808px] px-6 pb-3 text-sm">
          {conversation && (notice || retry) && (
            <div className="flex items-center gap-3 pb-2">
              <ErrorLine text={notice} />
              {retry && (
                <Button
                  size="sm"
                  variant="outline"
                  disabled={isSending}
                  onClick={() => void sendDraft(model)}
                >
                  用原请求重试
                </Button>
              )}
            </div>
          )}
          {conversation &&
            (isReadOnly ? (
              <p className="py-3 text-center text-text-secondary">此会话当前只读。</p>
            ) : (
              <PhoneComposer model={model} config={config} conversation={conversation} />
            ))}
        </div>
      </div>
    </div>
  );
}

export function PhoneConversationRoute() {
  const { conversationId = '' } = useParams();
  const { access, issue } = usePhoneChatAccess();
  // An id is exactly 32 lowercase hex digits, such as 'a' repeated 32 times. A missing parameter
  // becomes an empty string and fails here too. The check stands after the hooks, which must run
  // in the same order on each render.
  if (!/^[0-9a-f]{32}$/.test(conversationId)) {
    return <EmptyState icon={Smartphone} title="会话编号无效" className="h-full content-center" />;
  }
  // Without an issue the access is still being looked up, so only the waiting text shows. With
  // one, its text replaces that and a button to try again appears.
  if (!access) {
    return (
      <EmptyState
        icon={Smartphone}
        title={issue ?? '正在核对账号与空间…'}
        className="h-full content-center"
        actions={
          issue && (
            <Button size="sm" variant="outline" onClick={refreshPhoneAccess}>
              重新加载
            </Button>
          )
        }
      />
    );
  }
  const { account, config } = access;
  // The key holds both account and conversation, so a change of either mounts a fresh view. Its
  // scroll state then starts over, and the cleanups of the old model run.
  return (
    <PhoneConversationView
      key={`${JSON.stringify(account)} ${conversationId}`}
      account={account}
      config={config}
      conversationId={conversationId}
    />
  );
}
