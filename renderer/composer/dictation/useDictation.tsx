import { useEffect, useState } from 'react';
import {
  DICTATION_PROVIDER,
  dictationProviders,
  getDictationConfig,
  PREFERRED_MICROPHONE,
} from '../../agent/providers/dictation.ts';
import { useStore } from '../../lib/store.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { Dictation, type DictationHost } from './dictation.ts';

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

function check(): void {
  getDictationConfig().catch((error: unknown) => {
    console.error('Failed to check dictation config:', error);
  });
}

/** Speech that becomes text, utterance by utterance. It ends with the component. */
export function useDictation(host: DictationHost) {
  const { config } = useConfig();
  const [dictation] = useState(() => new Dictation());
  const { microphone, isTranscribing } = useStore(dictation.state);
  const providers = useStore(dictationProviders);
  const provider = textOf(config[DICTATION_PROVIDER]);
  const isEnabled = provider !== '' && providers?.[provider]?.configured === true;

  useEffect(() => {
    dictation.serve(host);
  });
  useEffect(() => () => dictation.end(), [dictation]);
  useEffect(() => {
    if (provider) check();
  }, [config, provider]);

  return {
    isEnabled,
    dictationProvider: provider || null,
    /** The microphone is being asked for. */
    isStarting: microphone === 'starting',
    isRecording: microphone === 'open',
    isTranscribing,
    /** Call this before the user decides: a key may have been entered elsewhere. */
    checkAgain: () => {
      if (provider && !isEnabled) check();
    },
    startRecording: async (): Promise<void> => {
      if (!isEnabled) return host.onError('Voice dictation is not enabled');
      await dictation.start(provider, textOf(config[PREFERRED_MICROPHONE]));
    },
    /** What was said until now still arrives. */
    stopRecording: () => dictation.stop(),
  };
}
