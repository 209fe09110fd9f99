import { useEffect } from 'react';
import {
  DICTATION_PROVIDER,
  dictationProviders,
  getDictationConfig,
  PREFERRED_MICROPHONE,
} from '../../agent/providers/dictation.ts';
import { useStore } from '../../lib/store.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { type DictationHost, keptDictation } from './dictation.ts';

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

function check(): void {
  getDictationConfig().catch((error: unknown) => {
    console.error('Failed to check dictation config:', error);
  });
}

/** Speech that becomes text, utterance by utterance. The microphone closes with the component. */
export function useDictation(place: string, host: DictationHost) {
  const { config } = useConfig();
  const dictation = keptDictation(place);
  const microphone = useStore(dictation.microphone);
  const { isPending, hasFailed } = useStore(dictation.texts.state);
  const providers = useStore(dictationProviders);
  const provider = textOf(config[DICTATION_PROVIDER]);
  const isEnabled = provider !== '' && providers?.[provider]?.configured === true;

  useEffect(() => {
    dictation.serve(host);
  });
  useEffect(() => () => dictation.leave(), [dictation]);
  useEffect(() => {
    if (provider) check();
  }, [config, provider]);

  return {
    isEnabled,
    dictationProvider: provider || null,
    /** The microphone is being asked for. */
    isStarting: microphone === 'starting',
    isRecording: microphone === 'open',
    isTranscribing: isPending,
    /** Something that was said has not become text. */
    hasFailed,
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
    /** What is on its way counts as failed: the user wants to go on without it. */
    stopWaiting: () => dictation.texts.stopWaiting(),
    retry: () => dictation.retry(provider),
    dropFailed: () => dictation.texts.dropFailed(),
  };
}
