/*
 * Gathers what is known of a chat's run, model and model switch, and hands it to the bar that
 * shows and changes the model. It keeps no state of its own. A switch that is pending pauses the
 * routing but leaves the bar usable, while one being applied disables it.
 */
import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import { useModelSwitchState } from '../../agent/conversation/modelSwitches.ts';
import { ModelsBottomBar } from '../../models/switching/ModelsBottomBar.tsx';
import { useSetView } from '../../shell/navigation/useSetView.ts';
import { useChatRun } from './useChatRun.ts';
import { useSessionModel } from './useSessionModel.ts';

interface ModelControlProps {
  /** Null for a chat that the first message creates. */
  sessionId: string | null;
  /** The access is being settled, which a switch would cross. */
  isLocked: boolean;
  onModelChanged: () => void;
}

export function ModelControl({ sessionId, isLocked, onModelChanged }: ModelControlProps) {
  const setView = useSetView();
  const { chatState, isTalking, isBusy, isBlocked } = useChatRun(sessionId);
  const { model, provider } = useSessionModel(sessionId);
  const { applying, pending } = useModelSwitchState(sessionId ?? undefined) ?? {};
  const snapshot = useSettledSession(sessionId ?? '');
  // Searched from the end, so this is the latest visible answer that says how it was made; newer
  // messages without `inference` are passed over.
  const answer = snapshot?.messages.findLast(
    ({ role, metadata }) => role === 'assistant' && metadata.userVisible && metadata.inference,
  );
  // In both states the agent is not ready for the chat yet, so the bar stays disabled until they
  // are over.
  const isStarting = chatState === 'loadingConversation' || chatState === 'restartingAgent';
  return (
    <ModelsBottomBar
      sessionId={sessionId}
      routingPaused={isBusy || pending !== undefined}
      setView={setView}
      sessionModel={model}
      sessionProvider={provider}
      latestInference={answer?.metadata.inference ?? null}
      onModelChanged={onModelChanged}
      sessionLoaded={snapshot?.session !== undefined}
      disabled={isLocked || isTalking || applying !== undefined || isBlocked || isStarting}
    />
  );
}
