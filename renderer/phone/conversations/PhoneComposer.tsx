/*
 * Draws the input card below a phone conversation: text, attachments, search mode, model and send
 * button. The card keeps no draft of its own: it reads model.draft through useStore, and each edit
 * goes back through model.write or attachToDraft. Enter and the send button both end in submit,
 * which calls sendDraft only while canSend holds. The line below the card tells what the next
 * message will involve, or that attachments are being processed.
 */
import { Plus } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { ChatCard, ComposerBar } from '../../composer/ChatCard.tsx';
import { AttachmentItemsShelf } from '../../composer/attachments/AttachmentItemsShelf.tsx';
import { ComposerTextarea } from '../../composer/input/ComposerTextarea.tsx';
import { SendButton } from '../../composer/sending/SendButton.tsx';
import { useStore } from '../../lib/store.ts';
import { CloudModelPicker } from '../../models/cloud/CloudModelPicker.tsx';
import { filesFromClipboard } from '../../shell/files/attachmentFiles.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { isEnter } from '../../shell/ui/keys.ts';
import { Select } from '../../shell/ui/Select.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import type { PhoneChatConfig } from './phoneChat.ts';
import type { PhoneConversationModel } from './phoneConversation.ts';
import { attachToDraft, type SearchMode, sendDraft } from './phoneDraft.ts';
import { isTextOnly, type PhoneConversation } from './phoneMessages.ts';

/**
 * Pictures can be chosen in any conversation that takes attachments, documents only when
 * config.transientMaterial is set. Both lists only steer the file chooser; pasted files go to
 * attachToDraft directly.
 */
const PICTURES = '.png,.jpg,.jpeg,.webp';
const DOCUMENTS = '.pdf,.docx,.pptx,.xlsx,.txt,.md,.csv,.json';

const searchModes: { value: SearchMode; label: string }[] = [
  { value: 'auto', label: '自动联网' },
  { value: 'off', label: '关闭联网' },
  { value: 'on', label: '始终联网' },
  { value: 'deep', label: '深度搜索' },
];

interface PhoneComposerProps {
  model: PhoneConversationModel;
  config: PhoneChatConfig;
  conversation: PhoneConversation;
}

export function PhoneComposer({ model, config, conversation }: PhoneComposerProps) {
  // The draft's own model stays inside the rest object, since the name model is taken by the prop.
  // While it is empty, the picker shows the conversation's model.
  const { text, items, searchMode, isSending, isAttaching, retry, ...draft } = useStore(
    model.draft,
  );
  const field = useRef<HTMLTextAreaElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const focusField = () => field.current?.focus();
  // Runs once after mounting, so that typing can start at once.
  useEffect(focusField, []);

  const textOnly = isTextOnly(conversation);
  // A pending retry locks the draft too, so its text and items stay as they are until the retry is
  // settled.
  const isDisabled = isSending || retry !== undefined || isAttaching;
  // Blank text counts as empty. One picture without text is enough to send, but not in a text-only
  // conversation, where items do not count.
  const isEmpty = !text.trim() && (textOnly || items.length === 0);
  // An active run blocks sending but is no part of isDisabled, so the next message can be typed
  // while the answer is still being written.
  const canSend = !isDisabled && !conversation.activeRunId && !isEmpty;
  const submit = () => {
    if (canSend) void sendDraft(model);
  };
  // Parts that do not apply are false and are filtered out before joining. With search 'off' and
  // no items only the billing part is left; with 'on' and one picture all three parts appear.
  const charge = [
    `${config.billingName} · 按用量扣费`,
    searchMode === 'auto' ? '可能联网' : searchMode !== 'off' && '将联网',
    textOnly ? '双向同步仅限文字' : items.length > 0 && '附件仅用于本轮，不加入会话历史',
  ];

  return (
    <>
      <ChatCard>
        <form
          className="px-3 pt-3 pb-2"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            submit();
          }}
        >
          {!textOnly && items.length > 0 && (
            <div className="mb-2">
              <AttachmentItemsShelf
                items={items}
                disabled={isDisabled}
                onRemove={(index) => {
                  // toSpliced makes a new array, so the one held by the store is not changed in
                  // place. The pressed button goes away with its item, hence the focus moves to
                  // the text.
                  model.write({ items: items.toSpliced(index, 1) });
                  focusField();
                }}
              />
            </div>
          )}
          <ComposerTextarea
            ref={field}
            aria-label="手机会话消息"
            placeholder="在电脑上继续这条手机会话…"
            className={items.length > 0 ? '' : 'min-h-[76px]'}
            value={text}
            // A disabled one would lose the keyboard with each message that is sent.
            readOnly={isDisabled}
            onChange={({ target }) => model.write({ text: target.value })}
            onKeyDown={(event) => {
              // Shift+Enter keeps its default and starts a new line. Plain Enter never does, even
              // when submit finds nothing to send.
              if (!isEnter(event) || event.shiftKey) return;
              event.preventDefault();
              submit();
            }}
            onPaste={(event) => {
              // A paste without files is left to the browser, which inserts the text as usual.
              const files = filesFromClipboard(event.clipboardData);
              if (files.length === 0) return;
              event.preventDefault();
              void attachToDraft(model, files);
            }}
          />
          <ComposerBar>
            {!textOnly && (
              <>
                <input
                  ref={chooser}
                  type="file"
                  multiple
                  hidden
                  aria-label="选择附件"
                  accept={config.transientMaterial ? `${DOCUMENTS},${PICTURES}` : PICTURES}
                  onChange={({ target }) => {
                    void attachToDraft(model, [...(target.files ?? [])]);
                    // The browser reports a change only when the selection differs, so without
                    // this reset the same file could not be chosen twice in a row. The files were
                    // copied into an array before the input is emptied.
                    target.value = '';
                    focusField();
                  }}
                />
                <IconButton
                  label={config.transientMaterial ? '添加图片或文档' : '添加图片'}
                  disabled={isDisabled}
                  onClick={() => chooser.current?.click()}
                >
                  <Plus aria-hidden />
                </IconButton>
              </>
            )}
            <Select
              aria-label="联网模式"
              inBar
              options={searchModes}
              value={searchMode}
              disabled={isDisabled}
              onValueChange={(chosen) => model.write({ searchMode: chosen })}
            />
            <div className="min-w-0 flex-1" />
            <CloudModelPicker
              models={config.models.map(({ id }) => id)}
              model={draft.model || conversation.model}
              disabled={isDisabled}
              routingPaused={conversation.activeRunId !== undefined}
              onChange={(chosen) => {
                model.write({ model: chosen });
                // The focus is set a frame later, so that it comes after what the picker does in
                // the same event.
                requestAnimationFrame(focusField);
              }}
            />
            <SendButton type="submit" aria-label="发送" title="发送" disabled={!canSend}>
              {isSending && <Spinner />}
            </SendButton>
          </ComposerBar>
        </form>
      </ChatCard>
      <p className="pt-1.5 text-center text-xs text-text-tertiary">
        {isAttaching ? '正在处理附件…' : charge.filter(Boolean).join(' · ')}
      </p>
    </>
  );
}
