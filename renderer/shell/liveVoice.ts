export type LiveVoicePhase = 'idle' | 'connecting' | 'live' | 'stopping' | 'error';

/** The window's spoken conversation with the agent; there is at most one. */
export interface LiveVoiceController {
  /** The session that talks, while it connects, talks or stops. */
  activeSessionId: string | null;
  /** The session of the conversation now, or of the last one that failed. */
  liveVoiceSessionId: string | null;
  phase: LiveVoicePhase;
  muted: boolean;
  start: (sessionId: string, commentary?: string) => Promise<void>;
  stop: () => Promise<void>;
  toggleMute: () => void;
}
