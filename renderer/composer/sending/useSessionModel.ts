/*
 * Resolves a chat's model and provider from three sources in a fixed order: the pending switch,
 * the settled session and the current choice.
 */
import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import { useModelSwitchState } from '../../agent/conversation/modelSwitches.ts';
import { useModelAndProvider } from '../../models/useModelAndProvider.ts';

interface SessionModel {
  readonly model: string | null;
  readonly provider: string | null;
}

/** The model that answers next: the one a waiting switch brings, the session's, else the default. */
export function useSessionModel(sessionId: string | null): SessionModel {
  const { currentModel, currentProvider } = useModelAndProvider();
  const session = useSettledSession(sessionId ?? '')?.session;
  const { pending } = useModelSwitchState(sessionId ?? undefined) ?? {};
  // The two fields fall back separately: a session with a provider name but no model config gives
  // its own provider beside `currentModel`.
  return {
    model: pending?.target.name ?? session?.model_config?.model_name ?? currentModel,
    provider: pending?.target.provider ?? session?.provider_name ?? currentProvider,
  };
}
