import { useEffect, useState } from 'react';
import { isCloudProvider } from '../../../shared/cloudModels.ts';
import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import type { Message } from '../../agent/message.ts';
import { acpGetProviderDetails } from '../../agent/providers/providers.ts';
import { readPredefinedModels } from '../../models/predefinedModels.ts';
import { estimateTokens } from '../../shell/texts/usageFormats.ts';
import { ContextUsageRing } from './ContextUsageRing.tsx';
import type { Draft } from '../input/drafts.ts';
import { useSessionModel } from '../sending/useSessionModel.ts';
import { getCanonicalModelInfoOrNull } from './modelInfo.ts';

/**
 * Imported dynamically, and rendered only once the ring has been clicked. After closing it stays
 * mounted with open set to false.
 */
const ContextReportDialog = atFirstUse(
  async () => (await import('./ContextReportDialog.tsx')).ContextReportDialog,
);

/**
 * Every change of the draft starts this wait anew, so a run of quick keystrokes leads to one
 * count.
 */
const COUNTING_PAUSE_MS = 300;

/** A message never changes, so each is read once. */
const counted = new WeakMap<Message, number>();

function countMessage(message: Message): number {
  const known = counted.get(message);
  // Compared with undefined, not tested for truth, because 0 is a valid stored count.
  if (known !== undefined) return known;
  let tokens = 0;
  // A message the agent does not see takes no room in the context: it counts as 0, and that 0 is
  // stored too. Parts other than text add nothing.
  for (const part of message.metadata.agentVisible ? message.content : []) {
    if (part.type === 'text') tokens += estimateTokens(part.text);
  }
  counted.set(message, tokens);
  return tokens;
}

function countMessages(messages: readonly Message[] = []): number {
  return messages.reduce((sum, message) => sum + countMessage(message), 0);
}

/** Counts when the user pauses: it takes the longer, the more there is to read. */
function useTokenEstimate(
  messages: readonly Message[] | undefined,
  draft: Draft,
  isNeeded: boolean,
): number {
  // Keeps its last value when the estimate is no longer needed. The meter prefers the session's
  // total then, so the old number is not drawn.
  const [tokens, setTokens] = useState(0);
  useEffect(() => {
    if (!isNeeded) return;
    let timer: ReturnType<typeof setTimeout>;
    const countSoon = () => {
      clearTimeout(timer);
      // The draft is read when the timer fires, not when it is set, so the count covers the text
      // as it stands after the pause.
      timer = setTimeout(
        () => setTokens(countMessages(messages) + estimateTokens(draft.get())),
        COUNTING_PAUSE_MS,
      );
    };
    // The first count must not wait for a keystroke: a new list of messages changes the sum as
    // well.
    countSoon();
    const stop = draft.subscribe(countSoon);
    // Both have to end here. A timer left running would set a sum made from the old messages or
    // the old draft.
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [messages, draft, isNeeded]);
  return tokens;
}

/**
 * Asks the nearest source first: the predefined models, then the canonical model info, then the
 * provider's own list. A limit of 0 or none passes on to the next source, and 0 comes back when
 * none knows the model. If an awaited call rejects, the sources after it are not asked.
 */
async function findContextLimit(provider: string, model: string): Promise<number> {
  const predefined = readPredefinedModels().find(({ name }) => name === model)?.context_limit;
  if (predefined) return predefined;
  const info = await getCanonicalModelInfoOrNull(provider, model);
  if (info?.contextLimit) return info.contextLimit;
  const { metadata } = await acpGetProviderDetails(provider);
  return metadata.known_models.find(({ name }) => name === model)?.context_limit ?? 0;
}

/** What is known of a model before a session tells it; 0 for nothing. */
function useContextLimit(provider: string | null, model: string | null, isNeeded: boolean): number {
  // The limit is kept together with the key it was found for, so it can't be taken for the limit
  // of another model.
  const [found, setFound] = useState({ key: '', limit: 0 });
  const key = JSON.stringify([provider, model]);
  useEffect(() => {
    if (!isNeeded || !provider || !model) return;
    // Lookups may finish out of order. After a switch of model the answer for the earlier one is
    // dropped.
    let isCurrent = true;
    findContextLimit(provider, model).then(
      (limit) => isCurrent && setFound({ key, limit }),
      (error: unknown) => console.error('Error loading providers or token limit:', error),
    );
    return () => {
      isCurrent = false;
    };
  }, [provider, model, key, isNeeded]);
  // Right after a switch from one model to another the stored key no longer matches, so this gives
  // 0 until the new lookup has answered.
  return found.key === key ? found.limit : 0;
}

interface ContextMeterProps {
  /** Null for a chat that does not exist yet. */
  sessionId: string | null;
  draft: Draft;
  compact: () => void;
}

/** How full the model's context is; in a session it opens to what fills it. */
export function ContextMeter({ sessionId, draft, compact }: ContextMeterProps) {
  const snapshot = useSettledSession(sessionId ?? '');
  const { model, provider } = useSessionModel(sessionId);
  /** Undefined until it is opened for the first time. */
  const [isOpen, setOpen] = useState<boolean>();
  // 0 stands both for no snapshot and for no total told; either one turns the estimate on.
  const total = snapshot?.tokenState.totalTokens ?? 0;
  const estimate = useTokenEstimate(snapshot?.messages, draft, total === 0);
  // An existing session is expected to bring its own limit, so the lookup runs only before there
  // is one.
  const looked = useContextLimit(provider, model, sessionId === null);
  const isCloud = provider !== null && isCloudProvider(provider);
  return (
    <>
      <ContextUsageRing
        totalTokens={total || estimate}
        tokenLimit={snapshot?.tokenState.contextLimit || looked}
        cloudModel={(isCloud && model) || undefined}
        source={total === 0 && estimate > 0 ? 'estimate' : 'session'}
        onOpen={sessionId === null ? undefined : () => setOpen(true)}
      />
      {sessionId !== null && isOpen !== undefined && (
        <ContextReportDialog
          open={isOpen}
          onOpenChange={setOpen}
          sessionId={sessionId}
          totalTokens={total}
          onCompact={compact}
          compactDisabled={total === 0 || snapshot?.chatState !== 'idle'}
        />
      )}
    </>
  );
}
