/*
 * Holds the words dictation shows in the composer: a toast's title and two reasons why sending by
 * hand must wait.
 */
import { defineMessages } from '../../shell/i18n.ts';

export const dictationMessages = defineMessages({
  error: { id: 'chatInput.dictationError', defaultMessage: 'Dictation Error' },
  recording: { id: 'chatInput.recording', defaultMessage: 'Recording...' },
  transcribing: { id: 'chatInput.transcribing', defaultMessage: 'Transcribing...' },
});
