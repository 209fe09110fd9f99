/*
 * Shows a sent user message and swaps it for an editor while it is being changed. The stored text
 * is split into body, files, material, skills, knowledge and expert, and each part that is present
 * gets its own element. The editor sees only the visible text; on save the hidden sections are put
 * back from the stored text before the result goes to the update callback. Editing can start from
 * the button in the footer or through the offered editor, and both run the same function.
 */
import { Pencil } from 'lucide-react';
import { memo, type ReactNode, useMemo, useRef, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import { getMessageImages, type Message, type MessageImage } from '../../agent/message.ts';
import { AttachmentShelf } from '../../composer/attachments/AttachmentShelf.tsx';
import { SentFileChips } from '../../composer/attachments/SentFileChips.tsx';
import { useIntl } from '../../shell/i18n.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { formatTimestamp } from '../../shell/texts/formats.ts';
import { EmployeePortrait } from '../../team/EmployeePortrait.tsx';
import { expertDisplayName } from '../../team/expertTeams.ts';
import { restoreHiddenSections } from '../../team/messageSections.ts';
import { isUnanswered } from './conversation.ts';
import { CopyMessageButton } from './CopyMessageButton.tsx';
import { Disclosure } from '../../shell/ui/Disclosure.tsx';
import { useSentFiles } from '../employee/useSentFiles.ts';
import { ImagePreview } from './ImagePreview.tsx';
import { KnowledgeLookup } from './KnowledgeLookup.tsx';
import { MarkdownContent } from '../markdown/MarkdownContent.tsx';
import { useOfferedEditor } from './messageEditors.ts';
import { MessageFooter } from './MessageFooter.tsx';
import { UserBubble } from './UserBubble.tsx';
import { type EditMode, readUserMessage } from './userMessage.ts';
import { UserMessageEditor } from './UserMessageEditor.tsx';
import { userMessageMessages as texts } from './userMessageMessages.ts';

/**
 * The number of characters of the message that the edit button's label quotes.
 */
const PREVIEW_LENGTH = 50;

/**
 * The text is the full stored form with its hidden sections restored, not what the editor
 * displayed, and the images are the ones the user kept.
 */
export type UpdateMessage = (
  messageId: string,
  text: string,
  mode: EditMode,
  images: readonly MessageImage[],
) => void;

interface UserMessageProps {
  message: Message;
  /** The session whose state says whether the message can be edited now. */
  sessionId?: string | undefined;
  /** Shown above the text. */
  attachments?: ReactNode;
  /** The session, when it belongs to a digital employee. */
  employee?: string | undefined;
  /** Without it the message cannot be edited. */
  onMessageUpdate?: UpdateMessage | undefined;
}

/** What the user said, without the sections that only the agent reads. */
export const UserMessage = memo(function UserMessage({
  message,
  sessionId = '',
  attachments,
  employee,
  onMessageUpdate,
}: UserMessageProps) {
  /** Unset until the editor was open. */
  const [isEditing, setIsEditing] = useState<boolean>();
  // Points at the rendered body, so that the copy button can work from it as well as from the
  // plain text.
  const content = useRef<HTMLDivElement>(null);
  const isForEmployee = employee !== undefined;
  // Reading is repeated only when the message object is replaced, so a message changed in place
  // would keep showing its old parts.
  const text = useMemo(() => readUserMessage(message, isForEmployee), [message, isForEmployee]);
  const images = useMemo(() => getMessageImages(message), [message]);
  const { body, visible, files, material } = text;
  // When this yields files, the shelf shows them and the folded raw material is left out.
  const sentFiles = useSentFiles(employee, material?.summary);

  // Logs the event and the message id only; the words of the user must stay out of the log.
  const log = (event: string) => desktopBridge.logInfo(`${event} for message: ${message.id ?? ''}`);
  const save = (edited: string, mode: EditMode, kept: readonly MessageImage[]) => {
    // Closing comes first, so the editor goes away even when nothing is sent. The value false,
    // unlike the initial undefined, tells the returning edit button to take the focus.
    setIsEditing(false);
    if (!onMessageUpdate || !message.id) return;
    // Surrounding spaces do not count as a change. The editor can only remove images, so a shorter
    // list is enough to detect one: 2 kept out of 3 is a change.
    const isChanged = edited.trim() !== visible.trim() || kept.length < images.length;
    // The messages are read at the moment of saving, without subscribing to them, and a session
    // without a snapshot counts as having none.
    const { messages = [] } = acpChatSessionStore.getSnapshot(sessionId) ?? {};
    // The same words may be answered at the next try.
    if (mode === 'edit' && !isChanged && !isUnanswered(messages, message.id)) return;
    // A fork reaches this point even when unchanged. The stored text is passed along because the
    // edited one no longer holds the hidden sections.
    onMessageUpdate(message.id, restoreHiddenSections(text.stored, edited), mode, kept);
  };

  const edit = () => {
    log('Edit interface shown');
    setIsEditing(true);
  };
  // Without an update callback no message id is offered. As a hook this has to run before the
  // early return for the editor, or the order of hooks would change between renders.
  useOfferedEditor(sessionId, onMessageUpdate && message.id, edit);

  // The editor replaces the whole message, so the edit button is unmounted and mounted anew when
  // editing ends.
  if (isEditing) {
    return (
      <UserMessageEditor
        sessionId={sessionId}
        messageId={message.id ?? ''}
        initialText={visible}
        images={images}
        onSave={save}
        onCancel={() => {
          // Leaves the state at false rather than undefined, so the focus returns to the edit
          // button after a cancel too.
          log('Edit cancelled');
          setIsEditing(false);
        }}
      />
    );
  }
  // The bubble needs a non-blank body or a file. Its body is rendered as markdown, while the
  // visible text serves for direction, editing and copying. The copy button gets the rendered
  // element only for a non-blank body, since otherwise that element is empty or not mounted.
  return (
    <div className="group/message ml-auto grid max-w-[85%] min-w-0 justify-items-end gap-1">
      {attachments}
      <AttachmentShelf label="已发送的文件" items={sentFiles} />
      {material && sentFiles.length === 0 && (
        <div className="w-full min-w-0 rounded-lg border px-3">
          <Disclosure summary={<span className="min-w-0 truncate">{material.summary}</span>}>
            <pre className="max-h-60 overflow-y-auto pb-2 font-sans text-xs whitespace-pre-wrap text-text-secondary">
              {material.text}
            </pre>
          </Disclosure>
        </div>
      )}
      {(body.trim() || files.length > 0) && (
        <UserBubble text={visible}>
          {files.length > 0 && (
            <div className="mt-0.5 mb-1.5">
              <SentFileChips files={files} />
            </div>
          )}
          <div ref={content}>
            <MarkdownContent content={body} className="leading-6 whitespace-pre-wrap" />
          </div>
        </UserBubble>
      )}
      {text.skills.length > 0 && (
        <ul aria-label="技能" className="flex min-w-0 max-w-full flex-wrap justify-end gap-1">
          {text.skills.map((title, index) => (
            <li
              key={index}
              title={title}
              className="flex h-6 max-w-44 items-center gap-1 rounded-md bg-background-secondary px-1.5 text-xs text-text-secondary"
            >
              <kindIcons.skill aria-hidden strokeWidth={2} className="size-3 shrink-0" />
              <span className="truncate">{title}</span>
            </li>
          ))}
        </ul>
      )}
      {text.knowledge && <KnowledgeLookup record={text.knowledge} />}
      {images.map((image, index) => (
        <ImagePreview key={index} src={`data:${image.mimeType};base64,${image.data}`} />
      ))}
      <MessageFooter
        className="justify-items-end"
        resting={
          <>
            {text.expert && (
              <span className="relative">
                <EmployeePortrait role={text.expert.role} employeeId={text.expert.id} size={16} />
                <span className="sr-only">{expertDisplayName(text.expert)}</span>
              </span>
            )}
            {formatTimestamp(message.created)}
          </>
        }
      >
        {onMessageUpdate && (
          <EditButton text={visible} takesFocus={isEditing === false} onClick={edit} />
        )}
        {visible.trim() && (
          <CopyMessageButton text={visible} contentRef={body.trim() ? content : undefined} />
        )}
      </MessageFooter>
    </div>
  );
});

interface EditButtonProps {
  text: string;
  /** The button comes back in place of the editor, which had the keyboard. */
  takesFocus: boolean;
  onClick: () => void;
}

/**
 * Defined outside the component to keep its identity: React calls a ref callback again when the
 * function changes, so an inline one would grab the focus at every render. The call with null on
 * unmount is ignored, and preventScroll keeps the conversation from jumping.
 */
const takeFocus = (button: HTMLButtonElement | null) => button?.focus({ preventScroll: true });

function EditButton({ text, takesFocus, onClick }: EditButtonProps) {
  const { formatMessage } = useIntl();
  // A text of 60 characters is cut to its first 50 plus three dots, while one of exactly 50 stays
  // whole.
  const preview = text.length > PREVIEW_LENGTH ? `${text.slice(0, PREVIEW_LENGTH)}...` : text;
  return (
    <button
      ref={takesFocus ? takeFocus : null}
      type="button"
      aria-label={formatMessage(texts.editMessageAriaLabel, { preview })}
      title={formatMessage(texts.editMessageTitle)}
      className="inline-flex min-h-6 items-center gap-1 rounded-sm hover:text-text-primary"
      onClick={onClick}
    >
      <Pencil aria-hidden className="size-3" />
      {formatMessage(texts.editButton)}
    </button>
  );
}
