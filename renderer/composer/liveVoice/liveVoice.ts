import {
  askAgent,
  isAcpReconnecting,
  subscribeAcpReconnecting,
} from '../../agent/connection/acpConnection.ts';
import { subscribeLiveVoiceEnded } from '../../agent/connection/agentRequests.ts';
import { createStore } from '../../lib/store.ts';
import { LiveVoiceMedia } from './liveVoiceMedia.ts';

const FAILED = 'Live voice failed';
/** Nobody can speak to a window that they cannot see, but its call would go on costing money. */
const UNSEEN_LIMIT_MS = 5 * 60_000;

type Outcome = 'stopped' | 'failed';

/** One start, up to its end. */
interface Attempt {
  readonly sessionId: string;
  readonly media: LiveVoiceMedia;
  /** Known as soon as the agent has answered the start. */
  interactionId?: string;
  isStarting: boolean;
  isReady: boolean;
  /** The user, or a failure, has ended it; the agent may not know yet. */
  isTornDown: boolean;
  isConnectionLost: boolean;
  /** Ends that the agent told before it answered the start. */
  readonly earlyEnds: Map<string, Outcome>;
}

export type LiveVoicePhase = 'idle' | 'connecting' | 'live' | 'stopping' | 'error';

/** There is at most one spoken conversation in a window. */
interface LiveVoiceState {
  /** The session of the conversation now, or of the last one that failed. */
  readonly sessionId: string | null;
  readonly phase: LiveVoicePhase;
  readonly muted: boolean;
}

const IDLE: LiveVoiceState = { sessionId: null, phase: 'idle', muted: false };
export const liveVoiceState = createStore<LiveVoiceState>(IDLE);

export const isLiveVoiceActivePhase = (phase: LiveVoicePhase): boolean =>
  phase === 'connecting' || phase === 'live' || phase === 'stopping';

let current: Attempt | undefined;

const isCurrent = (attempt: Attempt) => attempt === current && !attempt.isTornDown;

function show(change: Partial<LiveVoiceState>): void {
  liveVoiceState.set({ ...liveVoiceState.get(), ...change });
}

/** The microphone is open only while this window can be seen, and with it that it is open. */
function applyMute(): void {
  if (!current?.isReady || current.isTornDown) return;
  current.media.setMuted(liveVoiceState.get().muted || document.hidden);
}

function tearDown(attempt: Attempt): void {
  attempt.isTornDown = true;
  attempt.media.teardown();
  show({ muted: false });
}

function finish(attempt: Attempt, outcome: Outcome): void {
  if (attempt !== current) return;
  tearDown(attempt);
  current = undefined;
  if (outcome === 'failed') show({ phase: 'error' });
  else liveVoiceState.set(IDLE);
}

/** Has the agent hang up; an open call costs money. */
async function stopOnAgent(attempt: Attempt): Promise<Outcome> {
  const { sessionId, interactionId, isConnectionLost } = attempt;
  if (interactionId === undefined || isConnectionLost) return 'stopped';
  try {
    await askAgent(FAILED, (nimbrel) =>
      nimbrel.sessionLiveVoiceStop_unstable({ sessionId, interactionId }),
    );
    return 'stopped';
  } catch {
    return 'failed';
  }
}

async function fail(attempt: Attempt): Promise<void> {
  if (!isCurrent(attempt)) return;
  tearDown(attempt);
  if (attempt.interactionId !== undefined) {
    show({ phase: 'stopping' });
    await stopOnAgent(attempt);
  }
  finish(attempt, 'failed');
}

export async function startLiveVoice(sessionId: string, commentary = ''): Promise<void> {
  if (current || isAcpReconnecting()) return;
  const attempt: Attempt = {
    sessionId,
    media: new LiveVoiceMedia(() => void fail(attempt)),
    isStarting: false,
    isReady: false,
    isTornDown: false,
    isConnectionLost: false,
    earlyEnds: new Map(),
  };
  current = attempt;
  liveVoiceState.set({ sessionId, phase: 'connecting', muted: false });
  try {
    const offerSdp = await attempt.media.createOffer();
    if (!isCurrent(attempt)) return;
    attempt.isStarting = true;
    const { interactionId, answerSdp } = await askAgent(FAILED, (nimbrel) =>
      nimbrel.sessionLiveVoiceStart_unstable({ sessionId, offerSdp }),
    );
    attempt.isStarting = false;
    attempt.interactionId = interactionId;
    const ended = attempt.earlyEnds.get(interactionId);
    if (ended) return finish(attempt, ended);
    if (attempt.isTornDown) return finish(attempt, await stopOnAgent(attempt));
    await attempt.media.applyAnswer(answerSdp);
    if (!isCurrent(attempt)) return;
    attempt.isReady = true;
    applyMute();
    show({ phase: 'live' });
    attempt.media.sendCommentary(commentary);
  } catch {
    attempt.isStarting = false;
    if (!attempt.isTornDown) await fail(attempt);
    else if (attempt.interactionId === undefined) finish(attempt, 'stopped');
  }
}

export async function stopLiveVoice(): Promise<void> {
  const attempt = current;
  if (!attempt || attempt.isTornDown) return;
  tearDown(attempt);
  if (attempt.interactionId === undefined && !attempt.isStarting) return finish(attempt, 'stopped');
  show({ phase: 'stopping' });
  // The start that is still under way stops what it gets.
  if (attempt.interactionId !== undefined) finish(attempt, await stopOnAgent(attempt));
}

export function toggleLiveVoiceMute(): void {
  if (!current?.isReady || current.isTornDown) return;
  show({ muted: !liveVoiceState.get().muted });
  applyMute();
}

/** Follows the agent and the window. The function that it answers also ends the conversation. */
export function followLiveVoice(): () => void {
  let unseen: ReturnType<typeof setTimeout> | undefined;
  const followWindow = () => {
    applyMute();
    clearTimeout(unseen);
    if (document.hidden) unseen = setTimeout(() => void stopLiveVoice(), UNSEEN_LIMIT_MS);
  };
  const stops = [
    subscribeLiveVoiceEnded(({ sessionId, update: { interactionId, outcome } }) => {
      if (current?.sessionId !== sessionId) return;
      if (current.interactionId === undefined) current.earlyEnds.set(interactionId, outcome);
      else if (current.interactionId === interactionId && !current.isTornDown) {
        finish(current, outcome);
      }
    }),
    subscribeAcpReconnecting((isReconnecting) => {
      if (!isReconnecting || !current) return;
      current.isConnectionLost = true;
      finish(current, 'stopped');
    }),
  ];
  document.addEventListener('visibilitychange', followWindow);
  return () => {
    document.removeEventListener('visibilitychange', followWindow);
    clearTimeout(unseen);
    void stopLiveVoice();
    for (const stop of stops) stop();
  };
}
