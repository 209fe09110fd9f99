import { Square } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ChatState } from '../../agent/conversation/snapshot.ts';
import { longPageCalls } from '../../agent/extensions/tools.ts';
import { useStore } from '../../lib/store.ts';
import { RunPauseButton } from './RunPauseButton.tsx';

interface RunControlProps {
  sessionId: string | null;
  runId: string | null;
  chatState: ChatState;
  hasMessage: boolean;
  stop: () => void;
  sendButton: ReactNode;
}

/** Pauses or stops what runs; with something to send, sends it. */
export function RunControl(props: RunControlProps) {
  const { sessionId, runId, chatState, hasMessage, stop, sendButton } = props;
  const hasPageCall = useStore(longPageCalls, (calls) => calls.some((id) => id === sessionId));
  if (sessionId !== null && runId) {
    return (
      <RunPauseButton
        key={`${sessionId} ${runId}`}
        sessionId={sessionId}
        runId={runId}
        stop={stop}
        queuedSend={hasMessage && sendButton}
      />
    );
  }
  if ((chatState === 'idle' && !hasPageCall) || hasMessage) return sendButton;
  return (
    <button
      type="button"
      aria-label="停止"
      title="停止"
      disabled={chatState === 'thinking' || chatState === 'streaming'}
      onClick={stop}
      className="grid size-7 shrink-0 place-items-center rounded-full bg-background-tertiary text-text-primary not-disabled:hover:bg-border-secondary disabled:opacity-50"
    >
      <Square aria-hidden className="size-3 fill-current" />
    </button>
  );
}
