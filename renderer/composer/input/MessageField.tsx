import type { ComponentProps } from 'react';
import { useStore } from '../../lib/store.ts';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { keptFiles } from '../attachments/droppedFiles.ts';
import { attachFiles } from '../attachments/useFileDrop.ts';
import { DictationBadge } from '../dictation/DictationButton.tsx';
import { useChatRun } from '../sending/useChatRun.ts';
import { DraftField } from './DraftField.tsx';
import { keptDraft } from './drafts.ts';

const messages = defineMessages({
  placeholder: {
    id: 'chatInput.placeholder',
    defaultMessage: 'What can I do for you today?',
  },
});

type MessageFieldProps = Pick<
  ComponentProps<typeof DraftField>,
  'ref' | 'onTyping' | 'onEdited' | 'onEnter' | 'answerKey'
> &
  ComponentProps<typeof DictationBadge> & {
    /** Null for a chat that the first message creates. */
    sessionId: string | null;
    /** Where the text and the files are kept. */
    place: string;
    placeholder: string | undefined;
    /** A strip stands under the card. */
    isHigh: boolean;
  };

/** The text box of a chat; whoever speaks instead of writing sees that here. */
export function MessageField(props: MessageFieldProps) {
  const { sessionId, place, placeholder, isHigh, dictation, ...rest } = props;
  const { formatMessage } = useIntl();
  const { isTalking } = useChatRun(sessionId);
  const hasFiles = useStore(keptFiles(place).files, ({ length }) => length > 0);
  const { isRecording, isTranscribing, hasFailed } = dictation;
  const hint = isRecording ? '' : (placeholder ?? formatMessage(messages.placeholder));
  return (
    <div
      className={classes(
        'relative flex flex-col',
        hasFiles ? 'min-h-[52px]' : isHigh ? 'min-h-[90px]' : 'min-h-[76px]',
      )}
    >
      <DraftField
        draft={keptDraft(place)}
        readOnly={isRecording || isTalking}
        placeholder={isTalking ? '正在实时语音，结束后可以继续输入' : hint}
        className={classes(
          'grow',
          // The badge would cover the last words.
          (isRecording || isTranscribing || hasFailed) && 'pb-5',
        )}
        onFiles={(pasted) => void attachFiles(place, pasted)}
        {...rest}
      />
      <DictationBadge dictation={dictation} />
    </div>
  );
}
