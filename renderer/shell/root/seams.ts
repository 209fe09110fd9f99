import type { LiveVoiceController } from '../liveVoice.ts';

const noLiveVoice: LiveVoiceController = {
  activeSessionId: null,
  liveVoiceSessionId: null,
  phase: 'idle',
  muted: false,
  start: () => Promise.reject(new Error('实时语音还没有做好。')),
  stop: () => Promise.resolve(),
  toggleMute: () => undefined,
};

/** Until spoken conversations are built there is none. */
export const useLiveVoice = (): LiveVoiceController => noLiveVoice;
