/*
 * Shows one status line for a chat. A message from the agent comes first, passed through
 * `redactSecrets` before it is drawn; without one, the chat state picks a translated text from the
 * table.
 */
import type { ChatState } from '../agent/conversation/snapshot.ts';
import { redactSecrets } from '../../shared/secretPatterns.ts';
import { defineMessages, useIntl } from './i18n.ts';

const loadingIndicatorMessages = defineMessages<ChatState>({
  loadingConversation: {
    id: 'loadingNimbrel.loadingConversation',
    defaultMessage: 'loading conversation...',
  },
  thinking: { id: 'loadingNimbrel.thinking', defaultMessage: 'Orvane is thinking…' },
  streaming: { id: 'loadingNimbrel.streaming', defaultMessage: 'Orvane is working on it…' },
  waitingForUserInput: { id: 'loadingNimbrel.waiting', defaultMessage: 'Orvane is waiting…' },
  compacting: {
    id: 'loadingNimbrel.compacting',
    defaultMessage: 'Orvane is compacting the conversation...',
  },
  idle: { id: 'loadingNimbrel.idle', defaultMessage: 'Orvane is working on it…' },
  restartingAgent: {
    id: 'loadingNimbrel.restartingAgent',
    defaultMessage: 'restarting session...',
  },
});

interface LoadingIndicatorProps {
  /** What the agent says about its progress; it takes the place of the text for the state. */
  message?: string | undefined;
  /**
   * Counts as `idle` when left out, which gives a text but no pulse.
   */
  chatState?: ChatState;
}

/** One line that says what the session does. */
export function LoadingIndicator({ message, chatState = 'idle' }: LoadingIndicatorProps) {
  const { formatMessage } = useIntl();
  // Just these two states stand still; `thinking`, `compacting` and the others pulse. Below, `||
  // undefined` turns false into no attribute at all, because the style reacts to the attribute
  // being there and React would write out `data-processing="false"`.
  const isWorking = chatState !== 'waitingForUserInput' && chatState !== 'idle';
  return (
    <output
      data-processing={isWorking || undefined}
      className="block h-7 truncate text-xs leading-7 text-text-secondary data-processing:animate-[ov-pulse_1.6s_ease-in-out_infinite]"
    >
      {message ? redactSecrets(message) : formatMessage(loadingIndicatorMessages[chatState])}
    </output>
  );
}
